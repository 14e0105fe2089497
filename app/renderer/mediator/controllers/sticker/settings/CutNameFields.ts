import {
  CUT_MODE_CMYK,
  CUT_MODE_SPOT,
  type CutMode,
  type CutNames,
  cutOutputModeOf,
  resolveCutNames,
  type StickerSettings,
} from '../../../../../shared/sticker/stickerCutNames.ts';
import { t } from '../../../../i18nRenderer.ts';
import { element } from '../../../../widgets/element.ts';
import { explained, group, radio, row, selectField, stack, textField } from '../../../../widgets/form.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import type { TypedCutNames } from './stickerForm.ts';

const OFFERED = {
  die: ['CutContour', 'Die Cut', 'Through Cut'],
  kiss: ['PerfCutContour', 'Kiss Cut', 'Half Cut'],
};

/** The choice of a list that lets the user type a name. */
const OWN_NAME = '';

/** Text keys: with a spot colour the cut line's name is the colour's too. */
const TEXTS = {
  [CUT_MODE_SPOT]: {
    die: 'stickerSettings.dieCutSpotName',
    kiss: 'stickerSettings.kissCutSpotName',
    hint: 'stickerSettings.cutNameHintSpot',
  },
  [CUT_MODE_CMYK]: {
    die: 'stickerSettings.dieCutLayerName',
    kiss: 'stickerSettings.kissCutLayerName',
    hint: 'stickerSettings.cutNameHintCmyk',
  },
} as const;

/** How the cut lines come out, and under which names; for a `.form`. */
export class CutNameFields {
  readonly #prefix: string;

  constructor(prefix: string) {
    this.#prefix = prefix;
  }

  html(): Markup {
    const mode = `${this.#prefix}CutMode`;
    return html`
      ${row(
        t('stickerSettings.cutOutputMode'),
        stack(
          radio(
            mode,
            CUT_MODE_SPOT,
            explained(t('stickerSettings.cutOutputModeSpot'), t('stickerSettings.cutOutputModeSpotDesc')),
          ),
          radio(
            mode,
            CUT_MODE_CMYK,
            explained(t('stickerSettings.cutOutputModeCmyk'), t('stickerSettings.cutOutputModeCmykDesc')),
          ),
        ),
      )}
      ${this.#nameField('die')}
      ${group(`${this.#prefix}KissNameGroup`, this.#nameField('kiss'))}
      ${row('', html`<p class="hint" id="${this.#prefix}CutNameHint"></p>`)}`;
  }

  bind(): void {
    for (const radio of this.#radios()) radio.addEventListener('change', () => this.#explain());
    for (const line of ['die', 'kiss'] as const)
      this.#list(line).addEventListener('change', () => this.#showOwnName(line));
  }

  show(record: StickerSettings): void {
    const names = resolveCutNames(record);
    for (const line of ['die', 'kiss'] as const) {
      const isOffered = OFFERED[line].includes(names[line]);
      this.#list(line).value = isOffered ? names[line] : OWN_NAME;
      if (!isOffered) this.#ownName(line).value = names[line];
      this.#showOwnName(line);
    }
    const mode = cutOutputModeOf(record);
    for (const radio of this.#radios()) radio.checked = radio.value === mode;
    this.#explain();
  }

  read(): TypedCutNames {
    const nameOf = (line: keyof CutNames) => this.#list(line).value || this.#ownName(line).value.trim();
    return { die: nameOf('die'), kiss: nameOf('kiss'), mode: this.#mode };
  }

  focus(line: keyof CutNames): void {
    (this.#list(line).value === OWN_NAME ? this.#ownName(line) : this.#list(line)).focus();
  }

  #nameField(line: keyof CutNames): Markup {
    const id = this.#id(line);
    const choices = [
      ...OFFERED[line].map((name) => ({ value: name, label: name })),
      { value: OWN_NAME, label: t('stickerSettings.spotCustomInput') },
    ];
    const placeholder = t('stickerSettings.spotCustomPlaceholder');
    return row(' ', stack(selectField(id, choices), textField(`${id}Own`, { placeholder })), id);
  }

  #showOwnName(line: keyof CutNames): void {
    this.#ownName(line).hidden = this.#list(line).value !== OWN_NAME;
  }

  #explain(): void {
    const texts = TEXTS[this.#mode];
    for (const line of ['die', 'kiss'] as const)
      document.querySelector(`label[for="${this.#id(line)}"]`)!.textContent = t(texts[line]);
    element(`${this.#prefix}CutNameHint`).textContent = t(texts.hint);
  }

  get #mode(): CutMode {
    return this.#radios().some(({ checked, value }) => checked && value === CUT_MODE_CMYK)
      ? CUT_MODE_CMYK
      : CUT_MODE_SPOT;
  }

  #radios(): HTMLInputElement[] {
    return [...document.querySelectorAll<HTMLInputElement>(`input[name="${this.#prefix}CutMode"]`)];
  }

  #id(line: keyof CutNames): string {
    return `${this.#prefix}${line === 'die' ? 'DieCutName' : 'KissCutName'}`;
  }

  #list(line: keyof CutNames): HTMLSelectElement {
    return element<HTMLSelectElement>(this.#id(line));
  }

  #ownName(line: keyof CutNames): HTMLInputElement {
    return element<HTMLInputElement>(`${this.#id(line)}Own`);
  }
}
