import type { WatcherArea } from '../../../../shared/channels/index.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import { LIGHTEST_MODEL } from '../../../../shared/sticker/backgroundModels.ts';
import { FOUND_ONCE, type Trouble, type TroubleKind, type TroubleSpot } from '../../../../shared/troubles.ts';
import { t } from '../../../i18nRenderer.ts';
import { elementIfThere } from '../../../widgets/element.ts';
import { firstNames } from '../../../widgets/firstNames.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { showMessage } from '../../../widgets/message.ts';
import { showToast } from '../../../widgets/toast.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';

/** Nothing will change about these: they go when the user has read them. */
const TO_BE_READ: readonly TroubleKind[] = [...FOUND_ONCE, 'engineSlow', 'presetsRenewed'];
const NAMED_FILES = 5;

const WATCHERS: readonly WatcherArea[] = ['hotfolder', 'hotfolder:sticker', 'hotfolder:sheet'];
const STUCK_FILE_MS = 8000;

/** The cards above a screen that say what keeps its parts from coming in, for as long as it does. */
export class TroubleMediator extends ScreenMediator {
  readonly #present = new Map<TroubleSpot, Trouble>();

  override init(): void {
    elementIfThere('troubles')?.addEventListener('click', ({ target }) => {
      const { spot, folder } = (target as HTMLElement).dataset as { spot?: TroubleSpot; folder?: string };
      if (folder) void window.qk.invoke('fs:openFile', folder);
      if (spot) this.tellApplication('TroubleChanged', { spot, trouble: null });
    });
    for (const watcher of WATCHERS) {
      window.qk.on(`${watcher}:error`, ({ file }) => {
        if (file) showToast(t('trouble.fileStuck', { file }), 'error', STUCK_FILE_MS);
      });
    }
    this.tellApplication('TellTroublesAgain');
  }

  has(spot: TroubleSpot): boolean {
    return this.#present.has(spot);
  }

  respondToTroubleChanged({ spot, trouble }: Notifications['TroubleChanged']): void {
    if (trouble) this.#present.set(spot, trouble);
    else this.#present.delete(spot);
    this.show();
  }

  respondToBackgroundModelFailed({ model }: Notifications['BackgroundModelFailed']): void {
    const isLightest = !model || model === LIGHTEST_MODEL;
    const advice = isLightest
      ? t('main.rembg.failDetailLightest')
      : t('main.rembg.failDetail', { recommended: LIGHTEST_MODEL });
    showMessage({
      id: 'backgroundModelFailed',
      title: t('main.rembg.failTitle'),
      text: `${t('main.rembg.failMessage', { model })}\n\n${advice}`,
      button: t('main.dialog.confirm'),
    });
  }

  respondToLanguageChanged(): void {
    this.show();
  }

  /** Shows what concerns the present screen. */
  show(): void {
    const place = elementIfThere('troubles');
    if (!place) return;
    const spots = this.screens.leftMenuMediator.activeScreen()?.dependsOn ?? [];
    place.innerHTML = html`${spots.map((spot) => cardOf(spot, this.#present.get(spot)))}`.text;
  }
}

function cardOf(spot: TroubleSpot, trouble: Trouble | undefined): Markup | false {
  if (!trouble) return false;
  const { kind, folder = '', files = [] } = trouble;
  return html`
    <div class="guide trouble">
      <i class="ic ic-warn"></i>
      <div><strong>${t(`trouble.${kind}`)}</strong><span class="muted" title="${files.join('\n')}">${t(`trouble.${kind}Hint`, { folder, files: firstNames(files, NAMED_FILES) })}</span></div>
      ${kind === 'filesAside' && html`<button type="button" class="btn" data-folder="${folder}">${t('intakeJobs.openFolder')}</button>`}
      ${TO_BE_READ.includes(kind) && html`<button type="button" class="btn" data-spot="${spot}">${t('settings.confirm')}</button>`}
    </div>`;
}
