/*
 * Builds the markup of the preprocessing page, its file rows, its empty state and its badges. The
 * functions only turn entries and text keys into markup; inserting it and binding its buttons is
 * left to the caller, which finds the elements by their ids and classes. Many texts carry their
 * key in data-i18n next to the translated words.
 */
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

/** A file of the list; its path tells it from the others. */
export interface PreprocessFileEntry {
  readonly filePath: string;
  readonly fileName: string;
  /** All its groups have become PDFs. */
  completed?: true;
  /**
   * Set together with completed; the "done" tag shows it as the number of groups.
   */
  groupTotal?: number;
}

const text = (key: TextKey) => html`<span data-i18n="${key}">${t(key)}</span>`;

/**
 * The start button begins disabled and the list empty; the mediator sets both when it draws the
 * list.
 */
export function preprocessPage(): Markup {
  return html`
    <div class="split">
      <section id="preprocessFiles">
        <div class="list-head">
          <strong data-i18n="preprocess.illuFile">${t('preprocess.illuFile')}</strong>
          <span class="count" id="preprocessCount"></span>
          <span class="acts"><button type="button" class="btn sm primary" id="preprocessStart" disabled data-i18n="preprocess.start">${t('preprocess.start')}</button></span>
        </div>
        <div class="list" id="preprocessList"></div>
      </section>
      <section>
        <div class="stage"><div class="empty"><i class="ic ic-preprocess l"></i>${text('preprocess.emptyHint')}</div></div>
      </section>
    </div>`;
}

export function noFiles(): Markup {
  // The text has a line break of its own.
  const lines = t('preprocess.dropInstruction').replace('<br>', '\n');
  return html`<div class="empty"><i class="ic ic-filein l"></i><span class="lines">${lines}</span></div>`;
}

export function fileRow({ filePath, fileName, completed, groupTotal = 0 }: PreprocessFileEntry): Markup {
  return html`
    <div class="thumb-item file ${completed && 'completed'}">
      <i class="ic ic-file"></i>
      <span class="cut" title="${filePath}">${fileName}</span>
      ${completed && html`<span class="tag done">${t('preprocess.groupCount', { count: groupTotal })}<i class="ic ic-check s"></i></span>`}
      <button type="button" class="icon-btn sm danger sign ic-close" title="${t('thumb.delete')}" aria-label="${t('thumb.delete')}" data-i18n="thumb.delete" data-i18n-attr="title aria-label">✕</button>
    </div>`;
}

/**
 * The colour becomes a class beside "tag". None of the colours is "done", which is how #putBadge
 * tells a badge it may replace from the tag of a completed file.
 */
export function badge(key: TextKey, colour: 'blue' | 'warn' | 'stop'): Markup {
  return html`<span class="tag ${colour}" data-i18n="${key}">${t(key)}</span>`;
}
