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
  coverWhileDragging(target, message, (files) => {
    if (files.length === 0) return;
    const taken = files.filter(({ name }) => accepts(name));
    onFiles(taken.map((file) => window.qk.getPathForFile(file)).filter(Boolean));
  });
}

/** The same for who wants to know of every file. */
export function coverWhileDragging(target: HTMLElement, message: () => string, onDrop: (files: File[]) => void): void {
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
  followFileDrags(target, {
    onOver: () => show(true),
    onLeave: () => show(false),
    onDrop: (files) => {
      show(false);
      onDrop(files);
    },
  });
}

/** What can be closed without loss makes way as soon as files are dragged over it: they are for what lies below. */
export function makeWayForFiles(cover: HTMLElement, close: () => void): void {
  cover.addEventListener('dragenter', ({ dataTransfer }) => {
    if (dataTransfer?.types.includes('Files')) close();
  });
}

export interface FileDragParts {
  /** When files come over the element, and all the while they are there. */
  readonly onOver: () => void;
  readonly onLeave: () => void;
  readonly onDrop: (files: File[]) => void;
  /** False: the pointer says that nothing can be dropped. */
  readonly isOpen?: () => boolean;
}

/** Files that are dragged over the element; drags of anything else pass by. */
export function followFileDrags(
  target: HTMLElement,
  { onOver, onLeave, onDrop, isOpen = () => true }: FileDragParts,
): void {
  const onDrag = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', handle: (event: DragEvent) => void) =>
    target.addEventListener(type, (event) => {
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.stopPropagation();
      handle(event);
    });

  onDrag('dragenter', onOver);
  onDrag('dragover', (event) => {
    event.dataTransfer!.dropEffect = isOpen() ? 'copy' : 'none';
    onOver();
  });
  onDrag('dragleave', ({ relatedTarget }) => {
    const isStillInside = relatedTarget instanceof Node && target.contains(relatedTarget);
    if (!isStillInside) onLeave();
  });
  onDrag('drop', (event) => onDrop([...event.dataTransfer!.files]));
}

export const isPdf = (name: string) => /\.pdf$/i.test(name);
