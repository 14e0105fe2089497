/**
 * The names of the bus events under their dotted keys: 'NEST.START_NESTING' names the event 'StartNesting'.
 * Pages, the web service and the Illustrator plug-in speak these keys, so a name here never changes.
 */
export const EVENTS = {
  SYSTEM: {
    CREATE_MSG: 'CreateMSG',
    CLIENT_TO_SERVER: 'ClientToServer',
    SERVER_RESPONSE: 'ServerResponse',
  },
  SERVER: {
    TOKEN: 'ServerToken',
    TOKEN_VALID: 'ServerToTokenValid',
    DOWNLOAD_KEY: 'ServerDownloadKey',
    CLIENT_STATUS: 'ServerToClientStatus',
    INTAKE_SUBMIT: 'ServerIntakeSubmit',
  },
  IDENTITY: {
    GET_QK_IDENTITY: 'GetQkIdentity',
    REFRESH_QK_IDENTITY: 'RefreshQkIdentity',
  },
  REMOTE: {
    CONNECT: 'RemoteConnect',
    DISCONNECT: 'RemoteDisconnect',
    SEND: 'RemoteSend',
    MESSAGE: 'RemoteMessage',
    ERROR: 'RemoteError',
  },
  ADMIN: {
    NAVIGATE_LOGIN: 'AdminNavigateLogin',
  },
  NEST: {
    SET_BASE_NEST: 'SetBaseNest',
    START_REQUEST: 'NestStartRequest',
    START_NESTING: 'StartNesting',
    SETTINGS_CHANGED: 'NestSettingsChanged',
    NESTING_CONFIRMED: 'NestingConfirmed',
    NESTING_COMPLETE_CONFIRMED: 'NestingCompleteConfirmed',
    NESTING_STICKER_CONFIRMED: 'NestingStickerConfirmed',
    NESTING_STICKER_COMPLETE_CONFIRMED: 'NestingStickerCompleteConfirmed',
    KILL_THUMB_PROCESS: 'KillThumbProcess',
    INSERT_NESTING_SVG: 'InsertNestingSvg',
    GET_NESTING_DATA: 'GetNestingData',
    PROGRESS_UPDATE: 'NestProgressUpdate',
    NEST_COMPLETE: 'NestComplete',
    SET_NEST_OPTION: 'SetNestOption',
    RESULT_SVG: 'ResultSvg',
    ERROR: 'NestError',
  },
  PACKING: {
    START_PACKING: 'StartPacking',
    STOP_PACKING: 'StopPacking',
    RESULT_PACKING: 'resultPacking',
    RESULT_SVG: 'ResultSvg',
  },
  SOCKET: {
    CONNECT: 'SocketConnect',
    DISCONNECT: 'SocketDisconnect',
    RECONNECT: 'SocketReconnect',
    SEND: 'SocketSend',
    MESSAGE: 'SocketMessage',
    ERROR: 'SocketError',
    CLIENT_TO_SERVER: 'SocketClientToServer',
    SERVER_TO_CLIENT: 'SocketServerToClient',
  },
  FILE: {
    UPLOAD_REQUEST: 'FileUploadRequest',
    PRESIGNED_URL_RECEIVED: 'PresignedUrlReceived',
    R2_UPLOAD_PROGRESS: 'R2UploadProgress',
    R2_UPLOAD_COMPLETE: 'R2UploadComplete',
    UPLOAD_SUCCESS: 'FileUploadSuccess',
    UPLOAD_FAILED: 'FileUploadFailed',
    DELETE_REQUEST: 'FileDeleteRequest',
    DELETE_SUCCESS: 'FileDeleteSuccess',
    SELECT_CHANGED: 'FileSelectChanged',
  },
  FOLDER: {
    CREATE_REQUEST: 'FolderCreateRequest',
    CREATED: 'FolderCreated',
    SELECT_CHANGED: 'FolderSelectChanged',
    LIST_LOADED: 'FileListLoaded',
    DELETE_REQUEST: 'FolderDeleteRequest',
    DELETE_SUCCESS: 'FolderDeleteSuccess',
  },
  PDF: {
    GENERATE_PDF_THUMB: 'GeneratePdfThumb',
    PDF_TO_SVG: 'PdfToSvg',
    SVG_TO_POLYGON: 'SvgToPolygon',
    SIMPLIFY_PATH: 'SimplifyPath',
  },
  IMAGE: {
    REMOVE_BACKGROUND_IMAGE: 'RemoveBackgroundImage',
    CHECK_IMAGE_FILE: 'CheckImageFile',
    STICKER_PROCESSING_PROGRESS: 'StickerProcessingProgress',
  },
  SVG: {
    COMPLETE_PDF_TO_SVG: 'CompletePdfToSvg',
    COMPLETE_SVG_FLATTEN: 'CompleteSvgToFlatten',
    PDF_TO_SVG_ERROR: 'PdfToSvgError',
  },
  DB: {
    INSERT_ADD_JOB_TO_DB: 'InsertAddJobToDB',
    GET_R2_DOWNLOAD_BY_FILE_NAME: 'GetR2DownloadByFileName',
    COMPLETE_PDF_TO_PNG: 'CompletePdfToPng',
    GET_JOB_DATA: 'GetJobData',
    GET_IMAGE_JOBS_FOR_REMBG: 'GetImageJobsForRembg',
    GET_REMBG_DONE_JOB_IDS: 'GetRembgDoneJobIds',
    COMPLETE_IMAGE_REMBG: 'CompleteImageRembg',
    GET_NESTED_UUIDS: 'GetNestedUuids',
    UPDATE_JOB_VERIFY_STATUS: 'UpdateJobVerifyStatus',
    UPDATE_JOB_OUTPUT_PATH: 'UpdateJobOutputPath',
  },
  SHEET_DB: {
    INSERT_SHEET_JOB: 'InsertSheetJob',
    UPDATE_SHEET_JOB_DIMS: 'UpdateSheetJobDims',
  },
  AGENT: {
    QUEUE_POLL_START: 'QueuePollStart',
    QUEUE_MESSAGE_RECEIVED: 'QueueMessageReceived',
    ADOBE_OPEN_REQUEST: 'AdobeOpenRequest',
    STATUS_CHANGED: 'AgentStatusChanged',
    CONNECTION_LOST: 'AgentConnectionLost',
  },
  ILLUSTRATOR: {
    CONNECT: 'IllustratorConnect',
    DISCONNECT: 'IllustratorDisconnect',
    STATUS_CHANGED: 'IllustratorStatusChanged',
    OPEN_FILE: 'IllustratorOpenFile',
    OPEN_SHEET_FILE: 'IllustratorOpenSheetFile',
    FILE_OPENED: 'IllustratorFileOpened',
    MESSAGE: 'IllustratorMessage',
    PREPROCESS: 'IllustratorPreprocess',
    PREPROCESS_FILE_STATUS: 'IllustratorPreprocessFileStatus',
    PREPROCESS_START: 'IllustratorPreprocessStart',
    PREPROCESS_GROUP_PROGRESS: 'IllustratorPreprocessGroupProgress',
    PREPROCESS_COMPLETE: 'IllustratorPreprocessComplete',
    PREPROCESS_EMPTY_LAYER: 'IllustratorPreprocessEmptyLayer',
    /** What the Illustrator plug-in sends, and the key of the event that it becomes. */
    CEP_INCOMING: {
      QK_PREPROCESS_FILE_STATUS: 'ILLUSTRATOR.PREPROCESS_FILE_STATUS',
      QK_PREPROCESS_START: 'ILLUSTRATOR.PREPROCESS_START',
      QK_PREPROCESS_GROUP_PROGRESS: 'ILLUSTRATOR.PREPROCESS_GROUP_PROGRESS',
      QK_PREPROCESS_COMPLETE: 'ILLUSTRATOR.PREPROCESS_COMPLETE',
      QK_PREPROCESS_EMPTY_LAYER: 'ILLUSTRATOR.PREPROCESS_EMPTY_LAYER',
    },
  },
  NOTIFICATION: {
    SEND_SMS: 'SendSmsNotification',
    SEND_KAKAO: 'SendKakaoNotification',
    SENT_SUCCESS: 'NotificationSent',
    SHOW_UI: 'ShowNotification',
  },
  UI: {
    MODE_CHANGED: 'UiModeChanged',
    PROGRESS_UPDATE: 'ProgressUpdate',
    CAPACITY_UPDATE: 'CapacityUpdate',
    DRAG_START: 'DragStart',
    DRAG_END: 'DragEnd',
    MODAL_OPEN: 'ModalOpen',
    MODAL_CLOSE: 'ModalClose',
  },
  HOTFOLDER: {
    GET_HOTFOLDER: 'GetHotFolder',
    GET_QUEUED: 'GetQueued',
    GET_QUEUED_LIST: 'GetQueuedList',
    RECEIVE_QUEUED_LIST: 'ReceiveQueuedList',
    GET_STICKER_QUEUED_LIST: 'GetStickerQueuedList',
    RECEIVE_STICKER_QUEUED_LIST: 'ReceiveStickerQueuedList',
    CHECK_MISSING_THUMBS: 'CheckMissingThumbs',
    GET_SHEET_QUEUED_LIST: 'GetSheetQueuedList',
    RECEIVE_SHEET_QUEUED_LIST: 'ReceiveSheetQueuedList',
  },
  SETTINGS: {
    SETTING_NEST: 'SettingNest',
    SWITCH_NESTING_CONFIG: 'SwitchNestingConfig',
    GET_STICKER_HOT_FOLDER: 'GetStickerHotFolder',
    GET_SHEET_HOT_FOLDER: 'GetSheetHotFolder',
  },
  THUMBNAIL: {
    CLICKED: 'ThumbnailClicked',
  },
  UPDATE: {
    CHECK: 'UpdateCheck',
    AVAILABLE: 'UpdateAvailable',
    NOT_AVAILABLE: 'UpdateNotAvailable',
    PROGRESS: 'UpdateProgress',
    DOWNLOADED: 'UpdateDownloaded',
    ERROR: 'UpdateError',
    DOWNLOAD: 'UpdateDownload',
    INSTALL: 'UpdateInstall',
  },
} as const;

