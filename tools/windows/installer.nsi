; The installer for Windows. makeInstaller.js defines what it needs: VERSION, its NUMBERS alone, FILES (commands that unpack the program),
; START_BYTES, SIZE_KB, ICON, OUTPUT, COMPRESS, and SIGN where there is a command for it.
;
; `Moxtrel Bridge\program` in the user's own programs is the application. A new version is unpacked beside it and takes
; its place by renaming, as soon as the application has ended. Whatever goes wrong before that leaves the old version as
; it was; the next installation clears up.
;
;   /S        shows nothing
;   /RESTART  starts the application afterwards, as an installer with a window always does
;   /D=…      names the folder, the first time
;
; Exit codes: 0 done, 1 cancelled, 2 failed, 3 the application still ran.
Unicode true
Target amd64-unicode
RequestExecutionLevel user
ManifestDPIAware true
; Each file for itself: what stays the same from one version to the next needs no second download. LZMA would save a sixth
; of the first one, and let everybody wait four times as long for every installation.
SetCompressor zlib
SetCompress ${COMPRESS}

!include FileFunc.nsh
!include LogicLib.nsh
!include WordFunc.nsh

!define NAME "Moxtrel Bridge"
!define PROGRAM "${NAME}.exe"
!define ENGINE "resources\python\moxtrel_tool.exe"
!define ENTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\${NAME}"
!define CANCELLED 1
!define FAILED 2
!define STILL_RUNS 3

Name "${NAME}"
Caption "${NAME}"
UninstallCaption "${NAME}"
ChangeUI all "${NSISDIR}\Contrib\UIs\sdbarker_tiny.exe"
BrandingText " "
OutFile "${OUTPUT}"
Icon "${ICON}"
UninstallIcon "${ICON}"
VIProductVersion "${NUMBERS}.0"
VIAddVersionKey ProductName "${NAME}"
VIAddVersionKey ProductVersion "${VERSION}"
VIAddVersionKey FileDescription "${NAME}"
VIAddVersionKey FileVersion "${VERSION}"
VIAddVersionKey LegalCopyright "GNU Affero General Public License"
InstallDir "$LOCALAPPDATA\Programs\${NAME}"
AllowRootDirInstall true ; It gets a folder there.
ShowInstDetails nevershow
ShowUninstDetails nevershow
AutoCloseWindow true
AllowSkipFiles off
!ifdef SIGN
  !uninstfinalize `${SIGN} "%1"` = 0
!endif

Page instfiles
UninstPage instfiles

; English for users of all other languages.
LoadLanguageFile "${NSISDIR}\Contrib\Language files\English.nlf"
LoadLanguageFile "${NSISDIR}\Contrib\Language files\Korean.nlf"
LoadLanguageFile "${NSISDIR}\Contrib\Language files\Japanese.nlf"
!macro Text KEY ENGLISH KOREAN JAPANESE
  LangString ${KEY} 1033 "${ENGLISH}"
  LangString ${KEY} 1042 "${KOREAN}"
  LangString ${KEY} 1041 "${JAPANESE}"
!macroend
!insertmacro Text INSTALLING "Installing version ${VERSION} …" "버전 ${VERSION} 설치 중 …" "バージョン ${VERSION} をインストールしています…"
!insertmacro Text REMOVING "Removing ${NAME} …" "${NAME} 제거 중 …" "${NAME} を削除しています…"
!insertmacro Text PLEASE_CLOSE "Please close ${NAME}: then it goes on by itself." "${NAME}를 닫아 주세요. 닫으면 자동으로 계속됩니다." "${NAME} を終了してください。自動的に続行します。"
!insertmacro Text OTHER_WORKS "Waiting for another installation …" "다른 설치가 끝나기를 기다리는 중 …" "ほかのインストールの終了を待っています…"
!insertmacro Text NOT_INSTALLED "${NAME} could not be installed. Is there enough space on the disk?" "${NAME}를 설치하지 못했습니다. 디스크에 여유 공간이 있는지 확인해 주세요." "${NAME} をインストールできませんでした。ディスクの空き容量を確認してください。"

Var reason ; for waiting, as the window tells it
Var waited
Var hasTurn
Var isBusy
Var isCancelled
Var isToStart
Var isCalledByApplication

