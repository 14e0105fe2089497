/*
 * Starts the built engine as a process of its own and reads the replies it prints, one to a line.
 * It is tried as a single run with a batch of jobs and as a daemon that takes requests from its
 * input. The tests check that one bad file or request does not stop the next, that different
 * commands name the same fault, and that the engine does not outlive the application that started
 * it. `collect` gathers the output until the process has closed it, and `messagesIn` turns it into
 * messages.
 */
import { type ChildProcess, execFile, execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, expect, test } from 'vitest';
import type { EngineMessage, ThumbJob } from '../app/shared/engineCommands.ts';
import { readReply } from '../app/shared/engineCommands.ts';
import { makePdf } from './testing/makePdf.ts';
import { nestedForms } from './testing/nestedForms.ts';

/**
 * This is the bundle, not the source: a change to the engine shows here only after a build.
 */
const engine = resolve(import.meta.dirname, '../dist/resources/python/engine.js');
const folder = mkdtempSync(join(tmpdir(), 'engine-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const messagesIn = (output: string) =>
  output
    .split('\n')
    .map(readReply)
    .filter((message) => message !== null);

test('each job of a batch is reported, whatever the files are', async () => {
  const jobs: ThumbJob[] = Array.from({ length: 12 }, (_, index) => ({
    job_id: `job ${index}`,
    pdf_path: makePdf(join(folder, `${index}.pdf`), { size: [100 + index, 50] }),
    output_path: join(folder, `${index}.png`),
  }));
  // These are the same objects as in `jobs`, so what is changed here reaches the engine when the
  // batch is written as JSON.
  const [broken, missing, endless] = jobs as [ThumbJob, ThumbJob, ThumbJob];
  writeFileSync(broken.pdf_path, '%PDF-1.4 trailer << /Root 1 0 R >>');
  missing.pdf_path = join(folder, 'missing.pdf');
  // Drawn 200 wide in proportion, this page would be 14,400 * 20,000 = 288,000,000 high. It must
  // still give a picture.
  makePdf(endless.pdf_path, { size: [0.01, 14_400] });

  const run = promisify(execFile)(process.execPath, [
    engine,
    'convert',
    '--json',
    JSON.stringify({ type: 'pdf_thumb', width: 200, jobs }),
  ]);
  // A run that ends with another exit code than 0 rejects with an error that carries both `code`
  // and `stdout`. One that succeeds has no `code`, hence the check for undefined below.
  const { code, stdout } = (await run.catch((error) => error)) as { code: number; stdout: string };

  // Sorted by number, so that the order in which the jobs finish does not matter.
  const messages = messagesIn(stdout)
    .filter(({ job_id }) => job_id)
    .toSorted((a, b) => jobIndex(a) - jobIndex(b));
  expect(code).toBeUndefined();
  expect(messages.map(({ ok }) => ok)).toEqual([false, false, ...Array(10).fill(true)]);
  expect(messages[1]?.error).toBe('ERR_PDF_NOT_FOUND');
  expect(messages[11]).toMatchObject({ job_id: 'job 11', page_width_pt: 111, page_height_pt: 50 });
  expect(jobs.map(({ output_path }) => existsSync(output_path))).toEqual([false, false, ...Array(10).fill(true)]);
});

const jobIndex = (message: EngineMessage) => Number(message.job_id?.slice(4));

test('the daemon answers in order and leaves out lines that are no request', async () => {
  const daemon = spawn(process.execPath, [engine, 'daemon']);
  const output = collect(daemon);
  const pdf_path = makePdf(join(folder, 'page.pdf'), { size: [100, 50] });
  const thumbnail = { type: 'pdf_thumb', pdf_path, output_path: join(folder, 'page.png') };
  // The first two lines get no reply at all. 'toString' is a name that every plain object
  // inherits, so a careless lookup of the command would find something.
  const requests = [
    '{"req_id": "half',
    'null',
    JSON.stringify({ req_id: 'unknown', cmd: 'convert', args: { type: 'toString' } }),
    JSON.stringify({ req_id: 'nothing', cmd: 'convert' }),
    JSON.stringify({ req_id: 'wrong', cmd: 'convert', args: { type: 'pdf_thumb', jobs: 7 } }),
    JSON.stringify({ req_id: 'right', cmd: 'convert', args: thumbnail }),
  ];
  // The end of its input lets the daemon finish, without which `collect` would wait forever.
  daemon.stdin.end(requests.join('\n'));
  expect(messagesIn(await output)).toMatchObject([
    { _daemon: 'ready' },
    { req_id: 'unknown', _done: true, exit_code: 2 },
    { req_id: 'nothing', _done: true, exit_code: 2 },
    { req_id: 'wrong', ok: false },
    { req_id: 'wrong', _done: true, exit_code: 1 },
    { req_id: 'right', ok: true, page_width_pt: 100 },
    { req_id: 'right', _done: true, exit_code: 0 },
  ]);
});

test('every command finds the same fault in a file, and goes on with the next', async () => {
  // In latin1 each byte is one character, so the text can be cut and changed and still be written
  // back byte for byte.
  const whole = readFileSync(makePdf(join(folder, 'whole.pdf'), { size: [100, 50] }), 'latin1');
  // Each file has one fault. The emptied list of pages is padded to its old length, because the
  // file finds its objects by their offsets.
  const files: Record<string, string> = {
    ERR_NO_PDF: 'a letter',
    ERR_PDF_DAMAGED: '%PDF-1.4\ntrailer << /Root 1 0 R >>\n%%EOF',
    ERR_PDF_INCOMPLETE: whole.slice(0, whole.lastIndexOf('startxref')),
    ERR_PDF_NO_PAGE: whole.replace(/\/Kids ?\[[^\]]*\]/, (kids) => '/Kids[]'.padEnd(kids.length)),
    ERR_PDF_PASSWORD: whole.replace('trailer\n<<', `trailer\n<<${PASSWORD}`),
    ERR_PDF_TOO_COMPLEX: nestedForms(90),
  };
  const drawn = join(folder, 'deep.pdf');
  writeFileSync(drawn, nestedForms(40));
  const commands = Object.entries(files).flatMap(([fault, content]) => {
    const pdf = join(folder, `${fault}.pdf`);
    writeFileSync(pdf, content, 'latin1');
    const cutLine = { type: 'pdf_to_svg', output: join(folder, 'cut.svg'), ratio: 0.1, layer: 'Cut' };
    return [
      { type: 'pdf_thumb', pdf_path: pdf, output_path: join(folder, 'page.png') },
      { ...cutLine, input: pdf, fallback_image_area: true },
      ...(fault === 'ERR_PDF_TOO_COMPLEX' ? [] : [{ type: 'extract_pdf_dims', pdf_path: pdf }]),
    ].map((args) => ({ fault, args }));
  });
  const daemon = spawn(process.execPath, [engine, 'daemon']);
  const output = collect(daemon);
  // Forms nested 40 deep can be drawn where 90 are too many; coming last, this also shows that the
  // daemon still works after all the faults.
  const last = { type: 'pdf_thumb', pdf_path: drawn, output_path: join(folder, 'page.png') };
  const requests = [...commands, { fault: undefined, args: last }];
  daemon.stdin.end(
    requests.map(({ args }, at) => JSON.stringify({ req_id: String(at), cmd: 'convert', args })).join('\n'),
  );
  // Leaves out the greeting and the lines that close a request, so one result remains for each
  // request.
  const results = messagesIn(await output).filter(({ ok }) => ok !== undefined);
  expect(results.map(({ error }) => error)).toEqual(requests.map(({ fault }) => fault));
});

/** Of a protection that only its maker's readers can open. */
const PASSWORD = '/Encrypt<</Filter/Other/V 4>>';

/** Windows has no file that can be opened and not read. */
const endless = process.platform === 'win32' ? [] : ['a run whose file cannot be read on'];

test.each(['a daemon', 'a run that draws', ...endless])(
  'the engine ends when the application that started it is killed: %s',
  async (kind) => {
    writeFileSync(join(folder, 'a run that draws.pdf'), nestedForms(12, 10));
    // Whoever opens a named pipe to read waits for a writer, and none comes.
    if (endless.includes(kind)) execFileSync('mkfifo', [join(folder, `${kind}.pdf`)]);
    // The missing file is answered at once, which shows that the engine is running; the second job
    // should still be going on when the application is killed.
    const jobs = ['missing', kind].map((name) => ({
      job_id: name,
      pdf_path: join(folder, `${name}.pdf`),
      output_path: join(folder, 'endless.png'),
    }));
    const args = kind === 'a daemon' ? ['daemon'] : ['convert', '--json', JSON.stringify({ type: 'pdf_thumb', jobs })];
    // A process between the test and the engine plays the application. It hands on its own process
    // number, and `detached` keeps the engine from ending merely because its parent does.
    const startEngine = `
    const { spawn } = require('node:child_process');
    const env = { ...process.env, MOXTREL_PARENT_PID: String(process.pid) };
    spawn(process.execPath, ${JSON.stringify([engine, ...args])}, { env, detached: true, stdio: ['inherit', 'inherit', 'ignore'] });`;
    const application = spawn(process.execPath, ['-e', startEngine]);
    // SIGKILL leaves the application no time to tell the engine anything, so the engine has to
    // notice by itself.
    application.stdout.once('data', () => application.kill('SIGKILL'));
    // The engine holds the other end of this output: it ends when the engine has ended.
    expect(messagesIn(await collect(application))).toHaveLength(1);
  },
);

function collect(child: ChildProcess): Promise<string> {
  let output = '';
  child.stdout?.on('data', (chunk) => (output += chunk));
  // 'close' comes after the output has ended, whereas 'exit' may come while some of it is still
  // unread.
  return new Promise((done) => child.once('close', () => done(output)));
}
