import type { RoundMark } from '../../../../shared/nest/registerMarks.ts';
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
  readonly marks: readonly RoundMark[];
}

interface Area {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Draws a packed sheet. Its pictures follow as they come, below the register marks as in print. */
export function drawSheet(canvas: HTMLCanvasElement, { boxes, width, height, pictureOf, marks }: SheetToDraw): void {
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
    void pictureOf(box).then((picture) => {
      if (!picture) return;
      drawPicture(context, area, picture);
      drawMarks(context, marks, scale);
    });
  }
  outline(context, { x: 0, y: 0, width: canvas.width, height: canvas.height }, '#999', 2);
  drawMarks(context, marks, scale);
}

function drawMarks(context: CanvasRenderingContext2D, marks: readonly RoundMark[], scale: number): void {
  context.fillStyle = '#000';
  for (const { centre, radius } of marks) {
    const [x, y] = centre;
    context.beginPath();
    context.arc(x * scale, y * scale, radius * scale, 0, 2 * Math.PI);
    context.fill();
  }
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
