/**
 * The commands of the engine program: what each takes and what its result message carries.
 * The application's callers and the program itself take their types from here.
 */
export interface EngineCommands {
  pdf_thumb: {
    payload: { pdf_path: string; output_path: string; width?: number };
    result: { page_width_pt: number; page_height_pt: number };
  };
}

export type EngineCommandName = keyof EngineCommands;

/** One reply line of the engine: a result when `ok` is there, else progress or news of one job. */
export interface EngineMessage {
  ok?: boolean;
  error?: string;
  job_id?: string;
  progress?: { phase: string; done: number; total: number };
  req_id?: string;
  _daemon?: 'ready';
  _done?: boolean;
  exit_code?: number;
  [field: string]: unknown;
}
