import { MARGIN } from '../bin.ts';
import { grownRings } from '../grow.ts';
import { ringOf } from '../polygons.ts';
import { boxOf, doubleArea, moved, positive, type Ring } from '../ring.ts';
import { Layout } from './Layout.ts';
import { obstaclesIn } from './obstacles.ts';
import type { PackedCopy, PackingRequest } from './records.ts';
import { TurnedShapes } from './TurnedShapes.ts';

/** How much it counts when something overlaps an obstacle; for parts it grows with their size, by this power. */
const OBSTACLE = 1.5;
const SIZE_POWER = 0.75;
/** Corners grow by a little too much. */
const ROUNDING = 0.99;

/** A request as the search sees it: the bin's obstacles are the first kinds of shapes and lie on the sheet for good. */
export class SheetModel {
  readonly shapes: TurnedShapes;
  readonly layout: Layout;
  /** Of each kind: how much its overlaps count. */
  readonly importance: Float64Array;
  /** Of each kind: how many copies there can be. */
  readonly wanted: Int32Array;
  /** The upper left corner of the room in the bin's box. */
  private readonly left: number;
  private readonly top: number;
  /** Parts that keep a gap don't overlap when each is grown by half of it, in a bin that is grown as well. */
  private readonly binArea: number;
  private readonly neededArea: Float64Array;

  constructor({ parts, bin, gap, placed }: PackingRequest, tables?: SharedArrayBuffer) {
    const binRing = ringOf(bin);
    const { minX, minY, maxX, maxY } = boxOf(binRing);
    this.left = minX + MARGIN;
    this.top = minY + MARGIN;
    const room = { width: maxX - minX - 2 * MARGIN, height: maxY - minY - 2 * MARGIN };
    const obstacles = obstaclesIn(bin).map((ring) => moved(ring, -this.left, -this.top));
    const kinds = [
      ...obstacles.map((ring) => ({ ring, turns: [0], allowed: 1, gap: 0 })),
      ...parts.map(({ outline, turns }, part) => {
        const others = new Set(placed.filter((copy) => copy.part === part).map(({ turn }) => turn));
        for (const turn of turns) others.delete(turn);
        return { ring: ringOf(outline), turns: [...turns, ...others], allowed: turns.length, gap };
      }),
    ];
    this.shapes = new TurnedShapes(kinds, tables);
    this.binArea = grownArea(binRing, gap / 2);
    this.neededArea = Float64Array.from(kinds, ({ ring }) => grownArea(ring, gap / 2) * ROUNDING);
    this.wanted = Int32Array.of(...obstacles.map(() => 0), ...parts.map(({ quantity }) => quantity));
    const copies = this.wanted.reduce((sum, quantity) => sum + quantity, 0);
    const { area } = this.shapes;
    const meanArea = this.wanted.reduce((sum, quantity, kind) => sum + quantity * area[kind]!, 0) / copies;
    this.importance = area.map((own, kind) =>
      kind < obstacles.length ? OBSTACLE : Math.sqrt(own / meanArea) ** SIZE_POWER,
    );
    this.layout = new Layout(this.shapes, room, gap, obstacles.length + this.mostCopies(), obstacles.length);
    for (let shape = 0; shape < obstacles.length; shape++) {
      this.layout.add(shape, this.shapes.left[shape]!, this.shapes.top[shape]!);
    }
  }

  get placed(): number {
    return this.layout.count - this.layout.fixed;
  }

  kindOf(copy: number): number {
    return this.shapes.kindOf[this.layout.shape[copy]!]!;
  }

  coveredArea(): number {
    let area = 0;
    for (let copy = this.layout.fixed; copy < this.layout.count; copy++) area += this.shapes.area[this.kindOf(copy)]!;
    return area;
  }

  /** Of each kind: the copies on the sheet. */
  counts(): Int32Array {
    const counts = new Int32Array(this.wanted.length);
    for (let copy = this.layout.fixed; copy < this.layout.count; copy++) counts[this.kindOf(copy)]!++;
    return counts;
  }

  /** The kinds of all copies that are not on the sheet. */
  waiting(): number[] {
    const counts = this.counts();
    return [...this.wanted].flatMap((wanted, kind) => Array<number>(Math.max(0, wanted - counts[kind]!)).fill(kind));
  }

  /** Whether, as far as areas tell, another copy can come onto the sheet or take the place of a smaller one. */
  hasRoomFor(waiting: readonly number[]): boolean {
    const { area } = this.shapes;
    const onSheet = new Set<number>();
    let left = this.binArea;
    for (let copy = this.layout.fixed; copy < this.layout.count; copy++) {
      const kind = this.kindOf(copy);
      onSheet.add(kind);
      left -= this.neededArea[kind]!;
    }
    return [...new Set(waiting)].some((kind) => {
      const missing = this.neededArea[kind]! - left;
      return (
        missing <= 0 || [...onSheet].some((other) => area[other]! < area[kind]! && this.neededArea[other]! >= missing)
      );
    });
  }

  copies(): PackedCopy[] {
    const { layout, shapes } = this;
    return Array.from({ length: this.placed }, (_, index) => {
      const copy = layout.fixed + index;
      const shape = layout.shape[copy]!;
      return {
        part: this.kindOf(copy) - layout.fixed,
        turn: shapes.turnOf[shape]!,
        x: layout.x[copy]! - shapes.left[shape]! + this.left,
        y: layout.y[copy]! - shapes.top[shape]! + this.top,
      };
    });
  }

  load(copies: readonly PackedCopy[]): void {
    const { layout, shapes } = this;
    layout.count = layout.fixed;
    for (const { part, turn, x, y } of copies) {
      const shape = shapes.turnOf.indexOf(turn, shapes.first[part + layout.fixed]);
      layout.add(shape, x + shapes.left[shape]! - this.left, y + shapes.top[shape]! - this.top);
    }
  }

  /** As many as there are, or as the bin has area for. */
  private mostCopies(): number {
    const smallestFirst = [...this.wanted.keys()].sort((a, b) => this.neededArea[a]! - this.neededArea[b]!);
    let left = this.binArea;
    let count = 0;
    for (const kind of smallestFirst) {
      const most = Math.min(this.wanted[kind]!, Math.ceil(left / this.neededArea[kind]!));
      count += most;
      left -= most * this.neededArea[kind]!;
      if (left <= 0) break;
    }
    return count;
  }
}

function grownArea(ring: Ring, distance: number): number {
  return grownRings([positive(ring)], distance, 'round').reduce((sum, grown) => sum + doubleArea(grown) / 2, 0);
}
