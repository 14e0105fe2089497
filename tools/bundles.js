// How every bundle for Node.js is made.

/** Modules with compiled parts stay outside the bundles and are shipped beside them. */
export const nativeModules = ['@napi-rs/keyring', 'onnxruntime-node', 'sharp'];

/** @type {import('esbuild').BuildOptions} */
export const nodeBundle = {
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'node22',
  // The bus finds handlers and services by the names they have in the code.
  keepNames: true,
  external: nativeModules,
  // Bundled CommonJS modules still ask for Node.js modules through require.
  banner: {
    js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);",
  },
  legalComments: 'none',
};
