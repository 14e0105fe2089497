import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { workerData } from 'node:worker_threads';
import { compileLibrary, startLibrary } from './compileLibrary.ts';

interface Instance {
  /** The build adds this one (tools/stackPointer.js). */
  exports: { stackPointer?: { value: number } };
}

/**
 * The PDF library's compiled code, made once and handed to other threads as `workerData`: compiling takes
 * longer than drawing several thumbnails. Nothing when the library does not lie beside this program; it then
 * finds and compiles its code itself.
 */
export const mupdfWasm: object | undefined = workerData?.mupdfWasm ?? compileBeside();

function compileBeside(): object | undefined {
  const file = fileURLToPath(new URL('./mupdf-wasm.wasm', import.meta.url));
  return existsSync(file) ? compileLibrary(file) : undefined;
}

/** What the library makes of its start options: it adds its functions. */
interface Library {
  HEAPU8?: Uint8Array;
  _wasm_malloc?(size: number): number;
  instantiateWasm(imports: object, done: (instance: Instance) => void): object;
}

let instance: Instance | undefined;
const library: Library = {
  instantiateWasm: (imports, done) =>
    startLibrary<Instance>(mupdfWasm!, imports, (started) => {
      instance = started;
      done(started);
    }),
};
if (mupdfWasm) Object.assign(globalThis, { $libmupdf_wasm_Module: library }); // It looks for them under this name.

const STACK_SIZE = 2 * 1024 * 1024;

/**
 * Its own stack holds 64 KB: thirty forms inside each other overrun it, and then the library's data, unnoticed. With
 * this one it gets as deep as it allows itself, and refuses what is deeper.
 */
export function enlargeStack(): void {
  const pointer = instance?.exports.stackPointer;
  if (pointer && library._wasm_malloc) pointer.value = library._wasm_malloc(STACK_SIZE) + STACK_SIZE;
}

const MOST_MEMORY = 100 * 1024 * 1024;

/** The library never gives memory back; its thread has to end for that. */
export const hasGrown = () => (library.HEAPU8?.length ?? 0) > MOST_MEMORY;
