import { type TextKey, t } from '../i18nRenderer.ts';
import { html, type Markup } from './markup.ts';

/** The tabs of a nesting page's right side, by name and text key; the first is in front. */
export function workspaceTabs(...tabs: readonly [name: string, key: TextKey][]): Markup {
  return html`<div class="workspace-tabs" role="tablist">${tabs.map(
    ([name, key], index) =>
      html`<button type="button" role="tab" class="workspace-tab ${index === 0 && 'active'}" aria-selected="${String(index === 0)}" data-tab="${name}" data-i18n="${key}">${t(key)}</button>`,
  )}</div>`;
}

export function bindWorkspaceTabs(): void {
  for (const tab of document.querySelectorAll<HTMLElement>('.workspace-tab')) {
    tab.addEventListener('click', () => showWorkspaceTab(tab.dataset['tab'] ?? ''));
  }
}

/** Brings a tab to the front, with the content that carries its name. */
export function showWorkspaceTab(name: string): void {
  for (const element of document.querySelectorAll<HTMLElement>('.workspace-tab, .workspace-tab-content')) {
    const isChosen = element.dataset['tab'] === name;
    element.classList.toggle('active', isChosen);
    if (element.role === 'tab') element.ariaSelected = String(isChosen);
  }
}
