import type { MarkPosition, RegisterMark } from '../../../../shared/engineCommands.ts';
import type { PlacedSheetCopy } from '../../../../shared/nest/sheetNesting.ts';

const WIDTH = 460;

/** One light colour after the other, for boxes whose picture is not there. */
const BOX_COLOURS = Array.from({ length: 20 }, (_, index) => `hsl(${(index * 137) % 360} 45% 84%)`);

export interface SheetToDraw {
  readonly boxes: readonly PlacedSheetCopy[];
  /** Of the sheet, in mm. */
  readonly width: number;
  readonly height: number;
  readonly pictureOf: (box: PlacedSheetCopy) => Promise<HTMLImageElement | null>;
  readonly mark: Promise<RegisterMark>;
}

interface Area {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Draws a packed sheet. Its pictures and register marks follow as they come. */
export function drawSheet(canvas: HTMLCanvasElement, { boxes, width, height, pictureOf, mark }: SheetToDraw): void {
  const scale = WIDTH / width;
  canvas.width = WIDTH;
  canvas.height = Math.floor(height * scale);
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  for (const [index, box] of boxes.entries()) {
    const area = { x: box.x * scale, y: box.y * scale, width: box.w * scale, height: box.h * scale };
    context.fillStyle = BOX_COLOURS[index % BOX_COLOURS.length]!;
    context.fillRect(area.x, area.y, area.width, area.height);
    outline(context, area, '#444', 0.5);
    void pictureOf(box).then((picture) => picture && drawPicture(context, area, picture));
  }
  outline(context, { x: 0, y: 0, width: canvas.width, height: canvas.height }, '#999', 2);

  void mark.then((kind) => {
    context.fillStyle = '#000';
    for (const { x, y, radius } of markCircles(kind, { width, height })) {
      context.beginPath();
      context.arc(x * scale, y * scale, radius * scale, 0, 2 * Math.PI);
      context.fill();
    }
  });
}

/** The whole picture in the middle of its box. */
function drawPicture(context: CanvasRenderingContext2D, box: Area, picture: HTMLImageElement): void {
  const scale = Math.min(box.width / picture.naturalWidth, box.height / picture.naturalHeight);
  const [width, height] = [picture.naturalWidth * scale, picture.naturalHeight * scale];
  context.drawImage(picture, box.x + (box.width - width) / 2, box.y + (box.height - height) / 2, width, height);
  outline(context, box, '#444', 0.5);
}

function outline(context: CanvasRenderingContext2D, { x, y, width, height }: Area, colour: string, line: number): void {
  context.strokeStyle = colour;
  context.lineWidth = line;
  context.strokeRect(x, y, width, height);
}

/** From the left and the top: 0 is near that edge, 1 near the opposite one. */
const MARK_PLACES: Readonly<Record<MarkPosition, readonly [x: number, y: number]>> = {
  tl: [0, 0],
  tc: [0.5, 0],
  tr: [1, 0],
  lc: [0, 0.5],
  rc: [1, 0.5],
  bl: [0, 1],
  bc: [0.5, 1],
  br: [1, 1],
};

/** The round marks of a sheet, in mm. */
export function markCircles(
  { enabled, diameter = 0, margin = 0, positions = {} }: RegisterMark,
  sheet: { width: number; height: number },
): { x: number; y: number; radius: number }[] {
  if (!enabled) return [];
  const radius = diameter / 2;
  const inset = margin + radius;
  return Object.entries(MARK_PLACES)
    .filter(([position]) => positions[position as MarkPosition])
    .map(([, [x, y]]) => ({
      x: inset + x * (sheet.width - 2 * inset),
      y: inset + y * (sheet.height - 2 * inset),
      radius,
    }));
}
