export interface RowOrder {
  /** Selector of the rows inside the list. */
  readonly rows: string;
  /** Data type under which a drag carries the row's id, so that a drag of files is told apart. */
  readonly type: string;
  readonly idOf: (row: HTMLElement) => string;
  /** The user has put a row in another place; the list shows the new order already. */
  readonly onMoved: () => void;
}

/** Lets the user drag rows of a list up and down. Bind it once: rows that are added later can be moved too. */
export function letRowsBeMoved(list: HTMLElement, { rows, type, idOf, onMoved }: RowOrder): void {
  let dragged: HTMLElement | null = null;
  // A list that is drawn again in the middle of a drag takes the row away without an end of the drag.
  const draggedRow = () => (dragged?.isConnected ? dragged : null);
  const rowAt = ({ target }: Event) => (target instanceof Element ? target.closest<HTMLElement>(rows) : null);
  const clearLines = () => {
    for (const row of list.querySelectorAll('.drop-before, .drop-after'))
      row.classList.remove('drop-before', 'drop-after');
  };

  // Inside a field the mouse selects text.
  list.addEventListener('pointerdown', (event) => {
    const row = rowAt(event);
    if (row) row.draggable = !(event.target instanceof HTMLInputElement);
  });
  list.addEventListener('dragstart', (event) => {
    const row = rowAt(event);
    if (!row || !event.dataTransfer) return;
    dragged = row;
    event.dataTransfer.setData(type, idOf(row));
    event.dataTransfer.effectAllowed = 'move';
    // The picture under the pointer is taken now; only the row that stays behind is drawn faded.
    requestAnimationFrame(() => row.classList.add('dragging'));
  });
  list.addEventListener('dragover', (event) => {
    const row = rowAt(event);
    if (!draggedRow()) return;
    event.preventDefault();
    clearLines();
    if (row && row !== dragged) row.classList.add(isUpperHalf(row, event) ? 'drop-before' : 'drop-after');
  });
  list.addEventListener('dragleave', (event) => {
    if (!(event.relatedTarget instanceof Node && list.contains(event.relatedTarget))) clearLines();
  });
  list.addEventListener('drop', (event) => {
    const [row, moved] = [rowAt(event), draggedRow()];
    if (!moved) return;
    event.preventDefault();
    clearLines();
    if (!row || row === moved) return;
    if (isUpperHalf(row, event)) row.before(moved);
    else row.after(moved);
    onMoved();
  });
  list.addEventListener('dragend', () => {
    dragged?.classList.remove('dragging');
    dragged = null;
    clearLines();
  });
}

function isUpperHalf(row: HTMLElement, { clientY }: DragEvent): boolean {
  const { top, height } = row.getBoundingClientRect();
  return clientY < top + height / 2;
}

/** Puts the entries of these rows first, in this order; the others follow as they were. */
export function sortEntries<Entry>(entries: Map<string, Entry>, ids: readonly string[]): void {
  const before = new Map(entries);
  entries.clear();
  for (const id of [...ids, ...before.keys()]) {
    const entry = before.get(id);
    if (entry !== undefined) entries.set(id, entry);
  }
}
