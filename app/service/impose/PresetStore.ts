import { randomBytes } from 'node:crypto';
import { defaultOutputFolder } from '../../node/defaultFolders.ts';
import type { SavedPreset } from '../../shared/channels/impose.ts';
import { getCurrentLanguage } from '../../shared/i18n/i18n.ts';
import {
  baseDefaults,
  defaultPresets,
  IMPOSE_PRESETS_KEY,
  type ImposePreset,
  type ImposePresets,
  normalizePreset,
} from '../../shared/impose/preset.ts';
import { type PresetError, validatePreset } from '../../shared/impose/presetErrors.ts';
import { readRecord } from '../../shared/impose/readValues.ts';
import { SerialQueue } from '../../shared/serial.ts';
import type { Service } from '../base/Service.ts';
import { loadRecord, settingsService } from './settingsRecords.ts';

/** The presets of the shop. They are made at their first use, since only then the window has set its language. */
export class PresetStore {
  #presets: ImposePresets | null = null;
  /** Reading, making and changing them, one after another. */
  readonly #queue = new SerialQueue();

  constructor(private readonly service: Pick<Service, 'mediator' | 'logger'>) {}

  /** Fails as long as they can't be read: the built-in ones must not take the place of a shop's own. */
  read(): Promise<ImposePresets> {
    return this.#queue.run(() => this.#load());
  }

  save(raw: unknown): Promise<SavedPreset> {
    return this.#queue.run(() => this.#save(raw));
  }

  duplicate(id: string): Promise<SavedPreset> {
    return this.#queue.run(async () => {
      const original = (await this.#load()).presets.find((preset) => preset.id === id);
      if (!original) return { ok: false, errors: [{ code: 'notFound' }] };
      const { builtin: _, ...copy } = original;
      return this.#save({ ...copy, id: '', name: `${original.name} (2)`.slice(0, 80) });
    });
  }

  delete(id: string) {
    return this.#queue.run(async () => {
      const known = await this.#load();
      const { presets, defaultId } = known;
      const refused = (code: PresetError['code']) => ({ ok: false as const, errors: [{ code }] });
      if (presets.length <= 1) return refused('lastPreset');
      const others = presets.filter((preset) => preset.id !== id);
      if (others.length === presets.length) return refused('notFound');
      const next = defaultId === id ? others[0]!.id : defaultId;
      await this.#store({ ...known, presets: others, defaultId: next });
      return { ok: true as const, presets: others, defaultId: next };
    });
  }

  /** Somebody has looked at those that took the place of damaged ones. */
  confirm(): Promise<void> {
    return this.#queue.run(async () => {
      const { renewed, ...presets } = await this.#load();
      if (renewed) await this.#store(presets);
    });
  }

  /** A whole preset, with an output folder that this computer can have. */
  normalize(raw: unknown): ImposePreset {
    const preset = normalizePreset(raw, language());
    const { output } = preset;
    const usual = baseDefaults(language()).output.folder;
    if (output.folder !== usual) return preset;
    return { ...preset, output: { ...output, folder: defaultOutputFolder(usual.slice(usual.lastIndexOf('\\') + 1)) } };
  }

  async #save(raw: unknown): Promise<SavedPreset> {
    const errors = validatePreset(raw);
    if (errors.length > 0) return { ok: false, errors };
    const known = await this.#load();
    const { presets } = known;
    const given = this.normalize(raw);
    const id = given.id || `p-${Date.now().toString(36)}${randomBytes(2).toString('hex')}`;
    const preset = { ...given, id, updatedAt: new Date().toISOString() };
    const isKnown = presets.some((each) => each.id === id);
    const changed = isKnown ? presets.map((each) => (each.id === id ? preset : each)) : [...presets, preset];
    await this.#store({ ...known, presets: changed });
    return { ok: true, preset, presets: changed };
  }

  async #load(): Promise<ImposePresets> {
    if (this.#presets) return this.#presets;
    const record = await loadRecord(IMPOSE_PRESETS_KEY);
    const { presets, defaultId, renewed } = readRecord(record);
    const stored = Array.isArray(presets) ? presets.filter((raw) => Object.keys(readRecord(raw)).length > 0) : [];
    if (stored.length > 0) {
      const known = withOwnIds(stored.map((raw) => this.normalize(raw)));
      const preset = known.find(({ id }) => id === defaultId) ?? known[0]!;
      this.#presets = { version: 1, presets: known, defaultId: preset.id, ...(renewed === true && { renewed }) };
      this.#tellOfRenewed(this.#presets);
      return this.#presets;
    }
    const builtIns = defaultPresets(language()).map((preset) => this.normalize(preset));
    const made: ImposePresets = {
      ...{ version: 1, presets: builtIns, defaultId: builtIns[0]!.id },
      ...(record && { renewed: true }), // There were others.
    };
    await this.#store(made);
    this.#tellOfRenewed(made);
    this.service.logger.log('[ImposeService] 기본 프리셋 생성:', language());
    return made;
  }

  #tellOfRenewed({ renewed }: ImposePresets): void {
    const trouble = { kind: 'presetsRenewed' } as const;
    if (renewed) this.service.mediator.notification('TroubleChanged', { spot: IMPOSE_PRESETS_KEY, trouble });
  }

  async #store(presets: ImposePresets): Promise<void> {
    await settingsService().saveSettings(IMPOSE_PRESETS_KEY, presets);
    this.#presets = presets;
  }
}

/** Presets are chosen and deleted by their ids: one that somebody has copied by hand gets its own. */
function withOwnIds(presets: readonly ImposePreset[]): ImposePreset[] {
  const isFirst = ({ id }: ImposePreset, at: number) => id !== '' && presets.findIndex((each) => each.id === id) === at;
  return presets.map((preset, at) => (isFirst(preset, at) ? preset : { ...preset, id: `p-${at}` }));
}

/** "ko", "en" or "ja", as the window shows. */
export const language = () => getCurrentLanguage().slice(0, 2) || 'ko';