!macro SharedFunctions UN
  ; One installation or removal works at a time. The system hands the turn on when this process ends, however it ends.
  Function ${UN}TakeTurn
    System::Call 'kernel32::CreateMutex(p 0, i 0, t "Local\${NAME} installation") p .r1'
    StrCpy $reason $(OTHER_WORKS)
    StrCpy $waited 0
    ${Do}
      System::Call 'kernel32::WaitForSingleObject(p r1, i 0) i .r0'
      ${If} $0 <> 258 ; WAIT_TIMEOUT
        ${Break}
      ${EndIf}
      Call ${UN}Wait
    ${Loop}
    StrCpy $hasTurn 1
    GetDlgItem $0 $HWNDPARENT 2
    EnableWindow $0 0
  FunctionEnd

  ; Renames the installed program to `program.old` once the application has ended.
  Function ${UN}PutAside
    StrCpy $reason $(PLEASE_CLOSE)
    StrCpy $waited 0
    ${DoWhile} ${FileExists} "$INSTDIR\program\*.*"
      ; Nobody can write to a program that runs, and a folder with open files can't be renamed.
      StrCpy $isBusy 0
      !insertmacro TryToWrite "$INSTDIR\program\${PROGRAM}"
      !insertmacro TryToWrite "$INSTDIR\program\${ENGINE}"
      ${If} $isBusy = 0
        RMDir /r "$INSTDIR\program.old"
        ClearErrors
        Rename "$INSTDIR\program" "$INSTDIR\program.old"
        ${IfNot} ${Errors}
          ${Break}
        ${EndIf}
      ${EndIf}
      Call ${UN}Wait
    ${Loop}
  FunctionEnd

  ; In a window as long as the user likes, else for a minute.
  Function ${UN}Wait
    ${If} $waited = 2000
      Push $reason
      Call ${UN}Say
      GetDlgItem $0 $HWNDPARENT 2
      EnableWindow $0 1 ; "Cancel"
    ${EndIf}
    Sleep 200
    IntOp $waited $waited + 200
    ${If} $isCancelled = 1
      Push ${CANCELLED}
      Call ${UN}GiveUp
    ${EndIf}
    ${If} ${Silent}
    ${AndIf} $waited > 60000
      Push ${STILL_RUNS}
      Call ${UN}GiveUp
    ${EndIf}
  FunctionEnd

  ; Shows the text on the stack, and no names of files.
  Function ${UN}Say
    Pop $0
    SetDetailsPrint textonly
    DetailPrint $0
    SetDetailsPrint none
  FunctionEnd

  ; Ends with the exit code on the stack.
  Function ${UN}GiveUp
    SetOutPath $TEMP
    ${If} $hasTurn = 1
      RMDir /r "$INSTDIR\program.new"
      RMDir "$INSTDIR"
    ${EndIf}
    Pop $0
    SetErrorLevel $0
    Quit
  FunctionEnd
!macroend

!macro TryToWrite FILE
  ${If} ${FileExists} "${FILE}"
    ClearErrors
    FileOpen $0 "${FILE}" a
    ${If} ${Errors}
      StrCpy $isBusy 1
    ${Else}
      FileClose $0
    ${EndIf}
  ${EndIf}
!macroend

!insertmacro SharedFunctions ""
!insertmacro SharedFunctions "un."

Function .onInit
  ; Updates go where the application is. Otherwise it gets a folder for itself, whatever else the named one holds.
  ReadRegStr $0 HKCU "${ENTRY}" InstallLocation
  ${GetFileName} $INSTDIR $1
  ${If} $0 != ""
  ${AndIf} ${FileExists} "$0\Uninstall.exe"
    StrCpy $INSTDIR $0
  ${ElseIf} $1 != "${NAME}"
    StrCpy $INSTDIR "$INSTDIR\${NAME}"
  ${EndIf}
FunctionEnd

Function .onUserAbort
  StrCpy $isCancelled 1
  Abort ; The section ends by itself, in good order.
FunctionEnd

Function un.onUserAbort
  StrCpy $isCancelled 1
  Abort
FunctionEnd

; A file could not be written, and the user has been told.
Function .onInstFailed
  Call StartApplication ; the old version
  Push ${FAILED}
  Call GiveUp
FunctionEnd

Function Fail
  Call StartApplication
  MessageBox MB_OK|MB_ICONSTOP $(NOT_INSTALLED) /SD IDOK
  Push ${FAILED}
  Call GiveUp
FunctionEnd

Section
  Call TakeTurn
  Push $(INSTALLING)
  Call Say

  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "/RESTART" $1
  ${IfNot} ${Errors}
    StrCpy $isToStart 1
    StrCpy $isCalledByApplication 1
  ${ElseIf} ${Silent}
    StrCpy $isCalledByApplication 1
  ${Else}
    StrCpy $isToStart 1
  ${EndIf}

  ReadRegStr $0 HKCU "${ENTRY}" DisplayVersion
  ${VersionCompare} "$0" "${VERSION}" $1
  StrCpy $2 0
  ${If} $1 = 0
  ${AndIf} $waited > 0
    StrCpy $2 1 ; The user has started this installer twice.
  ${ElseIf} $1 = 1
  ${AndIf} $isCalledByApplication = 1
    StrCpy $2 1 ; The application had downloaded this update before its user installed a newer one.
  ${EndIf}
  ${If} $2 = 0
  ${OrIfNot} ${FileExists} "$INSTDIR\program\${PROGRAM}"
    Call Install
  ${EndIf}
  Call StartApplication
  RMDir /r "$INSTDIR\program.old"
SectionEnd

