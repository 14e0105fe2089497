/*
 * Draws the hot stamp screen from the saved settings. Each draw loads the record anew and replaces
 * the whole content, so a saved change shows only after another draw.
 */
import { valuesOf } from '../../../../shared/settings/fields.ts';
import { html } from '../../../widgets/markup.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { loadRecord } from '../common/settingsWindow.ts';
import { hotStampFields } from './settings.ts';

export class HotStampMediator extends ScreenMediator {
  async draw(): Promise<void> {
    const { gap, rotation, autoDownload } = valuesOf(hotStampFields, await loadRecord('hot_stamp'));
    const page = html`<div class="stage" id="hotStamp">${gap} mm, ${rotation}°, ${String(autoDownload)}</div>`;
    document.querySelector('.content-body')!.innerHTML = page.text;
  }
}
