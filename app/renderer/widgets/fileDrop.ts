import { build, html } from './markup.ts';

export interface FileDrop {
  /** What the cover over the list says while files are above it. */
  readonly message: () => string;
  /** Names that are taken; others are left out. */
  readonly accepts: (name: string) => boolean;
  /** Paths of the taken files, an empty list when none of the dropped ones fits. */
  readonly onFiles: (paths: string[]) => void;
}

/** Takes files that are dropped on the element. */
export function takeDroppedFiles(target: HTMLElement, { message, accepts, onFiles }: FileDrop): void {
  // The pointer enters and leaves every row on its way; it is gone when it has left as often as it has entered.
  let inside = 0;
  let cover: HTMLElement | null = null;
  const show = (on: boolean) => {
    target.classList.toggle('dropping', on);
    cover?.remove();
    cover = on ? build(html`<div class="drop-over"><i class="ic ic-filein l"></i>${message()}</div>`) : null;
    if (!cover) return;
    cover.style.translate = `0 ${target.scrollTop}px`; // over the part of a long list that is in view
    target.append(cover);
  };
  const onDrag = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', handle: (event: DragEvent) => void) =>
    target.addEventListener(type, (event) => {
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.stopPropagation();
      handle(event);
    });

  onDrag('dragenter', () => {
    inside += 1;
    if (inside === 1) show(true);
  });
  onDrag('dragover', (event) => {
    event.dataTransfer!.dropEffect = 'copy';
  });
  onDrag('dragleave', () => {
    inside = Math.max(0, inside - 1);
    if (inside === 0) show(false);
  });
  onDrag('drop', (event) => {
    inside = 0;
    show(false);
    const files = [...event.dataTransfer!.files];
    if (files.length === 0) return;
    onFiles(
      files
        .filter(({ name }) => accepts(name))
        .map((file) => window.qk.getPathForFile(file))
        .filter(Boolean),
    );
  });
}

export const isPdf = (name: string) => /\.pdf$/i.test(name);
