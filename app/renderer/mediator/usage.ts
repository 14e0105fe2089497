/**
 * Records that a feature of the window was used, under the menu item that is current. Best effort: the screen never
 * learns whether it arrived.
 */
export function logFeatureUsage(event: string, extra: Readonly<Record<string, unknown>> = {}): void {
  if (!event) return;
  const featureKey = document.querySelector<HTMLElement>('.menu-item.active')?.dataset['feature'] ?? '';
  window.qk
    .notify('SOCKET.CLIENT_TO_SERVER', {
      type: 'QK.COMMON',
      action: 'feature_log',
      feature_key: featureKey,
      event,
      ...extra,
    })
    .catch(() => undefined);
}
