/** The records of a part that came in through a hot folder, as its job folder and the databases keep them. */

/** `ticket.json` of a job folder. The hot folder's watcher makes it; what is added later goes through `amendTicket`. */
export interface JobTicket {
  /** The file's name as it came in. */
  original_name: string;
  source_type: 'pdf' | 'image';
  history?: { ts: string }[];
  /** 'web' marks the part of a web order. */
  origin?: 'web' | 'local';
  order?: WebOrder;
  qty?: number;
  /** What the user typed in the part list: it counts instead of what the order or the file's name says. */
  typed_qty?: number;
  /** From the image's edge to the cut lines, in millimetres; null: no kiss cut. */
  cutlineOffset?: number;
  kissCutOffset?: number | null;
  pdf_size?: { widthMm: number; heightMm: number };
  /** Names of fonts that the PDF uses and does not hold: the press replaces them by others. */
  fonts_missing?: string[] | undefined;
  dieCutSpotName?: string;
  dieCutMode?: 'rectangle';
  dieCutRectMm?: { widthMm: number; heightMm: number };
  resizedPdf?: string;
}

/** Images get their cut line in another way, and web orders for whole sticker sheets need none. */
export function isCutFromPdf({ source_type, origin, order }: Partial<JobTicket>): boolean {
  return source_type !== 'image' && !(origin === 'web' && order?.nest_unit === 'sheet');
}

/** Facts of a web order that the part lists show. */
export interface WebOrder {
  order_code?: string;
  product_type?: string;
  cut_type?: string;
  sheet_cut_line?: number;
  shape?: string;
  /** 'shape': a die-cut sticker, 'sheet': a sticker sheet. */
  nest_unit?: string;
}

/** Stands behind the name of an order's file in the name of the record that comes with it. */
export const SIDECAR_ENDING = '.moxtrel.json';

/** That record: the part takes over what it says. */
export interface OrderSidecar extends Omit<Required<WebOrder>, 'order_code'> {
  origin: 'web';
  order_code: string | null;
  qk_queue: string;
  qty: number;
  /** ISO time. */
  received_at: string;
}

/** What a hot-folder watcher reports when a file has become a job folder. */
export interface WatcherJobEvent {
  event: string;
  payload: {
    job_id: string;
    original_name: string;
    source_type: 'pdf' | 'image';
    /** Path of `ticket.json`. */
    ticket: string;
    queued_dir: string;
    root_path?: string;
    pdf?: string;
  };
}

/** The mark of a job: the empty text for none. */
export type VerifyStatus = '' | 'fail' | 'dpi_warning' | 'auto_cutline';

type Flag = 0 | 1;

/** One row of the job database's table `jobs`. */
export interface JobRow {
  job_id: string;
  tenant: string;
  state: string;
  file_name: string;
  file_type: string;
  is_rembg: Flag;
  is_svg: Flag;
  is_png: Flag;
  is_flatten: Flag;
  priority: number;
  ticket_path: string;
  folder_path: string;
  verify_status: VerifyStatus | null;
  /** Where a sticker's finished PDF was delivered. */
  output_path: string | null;
  /** The reason or warning that goes with `verify_status`: plain text, in spite of its name. */
  options_json: string | null;
  created_at: string;
  updated_at: string;
}

/** One row of the sheet database's table `sheet_jobs`. Sizes are 0 until the page has been measured. */
export interface SheetJobRow {
  job_id: string;
  state: string;
  file_name: string;
  folder_path: string;
  width_mm: number;
  height_mm: number;
  page_count: number;
  quantity: number;
  ticket_path: string | null;
  created_at: string;
  updated_at: string;
  /** Why it cannot be placed; no column, but a file beside the thumbnail that was never made. */
  fail_reason?: string;
  /** No column either, but a field of its ticket. */
  fonts_missing?: string[];
}

/** A part that waits in the keyring or sticker list. */
export interface QueuedPartRow {
  job_id: string;
  file_name: string;
  folder_path: string;
  /** Given whether or not the files exist. */
  paths: { original: string; svg: string; svg_flattened: string; thumb: string };
  /** The part can be nested. */
  ready: boolean;
  /** Of stickers, and of keyring parts that are arriving. */
  thumb_exists?: boolean;
  _createdAt: number;
  origin: string;
  order: WebOrder | null;
  qty: number;
  typed_qty?: number;
  /** Copies that earlier sheets have left over; only where the part has been nested. */
  remaining?: number;
  verify_status?: Exclude<VerifyStatus, ''>;
  fail_reason?: string;
  fonts_missing?: string[];
}

/** The keyring or sticker list as the screens receive it, newest part first. */
export interface QueuedList {
  queuedFolders: QueuedPartRow[];
  /** Parts that have only just come in: keyrings without their thumbnail, and pictures that are being made stickers. */
  arriving?: QueuedPartRow[];
  svgConvertComplete: boolean;
  thumbsComplete: boolean;
}
