import { readWhenFree } from '../../node/files.ts';
import type { EngineMessage } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Point, Polygon } from '../../shared/geometry/polygon.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import { Service } from '../base/Service.ts';
import { withSecondTry } from '../engine/EngineEnded.ts';
import { runEngineForEach } from '../engine/runEngine.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { CutLineRun, refreshList, type WaitingParts } from './CutLineRun.ts';
import { cutLayerNames } from './cutLayers.ts';
import { extractPathAreas, extractPolygon, type PartArea } from './flattenedSvg.ts';
import { isAnyUnmeasured, measuredUnderOtherNames } from './partsToMeasure.ts';
import { drawPlacement, type PlacementDrawing, type SheetDrawing } from './placementSvg.ts';

/**
 * Turns the PDFs of waiting parts into the outlines that nesting places, reads those outlines, and draws what was
 * nested.
 */
export class SvgService
  extends Service
  implements Responds<'PdfToSvg' | 'SimplifyPath'>, Responds<'NestSettingsChanged' | 'NestingComplete' | 'NestingError'>
{
  /** The work folders in which a run is active, each with the run that follows it. */
  readonly #active = new Map<string, WaitingParts | null>();
  #currentWorkPath = workFolderPath('hotfolder');
  /** Under which names cut lines were looked for when the settings were last saved. */
  readonly #names = new Map<string, string>();

  /**
   * Two runs in one folder would rename the same files and fail each other's parts. So requests that come during a
   * run become one run after it.
   */
  async respondToPdfToSvg({ workPath, productType }: Payload<'PdfToSvg'>): Promise<void> {
    const parts = { workPath: workPath || workFolderPath('hotfolder'), productType: productType || 'keyring' };
    if (this.#active.has(parts.workPath)) {
      this.#active.set(parts.workPath, parts);
      return;
    }

    this.#active.set(parts.workPath, null);
    this.#currentWorkPath = parts.workPath;
    const run = new CutLineRun(parts, {
      serviceMediator: this.mediator,
      logger: this.logger,
      flatten: (folder, onOutline) => this.simplifyPath(folder, onOutline),
      isRerunPending: () => Boolean(this.#active.get(parts.workPath)),
    });
    await run.run();

    const next = this.#active.get(parts.workPath);
    this.#active.delete(parts.workPath);
    if (next) void this.respondToPdfToSvg(next);
  }

  /** Other names may find a cut line where there was none. */
  async respondToNestSettingsChanged(): Promise<void> {
    for (const productType of ['keyring', 'sticker'] as const) {
      const [before, now] = [this.#names.get(productType), JSON.stringify(await cutLayerNames(productType))];
      this.#names.set(productType, now);
      if (before !== now) await this.#measureAgain(productType, isAnyUnmeasured);
    }
  }

  /** The names may have changed while the sheet was nested. */
  async respondToNestingComplete(): Promise<void> {
    for (const productType of ['keyring', 'sticker'] as const) await this.#measureAgain(productType);
  }

  respondToNestingError(): Promise<void> {
    return this.respondToNestingComplete();
  }

  async #measureAgain(productType: 'keyring' | 'sticker', isWorthIt?: (workPath: string) => Promise<boolean>) {
    const workPath = workFolderPath(productType === 'keyring' ? 'hotfolder' : 'hotfolderSticker');
    const outdated = await measuredUnderOtherNames(workPath, await cutLayerNames(productType));
    if (outdated.length || (await isWorthIt?.(workPath))) void this.respondToPdfToSvg({ workPath, productType });
  }

  async respondToSimplifyPath({ workPath, productType = 'sticker' }: Payload<'SimplifyPath'>): Promise<void> {
    await this.simplifyPath(workPath);
    refreshList(this.mediator, productType);
  }

  /** Makes the outline of every part that has a cut line. A part for which that fails is not ready, and no more. */
  simplifyPath(
    workPath = this.#currentWorkPath,
    onOutline: (message: EngineMessage) => void = () => {},
  ): Promise<void> {
    const { lineEpsilon, polygonOffset, polygonOffsetK, polygonOffsetAdaptive } = config.nestOptions;
    const payload = {
      type: 'simplify_path' as const,
      hotfolder: workPath,
      bezier_samples: 20,
      line_epsilon: lineEpsilon ?? 0.1,
      offset_px: polygonOffset || 0,
      offset_k: polygonOffsetK || 0,
      offset_adaptive: polygonOffsetAdaptive === true,
    };
    return withSecondTry(() => runEngineForEach({ payload, label: 'SimplifyPath', timeout: 0 }, onOutline));
  }

  /** The older way to make the outlines, with fixed tolerances. */
  svg_flattening(workPath = this.#currentWorkPath): Promise<void> {
    const { tol_flat, rdp_eps, rdp_eps_curve, min_seg, decimals, offset } = config.flattenOption;
    const payload = {
      type: 'convert_pdf_svg_flatten' as const,
      hotfolder: workPath,
      tol_flat,
      rdp_eps,
      rdp_eps_curve,
      min_seg,
      decimals,
      offset,
    };
    return runEngineForEach({ payload, label: 'SVG Flatten', timeout: 0 }, ({ filename }) => {
      const [job_id] = typeof filename === 'string' ? filename.split('.') : [];
      if (job_id) this.mediator.notification('SVG.COMPLETE_SVG_FLATTEN', { job_id });
    });
  }

  async readSvgFile(path: string): Promise<string> {
    try {
      return (await readWhenFree(path)).toString();
    } catch (error) {
      this.logger.error(`[SvgService] Failed to read SVG file: ${path}`);
      throw error;
    }
  }

  async extractPolygon(svg: string): Promise<Polygon> {
    return extractPolygon(svg);
  }

  extractPathAreas(svg: string): PartArea | null {
    return extractPathAreas(svg);
  }

  async getPartArea(path: string): Promise<PartArea | null> {
    const area = extractPathAreas(await this.readSvgFile(path));
    if (!area) this.logger.warn(`[SvgService] The outline says nothing about its area: ${path}`);
    return area;
  }

  async generateSvgFromPlacement(
    placement: PlacementDrawing,
    sheet: SheetDrawing,
    bin?: readonly Point[] | null,
  ): Promise<string> {
    try {
      return drawPlacement(placement, sheet, bin);
    } catch (error) {
      this.logger.error(`[SvgService] Failed to generate SVG: ${messageOf(error)}`);
      throw error;
    }
  }
}
