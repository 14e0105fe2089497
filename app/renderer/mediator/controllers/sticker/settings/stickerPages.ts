/*
 * Makes the tabs and form pieces from which both sticker windows are put together. Everything is
 * returned as markup with ids built from the product's prefix; filling, reading and listening
 * happen elsewhere, through those same ids. Fields described by the table come from at, which
 * picks them by place, while switches, groups and layer names are written out here. Two windows
 * can thus be in the document together without sharing an id.
 */
import type { FormOf } from '../../../../../shared/settings/fields.ts';
import { type TextKey, t } from '../../../../i18nRenderer.ts';
import type { DialogTab } from '../../../../widgets/Dialog.ts';
import { checkBox, divider, form, group, pathField, radio, row, stack, textField } from '../../../../widgets/form.ts';
import type { FieldIds } from '../../../../widgets/formValues.ts';
import { html, Markup } from '../../../../widgets/markup.ts';
import { fieldIds, fieldsAt } from '../../../../widgets/settingsFields.ts';
import type { SizeChoiceOptions } from '../../common/SizeChoice.ts';
import type { CutNameFields } from './CutNameFields.ts';
import type { StickerFields } from './stickerForm.ts';

/** In which the two windows differ. */
export interface StickerProduct<Table extends StickerFields> {
  /** Begins the ids of all fields. */
  readonly prefix: 'stkr' | 'stkrSheet';
  /**
   * Picks the texts that differ; some labels are taken from a fixed set of texts in both windows.
   */
  readonly texts: 'stickerSettings' | 'stickerSheetSettings';
  /**
   * Serves both as the key under which the record is loaded and as the type written into it.
   */
  readonly record: 'sticker_nesting_options' | 'sticker_sheet_nesting_options';
  readonly customSizes: SizeChoiceOptions['record'];
  /** Of the output profile. */
  readonly profile: 'freecut' | 'stickerSheet';
  /**
   * Decides which fields at can return, and so which pieces a page has.
   */
  readonly fields: Table;
}

/** The pages that both windows have, and the pieces of their own ones. */
export class StickerPages<Table extends StickerFields> {
  /** Where each value of the table stands. */
  readonly ids: FieldIds<FormOf<Table>>;
  readonly #product: StickerProduct<Table>;

  constructor(product: StickerProduct<Table>) {
    this.#product = product;
    this.ids = fieldIds(product.fields, product.prefix);
  }

  /**
   * May be empty when the table has no field for that place, as cutLines allows for with
   * 'picture'.
   */
  at(place: string): Markup[] {
    return fieldsAt(place, this.#product.fields, this.ids);
  }

  /**
   * A plain join: 'stkr' with 'Save' gives 'stkrSave'. As one prefix begins the other, a die-cut
   * name starting with 'Sheet' could equal an id of the sheet window and must be avoided.
   */
  id(name: string): string {
    return this.#product.prefix + name;
  }

  folder(name: 'HotFolder' | 'OutputPath', label: TextKey, placeholder: TextKey): Markup {
    // The button's id is the field's name after 'Browse', the pair that letFolderBeChosen is given
    // when the window is built.
    const browse = { id: this.id(`Browse${name}`), label: t(`${this.#product.texts}.browsePath`) };
    return row(t(label), pathField(this.id(name), browse, t(placeholder)), this.id(name));
  }

  cutLines(names: CutNameFields): DialogTab {
    // Fetched first, because the divider and the heading of this section appear only if it has
    // fields.
    const picture = this.at('picture');
    const body = form(
      html`<div class="line wide">
        <strong>${t('stickerSettings.dieCutSection')}</strong><span class="tag">${t('stickerSettings.dieCutAlways')}</span>
      </div>`,
      ...this.at('dieCut'),
      divider,
      row('', stack(checkBox(this.id('KissCutEnabled'), t('stickerSettings.kissCutEnabled')))),
      group(this.id('KissCutGroup'), ...this.at('kissCut')),
      divider,
      names.html(),
      ...(picture.length > 0
        ? [divider, html`<strong class="wide">${t('stickerSettings.commonSection')}</strong>`, ...picture]
        : []),
    );
    // recordToSave opens this tab by its id 'cutline' when a cut name is at fault, so the two must
    // stay the same.
    return { id: 'cutline', label: t('stickerSettings.tabCutline'), body };
  }

  registerMarks(): DialogTab {
    // The name that both radios share. The window looks for the buttons under this name followed
    // by L or Circle, to show the matching group and to propose a diameter.
    const type = this.id('RegisterMarkType');
    // The colour is shown for information: the input is disabled and its K100% is fixed in the
    // markup.
    const color = this.id('RegMarkColor');
    const body = form(
      row('', stack(checkBox(this.id('RegisterMarkEnabled'), t('settings.registerMarkEnabled')))),
      group(
        this.id('MarkTypes'),
        row(
          t('stickerSheetSettings.regMarkType'),
          stack(
            radio(type, 'L', html`<span>${CORNER_MARKS} ${t('stickerSheetSettings.regMarkTypeL')}</span>`),
            radio(type, 'circle', t('stickerSheetSettings.regMarkTypeCircle')),
          ),
        ),
      ),
      group(
        this.id('LineMarks'),
        ...this.at('lineMarks'),
        row(
          t('stickerSheetSettings.regMarkColor'),
          html`<span class="short"><input class="field" id="${color}" value="K100%" disabled></span>`,
          color,
        ),
      ),
      group(this.id('CircleMarks'), ...this.at('circleMarks')),
    );
    return { id: 'regmark', label: t('stickerSettings.tabRegmark'), body };
  }

  outputLayers(): DialogTab {
    const hint = html`<p class="hint">${t(`${this.#product.texts}.outputLayersHint`)}</p>`;
    // These two ids lie outside the table, so the window fills and reads them by itself. The names
    // of the cut lines are entered on another tab.
    const fields = stack(textField(this.id('MarkLayer')), textField(this.id('ImageLayer')), hint);
    const body = form(row(t('settings.outputLayers'), fields, this.id('MarkLayer')));
    return { id: 'output', label: t('stickerSettings.tabOutput'), body };
  }
}

/**
 * Stands below the class but is read only when registerMarks runs, by which time the module has
 * been evaluated. The strokes use currentColor and so follow the colour of the label.
 */
const CORNER_MARKS = new Markup(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 12" width="16" height="12" style="margin-right: 4px" aria-hidden="true"><path fill="none" stroke="currentColor" stroke-width="1.5" d="M1 4V1h3M12 1h3v3M15 8v3h-3M4 11H1V8"/></svg>',
);
