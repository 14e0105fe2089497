import type { QueuedList, SheetJobRow, WatcherJobEvent } from '../../jobs.ts';
import type { EventKey } from '../eventNames.ts';

/** Parts that wait: how they are prepared, and the lists that show them. */
export interface PartEvents {
  GetQueuedList: QueuedListRequest<'HOTFOLDER.RECEIVE_QUEUED_LIST'>;
  ReceiveQueuedList: QueuedList;
  GetStickerQueuedList: QueuedListRequest<'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST'>;
  ReceiveStickerQueuedList: QueuedList;
  GetSheetQueuedList: { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' };
  ReceiveSheetQueuedList: { queuedJobs: SheetJobRow[] };

  /** The user wants so many copies of a part. */
  QuantityTyped: { workFolder: 'hotfolder' | 'hotfolderSticker'; uuid: string; quantity: number };

  GetQueued: WatcherJobEvent;
  PdfToSvg: PartsToPrepare;
  SimplifyPath: PartsToPrepare;
  RemoveBackgroundImage: PartsToPrepare;
  StickerProcessingProgress: StickerProgress;
  /** A picture kept its background because the model could not be run. */
  BackgroundModelFailed: { model: string };
  PdfToSvgError: { productType: string; error: string };
  GeneratePdfThumb: PageThumbnailOrder;
  CheckMissingThumbs: undefined;
}

export interface PartRequests {
  /** What a file really is, whatever its name says. */
  CheckImageFile: (question: { filePath?: string }) => ImageCheck;
}

export interface ImageCheck {
  isImage: boolean;
  /** Null: the file's first bytes say nothing of its kind. */
  mime: string | null;
  ext: string | null;
}

/** The parts that wait in a work folder. */
export interface PartsToPrepare {
  workPath?: string;
  productType?: 'keyring' | 'sticker';
}

/** How far a run is that makes stickers of pictures. Every run ends with "complete", whatever came of it. */
export type StickerProgress =
  | { status: 'start'; total: number }
  | { status: 'progress'; phase: 'rembg' | 'cutline'; rembgDone: number; cutlineDone: number; total: number }
  | { status: 'complete' };

/** Has the window draw a part's list picture from its PDF. */
export interface PageThumbnailOrder {
  job_id: string;
  pdfPath: string | null;
  /** The folder that receives the picture. */
  targetPngPath?: string;
  productType?: string;
}

/** Asks for a list; the answer is raised as the event that `receive` names. */
export interface QueuedListRequest<Answer extends EventKey> {
  receive?: Answer;
  /** Every part of the list has its cut line, or its thumbnail: passed on with the answer. */
  svgConvertComplete?: boolean;
  thumbsComplete?: boolean;
}
