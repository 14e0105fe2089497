/*
 * Shows the dialogs of Windows Forms from PowerShell scripts and brings back what the user chose.
 * The values of a request travel as data that the script reads from `$request`, so no title or
 * path has to be quoted within the script's text. Chosen paths return through `Answer` as one
 * text, a line for each.
 */
import { basename, dirname, isAbsolute } from 'node:path';
import type { FileFilter } from '../index.ts';
import type { AskForPaths } from './dialogs.ts';
import type { Programs } from './Programs.ts';
import { runPowerShell } from './powerShell.ts';

// It keeps a dialog above the application's window, which belongs to another process. It is shown, though nobody
// sees it, because Windows hides the first window of a process that starts without a console.
const owner = `
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
`;

const askScript = `${owner}
if ($request.kind -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $request.title }
  if ($dialog.ShowDialog($owner) -eq 'OK') { Answer $dialog.SelectedPath }
  exit
}
if ($request.kind -eq 'save') {
  $dialog = New-Object Windows.Forms.SaveFileDialog -Property @{
    FileName = $request.name
    InitialDirectory = $request.folder
    DefaultExt = $request.extension
  }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $request.multiple }
}
$dialog.Title = $request.title
$dialog.Filter = $request.filter
if ($dialog.ShowDialog($owner) -eq 'OK') { Answer ($dialog.FileNames -join [char]10) }
`;

/**
 * A proposal that is a bare name gets no folder, as `dirname` would make it `.`, which says
 * nothing about where to save.
 */
export const askWindows: AskForPaths = async (programs, { kind, title, filters, multiple, proposal }) => {
  const answer = await runPowerShell(programs, askScript, {
    kind,
    title,
    multiple,
    filter: filters.map(filterText).join('|'),
    name: basename(proposal),
    folder: isAbsolute(proposal) ? dirname(proposal) : '',
    extension: filters[0]?.extensions.find((extension) => extension !== '*') ?? '',
  });
  // A line feed cannot occur in a Windows path, so it separates them reliably; an empty answer
  // becomes the empty list.
  return answer.split('\n').filter(Boolean);
};

const failureScript = `${owner}
[void][Windows.Forms.MessageBox]::Show($owner, $request.message, 'Moxtrel Bridge', 'OK', 'Error')
`;

export async function tellWindowsFailure(programs: Programs, message: string): Promise<void> {
  await runPowerShell(programs, failureScript, { message });
}

/**
 * `PDF` with `pdf` and `*` becomes `PDF|*.pdf;*.*`. A bar in the name would be taken for the
 * separator, hence the space.
 */
function filterText({ name, extensions }: FileFilter): string {
  const patterns = extensions.map((extension) => (extension === '*' ? '*.*' : `*.${extension}`)).join(';');
  return `${name.replaceAll('|', ' ')}|${patterns}`;
}
