import type { NfpPair, NoFit, NoFitAnswer } from '../geometry/nofit.ts';
import type { Outcome } from './outcome.ts';

export interface EngineChannels {
  'pdf:preview': (order: {
    pdfPath: string;
    outputPath: string;
    width?: number;
  }) => Outcome<{ outputPath: string; widthMm: number | null; heightMm: number | null }>;
  'sticker:resizeDieCut': (order: {
    uuid: string;
    folderPath: string;
    dieCutWidthMm: number;
    dieCutHeightMm: number;
  }) => Outcome<{ outputPath: string }>;
  'nfp:calculate': (pair: NfpPair) => NoFit;
  /** One answer a pair; null for one that could not be computed. */
  'nfp:batch': (batch: { pairs: NfpPair[] }) => NoFitAnswer[];
  /** Runs an engine command of the page and pushes its output lines as they come. */
  'nest:pdfToSvg': (order: { jsonString: unknown }) => { code: number | null; stdout: string };
}

export interface EnginePushes {
  /** The engine could not be started; it works all the same, one process a command. */
  'daemon:status': { ok: false; error: string; logPath: string };
  'nest:pdfToSvg:stdout': string;
  'nest:pdfToSvg:stderr': string;
}
