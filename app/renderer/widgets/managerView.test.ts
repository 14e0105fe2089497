/*
 * Checks which messages go out through `window.qk` as things cover the page and leave it again.
 * What covers the page is remembered from one test to the next, so each test uncovers whatever it
 * has covered.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { coverManagerView, openManagerView } from './managerView.ts';

const send = vi.fn();
vi.stubGlobal('window', { qk: { send } });
vi.stubGlobal('document', { body: { classList: { toggle: () => undefined } } });
beforeEach(() => send.mockClear());

const sent = () => send.mock.calls.map(([message]) => message);

it('brings the manager page back only when nothing lies above the page any more', () => {
  const [window, question, menu] = [{}, {}, {}];
  coverManagerView(window, true);
  coverManagerView(question, true);
  coverManagerView(menu, true);
  coverManagerView(question, false);
  coverManagerView(menu, false);
  // Taking the menu away twice must not count for the window: a bare counter would go from 3 to 0
  // here and show the page too early.
  coverManagerView(menu, false);
  expect(sent()).toEqual(['qk:manager:hide']);
  coverManagerView(window, false);
  expect(sent()).toEqual(['qk:manager:hide', 'qk:manager:show']);
});

it('opens the manager page below a window that is open already', () => {
  const window = {};
  coverManagerView(window, true);
  // Drops the hide message of the line above, so only what opening sends is compared.
  send.mockClear();
  openManagerView({ x: 1, y: 2, bottom: 3 });
  expect(sent()).toEqual(['qk:manager:open', 'qk:manager:hide']);
  coverManagerView(window, false);
});
