/** The tabs of a nesting page's right side: one is in front, with the content that carries its name. */
export function bindWorkspaceTabs(): void {
  for (const tab of document.querySelectorAll<HTMLElement>('.workspace-tab')) {
    tab.addEventListener('click', () => showWorkspaceTab(tab.dataset['tab'] ?? ''));
  }
}

export function showWorkspaceTab(name: string): void {
  for (const element of document.querySelectorAll<HTMLElement>('.workspace-tab, .workspace-tab-content')) {
    element.classList.toggle('active', element.dataset['tab'] === name);
  }
}
