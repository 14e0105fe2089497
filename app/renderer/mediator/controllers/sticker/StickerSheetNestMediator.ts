import { messageOf } from '../../../../shared/errors.ts';
import { translateFailReason } from '../../../../shared/failReasons.ts';
import type { Notifications, StickerForSheet } from '../../../../shared/mediator/events.ts';
import { t } from '../../../i18nRenderer.ts';
import { showMessage } from '../../../widgets/message.ts';
import { Spinner } from '../../../widgets/Spinner.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { isFinished, makeStickerSheet, NoStickerSheet, type StickerSheet } from './makeStickerSheet.ts';
import { showSheetCard } from './StickerSheetCard.ts';
import { dieCutRefusal, type Size } from './stickerSheetRules.ts';

/** Fills whole sheets with copies of one sticker: each sheet is a PDF, and a card beside the list. */
export class StickerSheetNestMediator extends ScreenMediator {
  readonly #spinner = new Spinner({ dot: 'red' });
  #isRunning = false;
  /** The die-cut that the user asked for last, by sticker. */
  readonly #dieCuts = new Map<string, Size>();

  respondToStickerNestSingle(sticker: Notifications['StickerNestSingle']): Promise<void> {
    return this.#make(sticker);
  }

  async #make(sticker: StickerForSheet, dieCut?: Size): Promise<void> {
    if (this.#isRunning) return;
    this.#isRunning = true;
    this.#spinner.show('nest.progressRunning');
    try {
      if (dieCut) await resize(sticker, dieCut);
      this.#show(sticker, await makeStickerSheet(sticker, dieCut), dieCut !== undefined);
    } catch (error) {
      this.#spinner.hide();
      const message = messageOf(error);
      const reason = () => t('stickerSheetNest.nestingFailed', { message: translateFailReason(message) });
      tell(error instanceof NoStickerSheet ? message : reason());
    }
    this.#spinner.hide();
    this.#isRunning = false;
  }

  #show(sticker: StickerForSheet, made: StickerSheet, isApplied: boolean): void {
    const { uuid, folderPath, fileName } = sticker;
    showSheetCard({
      uuid,
      fileName,
      made,
      isFinished: isFinished(sticker),
      dieCut: this.#dieCuts.get(uuid),
      isApplied,
      nestAsked: (dieCut) => {
        const refusal = dieCut && dieCutRefusal(dieCut, made);
        if (refusal) return tell(t(refusal.text, refusal.values));
        window.logFeatureUsage('sticker_sheet_nest');
        if (dieCut) this.#dieCuts.set(uuid, dieCut);
        void this.#make(sticker, dieCut);
      },
      illustratorAsked: () => {
        window.logFeatureUsage('sheet_nest_illu');
        this.tellApplication('StickerSheetIllustratorOpen', { pdfPath: made.pdfPath, uuid, folderPath, fileName });
      },
    });
  }
}

/** Has the sticker made anew with a rectangle of this size as its die-cut. */
async function resize({ uuid, folderPath }: StickerForSheet, { w, h }: Size): Promise<void> {
  const order = { uuid, folderPath, dieCutWidthMm: w, dieCutHeightMm: h };
  const answer = await window.qk.invoke('sticker:resizeDieCut', order);
  if (answer.ok) return;
  const error = answer.error || t('stickerSheetNest.unknownError');
  throw new NoStickerSheet(t('stickerSheetNest.resizeFailed', { error }));
}

function tell(text: string): void {
  const button = t('stickerSheetNest.confirmOk');
  showMessage({ id: 'stickerSheetMessage', title: t('menu.stickerSheet'), text, button });
}
