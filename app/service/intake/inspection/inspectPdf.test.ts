/*
 * Runs inspectPdf against small scripts that play the engine, to see what it makes of one that
 * breaks off, fails or doesn't know the command. inspectWith writes such a script and points the
 * shared config at it, so the tests can't run side by side in one process.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { inspectPdf } from './inspectPdf.ts';

afterEach(() => {
  config.pythonPath = config.cliPath = '';
});

/** What comes of an engine that says this and then ends so. */
function inspectWith(messages: object[], end = '') {
  // Node takes the place of the Python interpreter and runs the script written below.
  config.pythonPath = process.execPath;
  config.cliPath = join(runtime().userDataDir, 'engine.cjs');
  // Stringified twice: the inner call makes the message, the outer one turns it into a quoted
  // literal for the script. So {ok: true} is printed as PYMSG{"ok":true}.
  const lines = messages.map((message) => `console.log(${JSON.stringify(`PYMSG${JSON.stringify(message)}`)});`);
  writeFileSync(config.cliPath, `${lines.join('\n')}\n${end}`);
  return inspectPdf(join(runtime().userDataDir, 'none.pdf'));
}

/**
 * Starts as 'skipped' so that the change to 'killed' can be seen.
 */
const structure = { deep_check: 'skipped' };
const partial = { ok: true, verdict: 'ok', partial: true, findings: [], structure };
const whole = { ok: true, verdict: 'ok', findings: [] };
const danger = { code: 'page_load_failed', level: 'danger' };
const late = { code: 'inspect_timeout', level: 'caution' };

// A whole answer outlives a crash after it. A partial one keeps its verdict only if it got to
// 'before_deep'; from 'pages' it gains `late` and becomes 'caution', unless a finding already
// makes it 'danger'.
test.each<[string, [messages: object[], end?: string], object | null]>([
  ['says it twice and breaks', [[{ ...partial, stage: 'pages' }, whole], 'process.abort()'], whole],
  [
    'dies before the last checks',
    [[{ ...partial, stage: 'before_deep' }], 'process.exit(9)'],
    { verdict: 'ok', findings: [], structure: { deep_check: 'killed' } },
  ],
  [
    'dies early',
    [[{ ...partial, stage: 'pages' }], 'process.exit(9)'],
    { verdict: 'caution', findings: [late], timed_out: true },
  ],
  [
    'dies early over a file that is damaged',
    [[{ ...partial, stage: 'pages', findings: [danger] }], 'process.exit(9)'],
    { verdict: 'danger', findings: [danger, late] },
  ],
  ['fails', [[{ ok: false, error: 'no memory' }], 'process.exit(1)'], { ok: false, error: 'no memory' }],
  ['dies', [[], 'process.exit(9)'], { ok: false, error: '[IntakeInspect] exited with code 9' }],
  ['says nothing', [[]], { ok: false, error: 'no result' }],
  ['can’t inspect', [[], `console.error("not type 'intake_inspect'"); process.exitCode = 2;`], null],
])('an engine that %s', async (_, engine, result) => {
  const answer = await inspectWith(...engine);
  if (result) expect(answer).toMatchObject(result);
  else expect(answer).toBeNull();
});
