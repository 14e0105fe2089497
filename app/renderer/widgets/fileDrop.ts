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
  let cover: HTMLElement | null = null;
  const show = (on: boolean) => {
    if (on && cover?.isConnected) return; // A list that is drawn again takes the cover away.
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

  onDrag('dragenter', () => show(true));
  onDrag('dragover', (event) => {
    event.dataTransfer!.dropEffect = 'copy';
    show(true);
  });
  onDrag('dragleave', ({ relatedTarget }) => {
    const isStillInside = relatedTarget instanceof Node && target.contains(relatedTarget);
    if (!isStillInside) show(false);
  });
  onDrag('drop', (event) => {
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
