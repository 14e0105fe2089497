import type { Bridge } from './bridge.ts';
import type { PageEvent, PageFile, PageGlobals, PageInput } from './dom.ts';

/**
 * Learns the paths of dropped and chosen files before the page hears of them, so that it can ask for a path as
 * soon as it has the file. Runs in the page and may use nothing from outside itself.
 */
export function learnPathsFirst(page: PageGlobals, learnPaths: Bridge['learnPaths']): void {
  const { DataTransfer, DragEvent, Event, HTMLElement } = page;

  page.addEventListener('drop', onDrop, true);
  page.addEventListener('input', onChoice, true);
  page.addEventListener('change', onChoice, true);

  // The window hears nothing of a file field that is not part of the document.
  const { click } = HTMLElement.prototype;
  const watched = new WeakSet<PageInput>();
  HTMLElement.prototype.click = function (this: PageInput) {
    if (this.type === 'file' && !this.isConnected && !watched.has(this)) {
      watched.add(this);
      this.addEventListener('input', onChoice, true);
      this.addEventListener('change', onChoice, true);
    }
    click.call(this);
  };

  function onDrop(event: PageEvent): void {
    const files = listOf(event.dataTransfer?.files);
    if (!event.isTrusted || files.length === 0) return;
    holdBack(event, files, () => {
      // The browser empties the transfer of the real drop as soon as that is over.
      const dataTransfer = new DataTransfer();
      for (const file of files) dataTransfer.items.add(file);
      return new DragEvent('drop', { ...detailsOf(event), dataTransfer });
    });
  }

  function onChoice(event: PageEvent): void {
    const field = event.target as PageInput;
    if (!event.isTrusted || field.type !== 'file') return;
    const files = listOf(field.files);
    if (files.length === 0) return;
    holdBack(event, files, () => new Event(event.type, { bubbles: true }));
  }

  function holdBack(event: PageEvent, files: PageFile[], makeAgain: () => PageEvent): void {
    const { target, clientX, clientY } = event;
    event.preventDefault();
    event.stopImmediatePropagation();
    const again = () => {
      // What lay under the pointer may have been drawn anew in the meantime.
      const isGone = event.type === 'drop' && target.isConnected === false;
      const place = isGone ? page.document.elementFromPoint(clientX ?? 0, clientY ?? 0) : target;
      place?.dispatchEvent(makeAgain());
    };
    // Without a path the file itself is still good to the page.
    learnPaths(files).then(again, again);
  }

  function listOf(files: ArrayLike<PageFile> | null | undefined): PageFile[] {
    return Array.from(files ?? []);
  }

  /** Where and with which keys it happened. */
  function detailsOf(event: PageEvent): object {
    const source = event as unknown as Record<string, unknown>;
    const names = ['clientX', 'clientY', 'screenX', 'screenY', 'ctrlKey', 'shiftKey', 'altKey', 'metaKey'];
    const details = Object.fromEntries(names.map((name) => [name, source[name]]));
    return { ...details, bubbles: true, cancelable: true, composed: true };
  }
}
