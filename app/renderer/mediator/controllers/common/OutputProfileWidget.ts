import { getCurrentLanguage, type TextKey, t } from '../../../i18nRenderer.ts';
import { help, option } from '../../../widgets/form.ts';
import { build, html, type Markup } from '../../../widgets/markup.ts';
import {
  captionsOf,
  type IccSelection,
  KEEP,
  missingChoice,
  NO_PROFILE,
  type ProfileList,
  selectionToSave,
  valueToShow,
} from './profileChoice.ts';

export interface OutputProfileOptions {
  readonly product: 'keyring' | 'freecut' | 'stickerSheet' | 'intake';
  /** Begins the id of every element, so that several windows can have a picker. */
  readonly idPrefix: string;
  /** Guidance; line breaks stay. */
  readonly hint: string;
  /** Shown in place of the hint, which then unfolds under `detailsLabel`. */
  readonly summary?: string;
  readonly detailsLabel?: string;
  /** Of a chosen file that has gone or is not the same any more; both take `desc`. */
  readonly statusMissing: TextKey;
  readonly statusChanged: TextKey;
  /** After every drawing: whether this computer has no profile at all. */
  readonly onEmptyChange?: (empty: boolean) => void;
}

const NOTHING: ProfileList = { profiles: [], selection: null, resolved: null };

/**
 * The choice of a product's CMYK output profile, for a settings window. It saves nothing itself: the window puts
 * `html()` into its form, calls `bind` and `refresh(false)`, `onOpen` at each opening, and merges `valuesForSave`
 * into the record that it saves.
 */
export class OutputProfileWidget {
  /** No profile was found on this computer. */
  empty = false;

  readonly #options: OutputProfileOptions;
  #list: ProfileList | null = null;
  #choice: string | null = null;
  #latestRequest = 0;

  constructor(options: OutputProfileOptions) {
    this.#options = options;
  }

  /** A label and its field, for a `.form`. */
  html(): Markup {
    const { idPrefix: id, product, hint, summary, detailsLabel } = this.#options;
    const guidance = summary
      ? help(summary, { label: detailsLabel ?? '', text: hint })
      : html`<p class="hint lines">${hint}</p>`;
    return html`
      <label for="${id}Select">${t('settings.iccProfile')}</label>
      <div class="stack" data-product="${product}">
        <div class="line">
          <select class="field" id="${id}Select"></select>
          <span class="warn-text grow" id="${id}Empty" hidden>${t('settings.iccEmpty')}</span>
          <button type="button" class="btn" id="${id}Refresh">${t('settings.iccRefresh')}</button>
        </div>
        <div class="line">
          <button type="button" class="btn quiet" id="${id}OpenFolder"><i class="ic ic-folder"></i>${t('settings.iccOpenFolder')}</button>
          <button type="button" class="btn quiet" id="${id}Guide" aria-expanded="false"><i class="ic ic-open"></i>${t('settings.iccGuide')}</button>
        </div>
        <div class="stack" id="${id}GuideLinks" hidden>
          <p class="hint">${t('settings.iccGuideNote')}</p>
          <ul class="stack" id="${id}GuideList"></ul>
        </div>
        <p class="hint" id="${id}Summary"></p>
        <p class="err-text" id="${id}Status" role="status" hidden></p>
        ${guidance}
      </div>`;
  }

