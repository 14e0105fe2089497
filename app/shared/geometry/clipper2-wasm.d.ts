// The package names a file for its types that it does not ship.
declare module 'clipper2-wasm/dist/es/clipper2z.js' {
  import type { MainModule } from 'clipper2-wasm/dist/clipper2z.d.ts';

  export default function load(): Promise<MainModule>;
}
