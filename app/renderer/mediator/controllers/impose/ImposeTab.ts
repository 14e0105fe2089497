/** One tab of the imposition screen. It lives as long as the window, whatever is on the screen. */
export interface ImposeTab {
  /** Its pane. It is built again in each new language: what the tab knows stays. */
  build(): HTMLElement;
  /** The user has come to it. */
  show(): unknown;
  /** Another tab or another screen has taken its place. */
  hide?(): void;
  /** The engine has turned out to be unable to even out creep, while this tab is on the screen. */
  respondToMissingCreep?(): void;
}