  bind(): void {
    const select = this.#select;
    select?.addEventListener('change', () => {
      this.#choice = select.value;
      this.#drawStatus();
    });
    this.#element('Refresh')?.addEventListener('click', () => void this.refresh(true));
    this.#element('OpenFolder')?.addEventListener('click', () => void report(window.qk.invoke('icc:openFolder')));
    this.#element('Guide')?.addEventListener('click', () => {
      const box = this.#element('GuideLinks');
      if (!box) return;
      box.hidden = !box.hidden;
      this.#element('Guide')?.setAttribute('aria-expanded', String(!box.hidden));
    });
  }

  /** `scan` looks through the whole computer; without it the list of the last scan is taken. */
  async refresh(scan: boolean): Promise<void> {
    this.#latestRequest += 1;
    const request = this.#latestRequest;
    const button = this.#element<HTMLButtonElement>('Refresh');
    if (scan && button) button.disabled = true;
    try {
      const list = (await window.qk.invoke('icc:list', { scan, product: this.#options.product })) as ProfileList;
      if (request !== this.#latestRequest) return;
      this.#list = { ...list, profiles: Array.isArray(list.profiles) ? list.profiles : [] };
      this.#draw();
    } catch (error) {
      console.warn('[Output profile] The profiles could not be listed:', error);
    } finally {
      if (request === this.#latestRequest && button) button.disabled = false;
    }
  }

  /** A choice that was not saved is forgotten, and the computer is looked through again. */
  onOpen(): Promise<void> {
    this.#choice = null;
    return this.refresh(true);
  }

  selectedValue(): string {
    return this.#list && !this.empty ? (this.#select?.value ?? KEEP) : KEEP;
  }

  /** `loaded`: the product's record as the window read it. */
  valuesForSave(loaded: Readonly<Partial<IccSelection>> | null | undefined): Partial<IccSelection> {
    return selectionToSave(this.selectedValue(), this.#list?.profiles ?? [], loaded);
  }

  #draw(): void {
    const select = this.#select;
    if (!select) return;
    const list = this.#list ?? NOTHING;
    const captions = captionsOf(list.profiles);
    const missing = missingChoice(list);
    const options = [
      option({ value: NO_PROFILE, label: t('settings.iccNone') }),
      ...list.profiles.map(({ sha256, path }, index) =>
        option({ value: sha256, label: captions[index] ?? '', title: path }),
      ),
      missing &&
        option({
          value: KEEP,
          label: `${nameOf(missing)} — ${t('settings.iccMissingSuffix')}`,
          title: missing.iccPath ?? '',
        }),
    ];
    select.innerHTML = html`${options}`.text;
    select.value = valueToShow(list, this.#choice);

    this.empty = list.profiles.length === 0;
    select.hidden = this.empty;
    this.#element('Empty')!.hidden = !this.empty;
    const time = list.scannedAt ? new Date(list.scannedAt).toLocaleString(getCurrentLanguage()) : '-';
    this.#write('Summary', t('settings.iccScanSummary', { count: list.profiles.length, time }));
    this.#drawGuideLinks(list);
    this.#drawStatus();
    this.#options.onEmptyChange?.(this.empty);
  }

  #drawGuideLinks({ guideLinks = [] }: ProfileList): void {
    const links = this.#element('GuideList');
    if (!links || links.childElementCount > 0) return;
    for (const { label, url } of guideLinks) {
      const item = build(html`<li><button type="button" class="link" title="${url}">${label}</button></li>`);
      item.firstElementChild!.addEventListener('click', () => void report(window.qk.invoke('icc:openGuide', url)));
      links.append(item);
    }
  }

  #drawStatus(): void {
    const { selection, resolvedStatus } = this.#list ?? NOTHING;
    const isKept = Boolean(selection?.iccPath) && this.selectedValue() === KEEP;
    const reason = isKept && resolvedStatus?.ok === false ? resolvedStatus.reason : undefined;
    const { statusMissing, statusChanged } = this.#options;
    const key = reason === 'missing' ? statusMissing : statusChanged;
    this.#write('Status', reason && reason !== 'none' ? t(key, { desc: nameOf(selection) }) : '');
  }

  get #select(): HTMLSelectElement | null {
    return this.#element<HTMLSelectElement>('Select');
  }

  #element<E extends HTMLElement = HTMLElement>(suffix: string): E | null {
    return document.getElementById(this.#options.idPrefix + suffix) as E | null;
  }

  #write(suffix: string, text: string): void {
    const element = this.#element(suffix);
    if (!element) return;
    element.textContent = text;
    element.hidden = text === '';
  }
}

function nameOf(selection: IccSelection | null): string {
  return selection?.iccDescription || selection?.iccPath || '';
}

async function report(answer: Promise<{ ok: boolean; error?: string }>): Promise<void> {
  try {
    const { ok, error } = await answer;
    if (!ok) console.warn('[Output profile]', error);
  } catch (error) {
    console.warn('[Output profile]', error);
  }
}
