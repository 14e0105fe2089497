import { t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import type { MenuEntry, Screen } from '../../Screen.ts';

/** Leads to the first of the sticker screens. */
export const STICKER_GROUP = 'sticker-group';

/** Draws an item for each screen; the first is the one that the window starts with. */
export function drawMenu(screens: readonly Screen[]): void {
  const menu = document.querySelector('.menu');
  if (!menu) return;
  const entries = screens.flatMap((screen) => screen.menu ?? []);
  const firstSticker = entries.find(({ isSticker }) => isSticker);
  menu.innerHTML = html`${entries.map((entry, index) => [
    entry === firstSticker && groupHeader,
    itemOf(entry, index === 0),
  ])}`.text;
}

function itemOf({ id, icon, text, feature, isSticker }: MenuEntry, isActive: boolean): Markup {
  const classes = `menu-item${isSticker ? ' menu-subitem' : ''}${isActive ? ' active' : ''}`;
  return html`
    <button type="button" class="${classes}" ${isActive && html`aria-current="page"`} data-menu="${id}"
      data-feature="${feature}" title="${t(text)}" data-i18n="${text}" data-i18n-attr="title">
      <i class="ic ic-${icon}"></i><span class="menu-text" data-i18n="${text}">${t(text)}</span>
    </button>`;
}

const groupHeader = html`
  <button type="button" class="menu-item menu-group-header" data-menu="${STICKER_GROUP}" data-i18n="menu.stickers" data-i18n-attr="title">
    <i class="ic ic-stickers"></i><span class="menu-text" data-i18n="menu.stickers"></span>
  </button>`;
