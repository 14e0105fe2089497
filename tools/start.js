// npm start: builds, and runs the application as an installed one runs.
// npm run dev: the same unpackaged, open to outside tools on the development debugging port.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildApplication } from './build.js';
import { dist } from './target.js';

const args = process.argv.slice(2);

await buildApplication({ development: args.includes('--dev') });

// What opens https on its way answers with a certificate that only the system knows.
const options = ['--enable-source-maps', '--use-system-ca'];
const application = spawn(process.execPath, [...options, join(dist, 'app/main.js'), ...args], {
  stdio: 'inherit',
  // Every access to a share that hangs keeps a thread. With the usual four, the application could soon read no file at all.
  env: { UV_THREADPOOL_SIZE: '16', ...process.env },
});
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM'])) process.on(signal, () => application.kill(signal));
application.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
