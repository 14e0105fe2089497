/*
 * Turns the answer to an add request into the line shown on the strip. `messageOf` first reduces
 * the answer, together with the files the window left out, to one of three kinds; `messageLine`
 * later renders that kind as markup. Keeping the two apart lets the strip draw a stored message
 * again at any time, for instance in another language. The buttons carry just a name, and the
 * strip does the acting.
 */
import {
  bytesText,
  DIRECT_MAX_FILES,
  DIRECT_REJECT_CODES,
  type DirectAddResult,
} from '../../../../../shared/intake/directIntake.ts';
import { type TextKey, t } from '../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import { copyErrorText } from '../copyErrorText.ts';

/** How many files were left out, by reason. */
export type Rejected = Readonly<Record<string, number>>;

/** What the strip says of files that were put in. */
export type StripMessage =
  | { readonly kind: 'login' }
  | {
      readonly kind: 'added';
      readonly accepted: number;
      readonly rejected: Rejected;
      readonly folder: string;
      readonly id: string | undefined;
    }
  | { readonly kind: 'error'; readonly text: () => string; readonly rejected: Rejected };

/** No answer: the request failed. The window itself may have left out files too. */
export function messageOf(answer: DirectAddResult | null, leftOut: Rejected = {}): StripMessage {
  // Comes before all else: when the request was blocked, counts and reasons are dropped.
  if (answer?.blocked) return { kind: 'login' };
  // A copy, because the counts of the window are added to it below and the answer should stay as
  // it came.
  const rejected = { ...answer?.rejected };
  // The same reason can come from both sides: `no_path` 1 from the answer and 1 from the window
  // make 2.
  for (const [code, count] of Object.entries(leftOut)) rejected[code] = (rejected[code] ?? 0) + count;
  // One accepted file is enough for this kind; the rejected ones are then listed beside it.
  if (answer && answer.accepted > 0) {
    const { accepted, folder = '', id } = answer;
    return { kind: 'added', accepted, rejected, folder, id };
  }
  // Reasons are listed only where they explain the error. With `too_many`, the 1001 files are
  // already named in the text and would be told twice.
  const isWhy = answer?.error === 'none';
  // The text is a function so that it is translated when drawn and follows a change of language.
  return { kind: 'error', text: () => errorText(answer), rejected: isWhy ? rejected : {} };
}

function errorText(answer: DirectAddResult | null): string {
  switch (answer?.error) {
    case 'none':
      return t('intakeDirect.err.none');
    case 'folder':
      return t('intakeDirect.pickFiles');
    case 'expired':
      return t('intakeDirect.err.expired');
    case 'too_many':
      return t('intakeDirect.err.tooMany', { max: answer.max ?? DIRECT_MAX_FILES, n: answer.count ?? 0 });
    case 'disk': {
      const sizes = { need: bytesText(answer.need ?? 0), free: bytesText(answer.free ?? 0) };
      return t(answer.where === 'work' ? 'intakeDirect.err.diskWork' : 'intakeDirect.err.disk', sizes);
    }
    case 'save_folder':
      return t('intakeDirect.err.saveFolder', { why: copyErrorText(answer.why) });
    // Takes the failed request (`null`) as well as codes without a text of their own, such as
    // `unavailable`.
    default:
      return t('intakeDirect.err.failed');
  }
}

/** "Not added 2 (format 1, size 1)"; empty when nothing was left out. */
export function reasonsText(rejected: Rejected): string {
  // The order comes from `DIRECT_REJECT_CODES`, not from the object. A code outside that list is
  // neither named nor counted in the sum.
  const reasons = DIRECT_REJECT_CODES.flatMap((code) => {
    const count = rejected[code] ?? 0;
    return count > 0 ? { count, text: `${t(`intakeDirect.reason.${code}`)} ${count}` } : [];
  });
  if (reasons.length === 0) return '';
  const n = reasons.reduce((sum, { count }) => sum + count, 0);
  return t('intakeDirect.notAdded', { n, why: reasons.map(({ text }) => text).join(', ') });
}

/** One line; its buttons carry in `data-does` what they do. */
export function messageLine(message: StripMessage): Markup {
  if (message.kind === 'login') {
    return html`<span class="lv-caution">${t('intakeDirect.loginNeeded')}</span> ${loginButton()}`;
  }
  const leftOut = leftOutText(message.rejected);
  // An empty `leftOut` stays an empty string, so the separator disappears with it.
  const reasons = leftOut && html` · <span class="lv-caution why" title="${leftOut}">${leftOut}</span>`;
  if (message.kind === 'error') return html`<span class="lv-danger">${message.text()}</span>${reasons}`;
  const { accepted, folder, id } = message;
  // `bdi` keeps the writing direction of the path apart from the text around it. The buttons need
  // an id to act on and are left out without one.
  return html`
    <span class="lv-done">${t('intakeDirect.added', { n: accepted })}</span>${reasons}
    ${folder && html` · <span>${t('intakeDirect.savedTo')}</span> <span class="cut path" title="${folder}"><bdi>${folder}</bdi></span>`}
    ${id && html`${button('folder', 'intakeDirect.openFolder')} ${button('result', 'intakeDirect.viewResult')}`}`;
}

export function loginButton(): Markup {
  return button('login', 'intakeDirect.loginButton', 'primary');
}

/**
 * `does` has to be one of the names that `#act` in `DropStrip` knows, otherwise the click has no
 * effect.
 */
function button(does: string, text: TextKey, kind = ''): Markup {
  return html`<button type="button" class="btn sm ${kind}" data-does="${does}">${t(text)}</button>`;
}

/**
 * When folders were among the rejected, a hint on how to add their files follows the reasons.
 */
function leftOutText(rejected: Rejected): string {
  const reasons = reasonsText(rejected);
  const hasFolders = (rejected['folder'] ?? 0) > 0;
  return reasons && hasFolders ? `${reasons} — ${t('intakeDirect.folderHint')}` : reasons;
}
