import { readFileSync } from 'node:fs';
import { setFlagsFromString } from 'node:v8';

/** The compiler knows WebAssembly only together with a browser's window. */
declare const WebAssembly: {
  Module: new (code: Uint8Array) => object;
  Instance: new (compiled: object, imports: object) => { exports: object };
};

/**
 * Of a library's thousands of functions most commands call some hundred, and each only for a moment: a function is
 * checked when it is first called, and made as fast as it can be once that is worth the time.
 */
const FOR_SHORT_USE = ['--wasm-lazy-validation', '--wasm-tiering-budget=100000000'];
/** Node.js starts threads sooner while the compiler is set as it was. */
const AS_BEFORE = ['--no-wasm-lazy-validation', '--wasm-tiering-budget=13000000'];

/** Compiles a library that is WebAssembly. Other threads can start the result, too. */
export function compileLibrary(file: string): object {
  const code = readFileSync(file);
  FOR_SHORT_USE.forEach(setFlagsFromString);
  try {
    return new WebAssembly.Module(code);
  } finally {
    AS_BEFORE.forEach(setFlagsFromString);
  }
}

/** Hands `done` the running library, as those made by Emscripten want it of their `instantiateWasm`. */
export function startLibrary<Instance extends { exports: object }>(
  compiled: object,
  imports: object,
  done: (instance: Instance) => void,
): Instance['exports'] {
  const instance = new WebAssembly.Instance(compiled, imports) as Instance;
  done(instance);
  return instance.exports;
}
