/*
 * Keeps a list of sheet sizes, written as keys like '600x400', together with the width and height
 * fields that follow the choice. Whichever way a size comes in, `select` enters it in the list, in
 * both fields and in `#chosen`. The custom choice is no size itself: it opens a small window, and
 * only confirming there leads to `select`. Sizes typed in are also stored as a record, which
 * `addStoredSizes` reads back into the list.
 */
import type { CustomSizesRecord } from '../../../../shared/settingsRecords.ts';
import { t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { numberField, option, row } from '../../../widgets/form.ts';
import { html } from '../../../widgets/markup.ts';
import { wholeNumber } from '../../../widgets/quantity.ts';

/** The choice that opens the window for a size of one's own. */
export const CUSTOM_SIZE = 'custom';

/** The sheet sizes to choose from, and the small window in which the user types in another one. */
export class SizeChoice {
  readonly #onInvalid: () => void;
  readonly #popup: Dialog;
  /** Comes back when the small window is left without a size. */
  #chosen = '';

  /**
   * The size list must be on the page already, and the window has to be made before its confirm
   * button can be found.
   */
  constructor(onInvalid: () => void) {
    this.#onInvalid = onInvalid;
    this.#popup = new Dialog({
      id: 'customSizePopup',
      title: t('settings.customSizeTitle'),
      body: html`<div class="form">
        ${row(t('settings.width'), numberField('customSizeW', { unit: 'mm', min: '1' }), 'customSizeW')}
        ${row(t('settings.height'), numberField('customSizeH', { unit: 'mm', min: '1' }), 'customSizeH')}
      </div>`,
      buttons: html`
        <button type="button" class="btn" id="customSizeCancel" data-close>${t('settings.cancel')}</button>
        <button type="button" class="btn primary" id="customSizeConfirm">${t('settings.confirm')}</button>`,
      small: true,
      layer: '--z-popup',
      // Runs after a confirmation too, when `#chosen` is already the new size. After a cancel it
      // takes the list from the custom choice back to the former size.
      onClose: () => {
        this.#list.value = this.#chosen;
      },
    });
    this.#list.addEventListener('change', () => this.#changed());
    field('customSizeConfirm').addEventListener('click', () => this.#confirm());
  }

  /** Chooses a size, which joins the list first when it is new. */
  select(width: number | string, height: number | string): void {
    const key = `${width}x${height}`;
    // A select element accepts only values it has an option for, so the size joins the list first.
    this.#add(key);
    this.#list.value = key;
    this.#chosen = key;
    field('stgWidth').value = String(width);
    field('stgHeight').value = String(height);
  }

  async addStoredSizes(): Promise<void> {
    try {
      // Nothing is added when no record has been stored yet.
      for (const key of (await loadCustomSizes())?.sizes ?? []) this.#add(key);
    } catch (error) {
      console.warn('[Nesting settings] The custom sizes could not be read:', error);
    }
  }

  get #list(): HTMLSelectElement {
    return document.querySelector<HTMLSelectElement>('#stgSizePreset')!;
  }

  #add(key: string): void {
    const [width, height] = key.split('x').map(Number);
    // '600x400' gives 600 and 400 and is added once. A key such as 'x', made from two empty
    // values, gives zeros and is refused, as is one with text in place of numbers.
    if (!width || !height || [...this.#list.options].some(({ value }) => value === key)) return;
    // New sizes go in before the custom choice, which must therefore be in the list.
    const custom = this.#list.querySelector(`[value="${CUSTOM_SIZE}"]`)!;
    custom.insertAdjacentHTML('beforebegin', option({ value: key, label: `${width} x ${height}` }).text);
  }

  #changed(): void {
    if (this.#list.value === CUSTOM_SIZE) {
      // Starts from the size in use; 600 and 400 serve when the fields are empty. `#chosen` does
      // not change before the user confirms.
      field('customSizeW').value = field('stgWidth').value || '600';
      field('customSizeH').value = field('stgHeight').value || '400';
      this.#popup.open();
    } else {
      const [width = '', height = ''] = this.#list.value.split('x');
      this.select(width, height);
    }
  }

  #confirm(): void {
    const [width = 0, height = 0] = ['customSizeW', 'customSizeH'].map((id) => wholeNumber(field(id).value));
    // A size below 1 is reported and the window stays open with what was typed.
    if (width < 1 || height < 1) {
      this.#onInvalid();
      return;
    }
    // Must come before `close`, because `onClose` sets the list to `#chosen`.
    this.select(width, height);
    this.#popup.close();
    // Not waited for: the size can be used at once, and if storing fails it is only missing the
    // next time.
    void saveCustomSize(`${width}x${height}`);
  }
}

async function saveCustomSize(key: string): Promise<void> {
  try {
    // The record is replaced as a whole, so the stored sizes are read first and carried along;
    // without them they would be lost.
    const sizes = (await loadCustomSizes())?.sizes ?? [];
    if (sizes.includes(key)) return;
    const record: CustomSizesRecord = { type: 'custom_sizes', sizes: [...sizes, key] };
    await window.qk.invoke('settings:save', 'custom_sizes', record);
  } catch (error) {
    console.warn('[Nesting settings] The custom size was not kept:', error);
  }
}

async function loadCustomSizes(): Promise<CustomSizesRecord | null> {
  return (await window.qk.invoke('settings:load', 'custom_sizes')) as CustomSizesRecord | null;
}

const field = (id: string) => document.getElementById(id) as HTMLInputElement;
