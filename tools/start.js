// npm start: sets up what is missing, builds, and runs the application as an installed one runs.
// npm run dev: the same unpackaged, open to outside tools on the development debugging port.
import { spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const args = process.argv.slice(2);

await setUp();
const { buildApplication } = await import('./build.js');
await buildApplication({ development: args.includes('--dev') });

const application = spawn(process.execPath, ['--enable-source-maps', join(root, 'dist/app/main.js'), ...args], {
  stdio: 'inherit',
  // Every access to a share that hangs keeps a thread. With the usual four, the application could soon read no file at all.
  env: { UV_THREADPOOL_SIZE: '16', ...process.env },
});
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM'])) process.on(signal, () => application.kill(signal));
application.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