/**
 * The `as const` on the object is what makes this type useful: it keeps every value as its own
 * literal, so `Events['NEST']['START_NESTING']` is 'StartNesting' and not just `string`. If the
 * values widened to `string`, each dotted key would still exist but would lead to `string`, and
 * the tables of payloads could no longer be looked up by it. Everything below is derived from this
 * alias, so a new entry in the object needs no second entry in these types.
 */
type Events = typeof EVENTS;

/** Event name by dotted key. */
export type NamesByKey = {
  /**
   * The inner mapped type gives each group a union of its dotted keys, and indexing it with `keyof
   * Events` joins those into one union for `Key` to run over. Each key is then taken apart again
   * at its dot to find its value: 'NEST.START_NESTING' gives the group 'NEST' and the entry
   * 'START_NESTING', hence 'StartNesting'. The split is made at the first dot, so a group's name
   * must not contain one. The intersection with `keyof Events[Group]` is needed because the
   * compiler knows an inferred entry only as text. Two keys may lead to one name, as
   * 'NEST.RESULT_SVG' and 'PACKING.RESULT_SVG' do with 'ResultSvg'.
   */
  [Key in {
    [Group in keyof Events]: {
      /**
       * Only entries whose value is a string become keys; `never` drops out of the union. That
       * keeps out `ILLUSTRATOR.CEP_INCOMING`, whose value is a record and whose own values are
       * dotted keys, not event names. Without the condition that key would lead to an object type
       * where an event name is expected. Entries are looked for one level below the group, so an
       * event nested deeper gets no key. `& string` is there because a template literal type does
       * not accept symbol keys.
       */
      [Entry in keyof Events[Group] & string]: Events[Group][Entry] extends string ? `${Group}.${Entry}` : never;
    }[keyof Events[Group] & string];
  }[keyof Events]]: Key extends `${infer Group extends keyof Events}.${infer Entry}`
    ? Events[Group][Entry & keyof Events[Group]]
    : never;
};

/**
 * The union that decides whether a text is read as a dotted key or as a plain name. `NameOf`
 * translates a member, so 'SVG.COMPLETE_PDF_TO_SVG' becomes 'CompletePdfToSvg' and its payload is
 * `{ job_id: string }`; any other text passes through unchanged. A misspelt key is therefore
 * treated as a name, and it is refused because no table has a row for it. Being in this union is
 * not enough to raise or ask an event: its name also needs a row among the notifications or the
 * requests.
 */
export type EventKey = keyof NamesByKey;
