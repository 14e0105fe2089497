/*
 * Draws the auto-link tab as three pieces of markup: the settings form, the watcher's status with
 * a row for each kind, and the fixed rules. Nothing is kept here: the functions turn a state and
 * the presets into markup, and the view does the asking, saving and listening. It draws all three
 * together, then on each refresh replaces only the status section, so that what is typed into the
 * form survives. The ids and data attributes written here are what the view looks up, so both
 * sides have to change together.
 */
import { type AutoSettings, KIND_METHOD } from '../../../../../shared/impose/autoRules.ts';
import type { ImposeAutoState, WatcherStatus } from '../../../../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../../../../shared/impose/preset.ts';
import { t } from '../../../../i18nRenderer.ts';
import { form, row, textField, toggle } from '../../../../widgets/form.ts';
import type { FieldIds } from '../../../../widgets/formValues.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import { autoKindName, type BadgeClass, watchStatusText } from '../imposeText/jobs.ts';

/**
 * Used twice: to write the fields below, and by the view to read them back on saving and to attach
 * the folder buttons.
 */
export const AUTO_FIELDS: FieldIds<AutoSettings> = {
  watch: 'imposeAutoWatch',
  folder: 'imposeAutoFolder',
  autoExport: 'imposeAutoExport',
  singleFolder: 'imposeAutoSingleFolder',
};

export function settingsSection({ settings, intakeFolder, singleFolder }: ImposeAutoState): Markup {
  // An empty folder field is allowed: on saving, the view checks the intake folder in its place,
  // and the hint says so. Without an intake folder there is nothing to fall back on, and the view
  // refuses to switch watching on.
  const folderHint = intakeFolder
    ? t('impose.auto.folderHintIntake', { path: intakeFolder })
    : t('impose.auto.folderHintNone');
  const singleHint = t('impose.auto.singleHint', { path: singleFolder || '—' });
  const folder = { value: settings.folder, placeholder: t('impose.auto.folderPh') };
  // The placeholder is the folder from the state, not from the settings, so an empty field still
  // shows a path when the state has one.
  const single = { value: settings.singleFolder, placeholder: singleFolder };
  // The view listens for input on this section and makes it inert while saving. The unsaved note
  // starts hidden, shows at the first input, and is hidden again because a successful save draws
  // the whole form anew.
  return html`
    <section id="imposeAutoSettings">
      <header>
        <h2>${t('impose.auto.title')}</h2>
        ${toggle(AUTO_FIELDS.watch, t('impose.auto.watch'), { checked: settings.watch })}
      </header>
      <p class="hint">${t('impose.auto.intro')}</p>
      ${form(
        row(t('impose.auto.folder'), folderField(AUTO_FIELDS.folder, 'imposeAutoBrowse', folder), AUTO_FIELDS.folder),
        row('', html`<p class="hint">${folderHint}</p>`),
        row('', toggle(AUTO_FIELDS.autoExport, t('impose.auto.autoExport'), { checked: settings.autoExport })),
        row('', html`<p class="hint">${t('impose.auto.autoExportHint')}</p>`),
        row(
          t('impose.auto.single'),
          folderField(AUTO_FIELDS.singleFolder, 'imposeAutoBrowseSingle', single),
          AUTO_FIELDS.singleFolder,
        ),
        row('', html`<p class="hint">${singleHint}</p>`),
      )}
      <footer>
        <span class="hint" id="imposeAutoUnsaved" hidden>${t('impose.auto.unsaved')}</span>
        <button type="button" class="btn primary" id="imposeAutoSave">${t('impose.auto.save')}</button>
      </footer>
    </section>`;
}

/**
 * The two ids belong together: the view links the button to its text field by passing both to
 * letFolderBeChosen.
 */
function folderField(id: string, browseId: string, values: { value: string; placeholder: string }): Markup {
  return html`
    <div class="line">
      ${textField(id, values)}
      <button type="button" class="btn" id="${browseId}">${t('impose.preset.browse')}</button>
    </div>`;
}

/**
 * Typed over every WatcherStatus, so a new status does not compile until it has a badge.
 */
const BADGES: Readonly<Record<WatcherStatus, BadgeClass>> = {
  off: 'idle',
  no_folder: 'warn',
  missing: 'stop',
  unreachable: 'stop',
  watching: 'done',
};

/**
 * The section's id decides how the view refreshes: if it finds the element it changes it in place,
 * otherwise it draws all sections and the form starts again from the saved settings.
 */
export function statusSection({ watcher, root, kinds }: ImposeAutoState, presets: readonly ImposePreset[]): Markup {
  const { status } = watcher;
  return html`
    <section id="imposeAutoStatus">
      <header>
        <h2>${t('impose.auto.state')}</h2>
        <span class="imp-badge ${BADGES[status]}" data-status="${status}">${watchStatusText(status)}</span>
      </header>
      ${root && html`<code class="lines">${root}</code>`}
      ${
        kinds.length > 0
          ? html`<div class="imp-rows">${kinds.map((kind) => kindRow(kind, presets))}</div>`
          : html`<p class="hint">${t('impose.auto.noKinds')}</p>`
      }
    </section>`;
}

type Kind = ImposeAutoState['kinds'][number];

/**
 * The view has one click listener on the column and reads data-open from the button, so rows may
 * be replaced without attaching anything again. A kind without folders gets a disabled button, as
 * there is nothing to open.
 */
function kindRow({ kind, dirs, waiting }: Kind, presets: readonly ImposePreset[]): Markup {
  return html`
    <div class="imp-row imp-autorow" data-kind="${kind}">
      <strong>${autoKindName(kind)}</strong>
      <span class="muted">${whatHappens(kind, presets)}</span>
      <span class="imp-badge ${waiting > 0 ? 'warn' : 'idle'}">${t('impose.auto.waiting', { count: waiting })}</span>
      <button type="button" class="btn sm" data-open="${kind}" ${dirs.length === 0 && 'disabled'}>${t('impose.auto.openFolder')}</button>
    </div>`;
}

/**
 * Review is handled first, before the lookup of a method. A kind without a method is described as
 * copied; for the others the presets of the same method are counted. With five presets, three of
 * them of the kind's method, the row says 3; it may also say 0.
 */
function whatHappens(kind: Kind['kind'], presets: readonly ImposePreset[]): string {
  if (kind === 'review') return t('impose.auto.kindRowReview');
  const method = KIND_METHOD[kind];
  if (!method) return t('impose.auto.kindRowCopy');
  const count = presets.filter((preset) => preset.method === method).length;
  return t('impose.auto.kindRow', { method: t(`impose.method.${method}`), count });
}

export function rulesSection(): Markup {
  return html`
    <section>
      <header><h2>${t('impose.auto.rulesTitle')}</h2></header>
      <p class="lines">${t('impose.auto.presetRule')}</p>
      <p class="lines">${t('impose.auto.rules')}</p>
    </section>`;
}
