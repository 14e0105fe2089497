import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isWithinReach } from '../../node/askFolder.ts';
import { fileExists, readText } from '../../node/files.ts';
import { presetSizeMismatch } from '../../shared/impose/bookSizes.ts';
import { toEnginePreset } from '../../shared/impose/enginePreset.ts';
import type { ImposePreviewResult } from '../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../shared/impose/preset.ts';
import type { ServiceConsole } from '../base/Service.ts';
import type { PresetStore } from './PresetStore.ts';
import { imposeFont, runImpose } from './runImpose.ts';

const SAMPLE_PAGES = 8;
const SAMPLE_TIMEOUT_MS = 60_000;
const PREVIEW_TIMEOUT_MS = 5 * 60_000;
const PROBE_FEATURES_TIMEOUT_MS = 60_000;
/** Two files a preview. */
const KEPT_FILES = 6;

type PreviewKind = 'sample' | 'file';

/** Shows what a preset does before it is saved. These runs are no jobs. */
export class Previews {
  #creep: boolean | null = null;
  #probe: Promise<boolean | null> | null = null;

  constructor(
    private readonly folder: string,
    private readonly presets: PresetStore,
    private readonly logger: ServiceConsole,
  ) {}

  async sample(rawPreset: unknown): Promise<ImposePreviewResult> {
    const preset = this.presets.normalize(rawPreset);
    const cacheDir = join(this.folder, 'samples');
    await mkdir(cacheDir, { recursive: true });
    const { w, h, bleed } = preset.trim;
    const size = { trim_w: w, trim_h: h, bleed, pages: SAMPLE_PAGES };
    const book = await runImpose(
      { type: 'impose_sample', ...size, cache_dir: cacheDir, font_path: imposeFont() },
      'ImposeSample',
      SAMPLE_TIMEOUT_MS,
    );
    if (!book.ok) return { ok: false, reason: book.error };
    return book.output ? this.#impose(book.output, preset, 'sample') : { ok: false, reason: 'sample' };
  }

  async previewFile(rawPreset: unknown, path: string): Promise<ImposePreviewResult> {
    if (!path || !(await isWithinReach(path))) return { ok: false, reason: 'missing' };
    return this.#impose(path, this.presets.normalize(rawPreset), 'file');
  }

  /** Null as long as the engine has not answered. */
  async engineFeatures(): Promise<{ creep: boolean | null }> {
    if (this.#creep === null) {
      this.#probe ??= this.#askEngine().finally(() => {
        this.#probe = null;
      });
      this.#creep = await this.#probe.catch(() => null);
    }
    return { creep: this.#creep };
  }

  async #askEngine(): Promise<boolean | null> {
    const answer = await runImpose({ type: 'impose', probe: true }, 'ImposeProbe', PROBE_FEATURES_TIMEOUT_MS);
    // An engine that says nothing may only be busy; one that refuses the question doesn't know the feature.
    if (!answer.ok && ['engine', 'timeout'].includes(answer.error)) return null;
    const creep = answer.ok && (answer.features?.includes('creep') ?? false);
    this.logger.info('[ImposeService] 엔진 기능:', { creep });
    return creep;
  }

  async #impose(input: string, preset: ImposePreset, kind: PreviewKind): Promise<ImposePreviewResult> {
    const folder = join(this.folder, 'preview');
    await mkdir(folder, { recursive: true });
    await keepNewest(folder, kind);
    const path = join(folder, `${kind}-${Date.now().toString(36)}`);
    const [output, layoutPath] = [`${path}.pdf`, `${path}.json`];
    const answer = await runImpose(
      {
        type: 'impose',
        input,
        output,
        layout_path: layoutPath,
        preset: toEnginePreset(preset),
        choices: {},
        font_path: imposeFont(),
        file_label: kind,
      },
      'ImposePreview',
      PREVIEW_TIMEOUT_MS,
    );
    if (!answer.ok) return { ok: false, reason: answer.error };
    const { warnings = [], stops = [], stats = {}, detect } = answer;
    // The sample has the preset's own size.
    const mismatch = kind === 'file' ? presetSizeMismatch(detect, preset) : null;
    return {
      ok: true,
      output: (await fileExists(output)) ? output : null,
      input,
      layout: await readText(layoutPath)
        .then((text) => JSON.parse(text ?? 'null'))
        .catch(() => null),
      warnings: mismatch ? [...warnings, mismatch] : warnings,
      stops,
      stats,
    };
  }
}

/** The form may still show one of them. */
async function keepNewest(folder: string, kind: PreviewKind): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.startsWith(`${kind}-`)).sort();
  for (const name of names.slice(0, -KEPT_FILES)) await rm(join(folder, name), { force: true }).catch(() => undefined);
}