Function StartApplication
  SetOutPath $PROFILE ; A program that runs in its own folder would keep it from being renamed.
  ${If} $isToStart = 1
  ${AndIf} ${FileExists} "$INSTDIR\program\${PROGRAM}"
    Exec '"$INSTDIR\program\${PROGRAM}"'
  ${EndIf}
FunctionEnd

Function Install
  ${IfNot} ${FileExists} "$INSTDIR\program\*.*"
    Rename "$INSTDIR\program.old" "$INSTDIR\program" ; An installation was cut off between its two renamings.
  ${EndIf}

  RMDir /r "$INSTDIR\program.new"
  SetOutPath "$INSTDIR\program.new"
  System::Call 'kernel32::GetDiskFreeSpaceEx(t "$INSTDIR", *l .r0, p 0, p 0)'
  System::Int64Op $0 / 1024
  Pop $0
  System::Int64Op $0 < ${SIZE_KB}
  Pop $0
  ${If} $0 = 1
    Call Fail
  ${EndIf}

  ClearErrors
  !include "${FILES}"
  Call CompleteProgram
  ; The engine is the same program under its own name.
  System::Call 'kernel32::CreateHardLink(t "$INSTDIR\program.new\${ENGINE}", t "$INSTDIR\program.new\${PROGRAM}", p 0) i .r0'
  ${If} $0 = 0
    CopyFiles /SILENT "$INSTDIR\program.new\${PROGRAM}" "$INSTDIR\program.new\${ENGINE}"
  ${EndIf}
  ${If} ${Errors}
    Call Fail
  ${EndIf}

  SetOutPath $TEMP
  Call PutInPlace
  WriteUninstaller "$INSTDIR\Uninstall.exe"
  WriteRegStr HKCU "${ENTRY}" DisplayName "${NAME}"
  WriteRegStr HKCU "${ENTRY}" DisplayVersion "${VERSION}"
  WriteRegStr HKCU "${ENTRY}" DisplayIcon "$INSTDIR\program\${PROGRAM}"
  WriteRegStr HKCU "${ENTRY}" InstallLocation "$INSTDIR"
  WriteRegStr HKCU "${ENTRY}" UninstallString '"$INSTDIR\Uninstall.exe"'
  WriteRegStr HKCU "${ENTRY}" QuietUninstallString '"$INSTDIR\Uninstall.exe" /S'
  WriteRegDWORD HKCU "${ENTRY}" EstimatedSize ${SIZE_KB}
  WriteRegDWORD HKCU "${ENTRY}" NoModify 1
  WriteRegDWORD HKCU "${ENTRY}" NoRepair 1
  SetOutPath $PROFILE
  CreateShortcut "$SMPROGRAMS\${NAME}.lnk" "$INSTDIR\program\${PROGRAM}"
FunctionEnd

; Its first bytes tell checksum and version of all the others. They come in a file of their own, without which the program
; would have to be fetched again with every update.
Function CompleteProgram
  StrCpy $reason $(INSTALLING)
  StrCpy $waited 0
  ${Do}
    ClearErrors
    FileOpen $0 "$INSTDIR\program.new\${PROGRAM}" a
    ${IfNot} ${Errors}
      ${Break}
    ${EndIf}
    Call Wait ; for a virus scanner
  ${Loop}
  FileOpen $1 "$PLUGINSDIR\program-start" r
  ${For} $2 1 ${START_BYTES}
    FileReadByte $1 $3
    FileWriteByte $0 $3
  ${Next}
  FileClose $1
  FileClose $0
FunctionEnd

; A virus scanner may read the new files for a minute, and a folder with open files can't be renamed. Between two attempts
; the old version is back: when the system shuts down meanwhile, there is a program to start the next morning.
Function PutInPlace
  ${For} $1 1 300
    Call PutAside
    ClearErrors
    Rename "$INSTDIR\program.new" "$INSTDIR\program"
    ${IfNot} ${Errors}
      Return
    ${EndIf}
    Rename "$INSTDIR\program.old" "$INSTDIR\program"
    Sleep 200
  ${Next}
  Call Fail
FunctionEnd

Section un.
  SetOutPath $TEMP
  ; A copy of this program elsewhere has nothing to remove. The folder may have several names, and be half empty already.
  ReadRegStr $0 HKCU "${ENTRY}" InstallLocation
  ${If} $0 != $INSTDIR
  ${AndIfNot} ${FileExists} "$INSTDIR\program\${PROGRAM}"
    Push ${FAILED}
    Call un.GiveUp
  ${EndIf}

  Call un.TakeTurn
  Push $(REMOVING)
  Call un.Say
  Call un.PutAside
  RMDir /r "$INSTDIR\program.old"
  RMDir /r "$INSTDIR\program.new"
  Delete "$SMPROGRAMS\${NAME}.lnk"
  DeleteRegKey HKCU "${ENTRY}"
  Delete "$INSTDIR\Uninstall.exe"
  RMDir "$INSTDIR"
SectionEnd
