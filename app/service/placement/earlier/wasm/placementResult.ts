/*
 * Turns the module's little-endian bytes into placements, counts and bounds. A fixed header comes
 * first and tells how many bytes to skip before the placement data and how long that data is.
 * Within the data, positions are counted in words of four bytes from its start.
 */
import type { PartPlacement } from '../../records.ts';

export interface PlacementAnswer {
  fitness: number;
  placedCount: number;
  totalCount: number;
  placements: PartPlacement[];
  bounds: { x: number; y: number; width: number; height: number };
}

const HEADER_BYTES = 34;

/** Reads what the packing module says of a sheet. `angleSplit` is the number of turns where the answer has none. */
export function parsePlacementResult(answer: Uint8Array | ArrayBuffer, angleSplit = 4): PlacementAnswer {
  // The answer may be a view into a larger buffer, so its own offset has to be kept.
  const { buffer, byteOffset, byteLength } = answer instanceof Uint8Array ? answer : new Uint8Array(answer);
  const view = new DataView(buffer, byteOffset, byteLength);
  // A `DataView` can read at offsets such as 10 and 14, which a `Float32Array` refuses as
  // unaligned.
  const float = (at: number) => view.getFloat32(at, true);
  const placedCount = view.getUint16(4, true);
  const dataStart = HEADER_BYTES + view.getUint32(26, true);
  const dataSize = view.getUint32(30, true);
  if (dataStart + dataSize > byteLength) throw new RangeError(`The placement needs more than ${byteLength} bytes`);

  const placements: PartPlacement[] = [];
  const word = (index: number) => dataStart + 4 * index;
  if (placedCount > 0 && dataSize >= 8 && float(word(1)) >= 1) {
    const split = view.getUint8(8) || angleSplit;
    const size = view.getUint16(word(2), true);
    const start = view.getUint16(word(2) + 2, true);
    for (let part = 0; part < Math.min(size, placedCount); part++) {
      const turn = view.getUint16(word(start + part), true);
      const id = view.getUint16(word(start + part) + 2, true);
      // All turn and id words come before the coordinates: with `start` 3 and `size` 2, the parts
      // are words 3 and 4, and their positions begin at words 5 and 7.
      const position = word(start + size + 2 * part);
      const rotation = Math.round((turn * 360) / split);
      placements.push({ x: float(position), y: float(position + 4), id, rotation });
    }
  }
  const bounds = { x: float(10), y: float(14), width: float(18), height: float(22) };
  return { fitness: float(0), placedCount, totalCount: view.getUint16(6, true), placements, bounds };
}
