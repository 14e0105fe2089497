/*
 * Writes the whole page into the container in one go, then binds the select-all box and the tabs
 * to the elements just made. The list holds only a hint and the count is given as zero.
 */
import { t } from '../../../i18nRenderer.ts';
import { html } from '../../../widgets/markup.ts';
import { bindWorkspaceTabs, workspaceTabs } from '../../../widgets/workspaceTabs.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { headerCount } from '../common/headerCount.ts';

/** The page of jig placement, which no menu leads to yet: it shows its frame and loads nothing. */
export class JigPlacementThumbMediator extends ScreenMediator {
  renderNestLayout(): void {
    const content = document.getElementById('nestSubtabContent');
    if (!content) return;
    // Replaces whatever the container held, and listeners on the old elements go with it; that is
    // why the binding below follows on every call.
    content.innerHTML = html`
      <section>
        <div class="list-head">
          <label class="check"><input type="checkbox" id="jigSelectAll">${t('thumb.selectAll')}</label>
          <span class="count">${headerCount({ waiting: 0 })}</span>
          <span class="acts"><button type="button" class="btn sm">${t('thumb.delete')}</button></span>
        </div>
        <div class="list" id="jigThumbsList"><p class="hint">${t('thumb.jigPathHint')}</p></div>
      </section>
      <section id="jigWorkspace">
        ${workspaceTabs(['pdfPreview', 'thumb.pdfPreview'], ['nestingInfo', 'thumb.nestingInfo'])}
        <div class="workspace-tab-content active" data-tab="pdfPreview"><div class="stage">${t('nestTab.jig')}</div></div>
        <div class="workspace-tab-content" data-tab="nestingInfo"></div>
      </section>`.text;
    document.getElementById('jigSelectAll')!.addEventListener('change', ({ target }) => {
      // The rows are looked up at each change, not once at binding, so boxes added to the list
      // later are included; disabled ones keep their state.
      for (const box of document.querySelectorAll<HTMLInputElement>('#jigThumbsList [type=checkbox]:enabled'))
        box.checked = (target as HTMLInputElement).checked;
    });
    bindWorkspaceTabs();
  }
}
