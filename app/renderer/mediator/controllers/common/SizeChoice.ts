import { t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { element } from '../../../widgets/element.ts';
import { numberField, option, row, selectField } from '../../../widgets/form.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { wholeNumber } from '../../../widgets/quantity.ts';
import { loadRecord, notify, saveRecord } from './settingsWindow.ts';

/** The choice that opens the window for a size of one's own. */
const CUSTOM_SIZE = 'custom';

export interface SizeChoiceOptions {
  /** Begins the ids of the fields: `stg` gives `stgSizePreset`, `stgWidth` and `stgHeight`. */
  readonly prefix: string;
  /** Begins the text keys. */
  readonly texts: 'settings' | 'stickerSettings' | 'stickerSheetSettings';
  /** Keeps the sizes that the user typed in. */
  readonly record: 'custom_sizes' | 'sticker_custom_sizes' | 'sticker_sheet_custom_sizes';
}

/** The field of a settings form; the window that holds it makes a `SizeChoice` for it. */
export function sizeField({ prefix, texts }: SizeChoiceOptions): Markup {
  const sizes = [
    { value: '600x400', label: '600 x 400' },
    { value: '420x297', label: '420 x 297 (A3)' },
    { value: '500x350', label: '500 x 350' },
    { value: CUSTOM_SIZE, label: t(`${texts}.customSize`) },
  ];
  return html`${selectField(`${prefix}SizePreset`, sizes)}<input type="hidden" id="${prefix}Width"><input type="hidden" id="${prefix}Height">`;
}

/** The sheet sizes to choose from, and the small window in which the user types in another one. */
export class SizeChoice {
  readonly #options: SizeChoiceOptions;
  readonly #popup: Dialog;
  /** Comes back when the small window is left without a size. */
  #chosen = '';

  constructor(options: SizeChoiceOptions) {
    const { prefix, texts } = options;
    const [width, height, confirm] = ['CustomWidth', 'CustomHeight', 'CustomConfirm'].map((name) => prefix + name);
    this.#options = options;
    this.#popup = new Dialog({
      id: `${prefix}CustomSizePopup`,
      title: t(`${texts}.customSizeTitle`),
      body: html`<div class="form">
        ${row(t(`${texts}.width`), numberField(width!, { unit: 'mm', min: '1' }), width)}
        ${row(t(`${texts}.height`), numberField(height!, { unit: 'mm', min: '1' }), height)}
      </div>`,
      buttons: html`
        <button type="button" class="btn" data-close>${t(`${texts}.cancel`)}</button>
        <button type="button" class="btn primary" id="${confirm}">${t(`${texts}.confirm`)}</button>`,
      small: true,
      layer: '--z-popup',
      onClose: () => {
        this.#list.value = this.#chosen;
      },
    });
    this.#list.addEventListener('change', () => this.#changed());
    this.#field('CustomConfirm').addEventListener('click', () => this.#confirm());
  }

  /** Chooses a size, which joins the list first when it is new. */
  select(width: number | string, height: number | string): void {
    const key = `${width}x${height}`;
    this.#add(key);
    this.#list.value = key;
    this.#chosen = key;
    this.#field('Width').value = String(width);
    this.#field('Height').value = String(height);
  }

  async addStoredSizes(): Promise<void> {
    try {
      for (const key of (await loadRecord(this.#options.record))?.sizes ?? []) this.#add(key);
    } catch (error) {
      console.warn('[Settings] The custom sizes could not be read:', error);
    }
  }

  get #list(): HTMLSelectElement {
    return element<HTMLSelectElement>(`${this.#options.prefix}SizePreset`);
  }

  #field(name: 'Width' | 'Height' | 'CustomWidth' | 'CustomHeight' | 'CustomConfirm'): HTMLInputElement {
    return element<HTMLInputElement>(this.#options.prefix + name);
  }

  #add(key: string): void {
    const [width, height] = key.split('x').map(Number);
    if (!width || !height || [...this.#list.options].some(({ value }) => value === key)) return;
    const custom = this.#list.querySelector(`[value="${CUSTOM_SIZE}"]`)!;
    custom.insertAdjacentHTML('beforebegin', option({ value: key, label: `${width} x ${height}` }).text);
  }

  #changed(): void {
    if (this.#list.value === CUSTOM_SIZE) {
      this.#field('CustomWidth').value = this.#field('Width').value || '600';
      this.#field('CustomHeight').value = this.#field('Height').value || '400';
      this.#popup.open();
    } else {
      const [width = '', height = ''] = this.#list.value.split('x');
      this.select(width, height);
    }
  }

  #confirm(): void {
    const width = wholeNumber(this.#field('CustomWidth').value) ?? 0;
    const height = wholeNumber(this.#field('CustomHeight').value) ?? 0;
    if (width < 1 || height < 1) {
      notify(t(`${this.#options.texts}.invalidSize`), 'error');
      return;
    }
    this.select(width, height);
    this.#popup.close();
    void this.#keep(`${width}x${height}`);
  }

  async #keep(key: string): Promise<void> {
    const { record } = this.#options;
    try {
      const sizes = (await loadRecord(record))?.sizes ?? [];
      if (!sizes.includes(key)) await saveRecord(record, { type: record, sizes: [...sizes, key] });
    } catch (error) {
      console.warn('[Settings] The custom size was not kept:', error);
    }
  }
}
