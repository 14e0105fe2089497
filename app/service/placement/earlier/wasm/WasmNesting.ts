import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { runtime } from '../../../../node/runtime.ts';

/**
 * One instance of the packing module, which is not installed with the application: whoever has it puts it where
 * `load` looks. Everything it takes and gives is a list of 32-bit floats, among which counts and keys stand as whole
 * numbers of the same size.
 */

declare global {
  /** As far as it is used here: Node.js has it, its types do not. */
  namespace WebAssembly {
    function instantiate(bytes: Uint8Array, imports: object): Promise<{ instance: { exports: object } }>;
  }
}

export interface WasmPackerConfig {
  curveTolerance: number;
  spacing: number;
  /** Steps in a full turn. */
  rotations: number;
  populationSize: number;
  mutationRate: number;
  useHoles: boolean;
}

/** Results are handles of what the module has made through the functions that it imports. */
interface PackerModule {
  /** Its buffer is another one whenever it has grown. */
  memory: { buffer: ArrayBuffer };
  allocate(size: number, alignment: number): number;
  set_bits_u32(source: number, value: number, index: number, bitCount: number): number;
  wasm_packer_init(configuration: number, address: number, count: number): void;
  wasm_nest(): number;
  wasm_packer_get_pairs(mostInChunk: number): number;
  calculate_chunk_wasm(address: number, count: number): number;
  wasm_packer_get_placement_data(address: number, count: number): number;
  wasm_packer_get_placement_result(address: number, count: number): number;
  wasm_packer_stop(): void;
}

export class WasmNesting {
  #module!: PackerModule;
  readonly #made = new Map<number, unknown>();
  #lastHandle = 0;

  static async load(): Promise<WasmNesting> {
    const nesting = new WasmNesting();
    await nesting.initBuffer(await readFile(join(runtime().appDir, 'lib', 'wasm-packer', 'outline-packer_bg.wasm')));
    return nesting;
  }

  async initBuffer(bytes: Uint8Array): Promise<void> {
    const memory = () => this.#module.memory.buffer;
    const host = {
      floats: (address: number, count: number) => this.#keep(new Float32Array(memory(), address, count).slice()),
      bytes: (address: number, size: number) => this.#keep(new Uint8Array(memory(), address, size).slice()),
      random: (address: number, size: number) => void crypto.getRandomValues(new Uint8Array(memory(), address, size)),
      fail: (address: number, size: number) => {
        throw new Error(new TextDecoder().decode(new Uint8Array(memory(), address, size)));
      },
    };
    const { instance } = await WebAssembly.instantiate(bytes, { host });
    this.#module = instance.exports as PackerModule;
  }

  setBits(source: number, value: number, index: number, bitCount: number): number {
    return this.#module.set_bits_u32(source, value, index, bitCount) >>> 0;
  }

  /** Begins a nesting. The bin's outline is the last one. */
  init(config: WasmPackerConfig, outlines: readonly Float32Array[]): void {
    const { curveTolerance, spacing, rotations, populationSize, mutationRate, useHoles } = config;
    const fields = [
      [Math.round(curveTolerance * 10), 4],
      [spacing, 5],
      [rotations, 5],
      [populationSize, 7],
      [mutationRate, 7],
      [useHoles ? 1 : 0, 1],
    ] as const;
    let configuration = 0;
    let index = 0;
    for (const [value, bitCount] of fields) {
      configuration = this.setBits(configuration, value, index, bitCount);
      index += bitCount;
    }
    this.#module.wasm_packer_init(configuration, ...this.#send(joinLists(outlines)));
  }

  /** All in one go. */
  nest(): Uint8Array {
    return this.#take(this.#module.wasm_nest());
  }

  /** The pairs of outlines whose no-fit polygons are needed, in chunks. */
  getPairs(mostInChunk: number): Float32Array<ArrayBuffer>[] {
    return splitLists(this.#take(this.#module.wasm_packer_get_pairs(mostInChunk)));
  }

  /** The no-fit polygons of one chunk; a module that has begun no nesting can do it too. */
  calculate(chunk: Float32Array): Float32Array<ArrayBuffer> {
    return this.#take(this.#module.calculate_chunk_wasm(...this.#send(chunk)));
  }

  getPlacementData(noFits: readonly Float32Array[]): Float32Array {
    return this.#take(this.#module.wasm_packer_get_placement_data(...this.#send(concatenated(noFits))));
  }

  getPlacementResult(placements: readonly Float32Array[]): Uint8Array {
    return this.#take(this.#module.wasm_packer_get_placement_result(...this.#send(concatenated(placements))));
  }

  stop(): void {
    this.#module.wasm_packer_stop();
  }

  /** The module owns the copy. */
  #send(list: Float32Array): [address: number, count: number] {
    const address = this.#module.allocate(list.byteLength, 4) >>> 0;
    new Float32Array(this.#module.memory.buffer, address, list.length).set(list);
    return [address, list.length];
  }

  #keep(made: unknown): number {
    this.#made.set(++this.#lastHandle, made);
    return this.#lastHandle;
  }

  #take<Made>(handle: number): Made {
    const made = this.#made.get(handle) as Made;
    this.#made.delete(handle);
    return made;
  }
}

/** Each list with its length before it. */
function joinLists(lists: readonly Float32Array[]): Float32Array {
  return concatenated(lists.flatMap((list) => [new Float32Array(Uint32Array.of(list.length).buffer), list]));
}

function splitLists(joined: Float32Array<ArrayBuffer>): Float32Array<ArrayBuffer>[] {
  const lengths = new Uint32Array(joined.buffer);
  const lists: Float32Array<ArrayBuffer>[] = [];
  for (let at = 0; at < joined.length; at += 1 + lengths[at]!) lists.push(joined.slice(at + 1, at + 1 + lengths[at]!));
  return lists;
}

function concatenated(lists: readonly Float32Array[]): Float32Array {
  const joined = new Float32Array(lists.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const list of lists) {
    joined.set(list, at);
    at += list.length;
  }
  return joined;
}
