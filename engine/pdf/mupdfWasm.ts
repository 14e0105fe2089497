import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { workerData } from 'node:worker_threads';

// The compiler knows WebAssembly only together with a browser's window.
declare const WebAssembly: {
  compile(code: Uint8Array): Promise<object>;
  instantiate(compiled: object, imports: object): Promise<object>;
};

/**
 * The PDF library's compiled code, made once and handed to other threads as `workerData`: compiling takes
 * longer than drawing several thumbnails. Nothing when the library does not lie beside this program; it then
 * finds and compiles its code itself.
 */
export const mupdfWasm: object | undefined = workerData?.mupdfWasm ?? (await compileBeside());

async function compileBeside(): Promise<object | undefined> {
  const file = fileURLToPath(new URL('./mupdf-wasm.wasm', import.meta.url));
  return existsSync(file) ? WebAssembly.compile(readFileSync(file)) : undefined;
}

if (mupdfWasm) {
  const compiled = mupdfWasm;
  // The library looks for its start options under this name.
  Object.assign(globalThis, {
    $libmupdf_wasm_Module: {
      instantiateWasm(imports: object, done: (instance: object) => void) {
        void WebAssembly.instantiate(compiled, imports).then(done);
        return {};
      },
    },
  });
}
