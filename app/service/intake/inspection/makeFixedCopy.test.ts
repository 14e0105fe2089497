/*
 * Runs `makeFixedCopy` on real files, with a small Node script as the engine. Each stage of the
 * script adds its name to the text it reads, so the text of the copy shows which stages ran and in
 * what order. `engineThat` writes the script and points the config to it; it has to come before
 * `fix`, which runs the plan and reads the whole folder back.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FixStage } from '../../../shared/intake/fixStages.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { intakeStage } from '../intakeStage.ts';
import { Reach } from '../workWithinReach.ts';
import type { FixPlan } from './fixPlan.ts';
import { makeFixedCopy } from './makeFixedCopy.ts';

let stage: ReturnType<typeof intakeStage>;

beforeEach(() => {
  stage = intakeStage();
  stage.put({ 'a.pdf': 'received' });
});
// The config is shared by the tests, so the paths to the script must not outlast one of them.
afterEach(() => {
  config.pythonPath = config.cliPath = '';
});

/** An engine whose stages write down what they read, and end as they are told; "breaks" leaves half a file. */
function engineThat(endings: Partial<Record<FixStage, string>>): void {
  config.pythonPath = process.execPath;
  // One folder above the stage, so that the script doesn't turn up among the files that `fix`
  // lists. The ending .cjs makes `require` work whatever the module type around it.
  config.cliPath = join(stage.base, '..', 'engine.cjs');
  // A stage without an ending reports 'none' and writes nothing. 'late' strips the work ending
  // from `output`, which gives the path of the fixed copy itself, and puts a file there before the
  // stage reports 'created'.
  writeFileSync(
    config.cliPath,
    `const { readFileSync, writeFileSync } = require('node:fs');
     const { type, input, output } = JSON.parse(process.argv.at(-1));
     const stage = type.replace('intake_', '');
     const status = ${JSON.stringify(endings)}[stage] ?? 'none';
     if (status === 'breaks') writeFileSync(output + '.1.tmp', 'half'), process.exit(1);
     if (status === 'late') writeFileSync(output.replace(/\\.[sfc]\\.part$/, ''), 'somebody else’s');
     if (status !== 'none') writeFileSync(output, readFileSync(input, 'utf8') + ' ' + stage);
     console.log('PYMSG' + JSON.stringify({ ok: true, status: status === 'late' ? 'created' : status }));`,
  );
}

const PLAN: FixPlan = {
  ...{ stages: ['structfix', 'fontfix', 'spot2cmyk'], structFixes: ['permissions'], structSubstantive: true },
  ...{ spotRisk: false, type3Rgb: true },
};

async function fix(plan: Partial<FixPlan> = {}, damaged = false) {
  const path = join(stage.base, 'a.pdf');
  const file = { path, plan: { ...PLAN, ...plan }, damaged, jobs: new Map(), reach: new Reach(stage.base) };
  const fixes = await makeFixedCopy(stage.core, file);
  const files = readdirSync(stage.base).map((name) => [name, readFileSync(join(stage.base, name), 'utf8')]);
  return { ...fixes, files: Object.fromEntries(files) };
}

// After the name come the stage endings, changes to `PLAN`, the expected text of the copy (null
// for no copy) and the stages that went into it.
test.each<[string, Partial<Record<FixStage, string>>, Partial<FixPlan>, copy: string | null, FixStage[]]>([
  [
    'each stage goes on from the one before',
    { structfix: 'created', fontfix: 'partial', spot2cmyk: 'created' },
    {},
    'received structfix fontfix spot2cmyk',
    ['structfix', 'fontfix', 'spot2cmyk'],
  ],
  [
    'a stage that breaks leaves its part undone and nothing behind',
    { structfix: 'breaks', spot2cmyk: 'created' },
    {},
    'received spot2cmyk',
    ['spot2cmyk'],
  ],
  ['a copy that appears meanwhile stays', { structfix: 'late' }, {}, 'somebody else’s', []],
  ['nothing was to be done', {}, {}, null, []],
  ['a tidied structure alone is worth no copy', { structfix: 'created' }, { structSubstantive: false }, null, []],
  [
    'with another fix it is part of the copy',
    { structfix: 'created', fontfix: 'created' },
    { structSubstantive: false },
    'received structfix fontfix',
    ['structfix', 'fontfix'],
  ],
])('%s', async (_, endings, plan, copy, applied) => {
  engineThat(endings);
  const { files, final, struct, spot } = await fix(plan);
  // The whole folder is compared, so a work file left behind fails the test, as does a changed
  // original.
  expect(files).toEqual({ 'a.pdf': 'received', ...(copy && { 'a_보정.pdf': copy }) });
  expect(final?.applied ?? []).toEqual(applied);
  // A copy that no stage went into must be somebody else's, as in the 'late' case.
  expect(final?.exists ?? false).toBe(copy !== null && applied.length === 0);
  expect(spot?.spot_on).toBe(false);
  if (plan.structSubstantive === false && !copy) expect(struct).toMatchObject({ status: 'none', code: 'no_final' });
});

test('a damaged file is not touched, and a fixed copy that is there is not made again', async () => {
  engineThat({ structfix: 'created' });
  // `PLAN` asks for `type3Rgb`, so a colour stage that isn't run has to report the same status for
  // that part too.
  const planned = (status: string) => ({ status, spot_on: false, type3_rgb: { status } });
  const damaged = await fix({}, true);
  expect(damaged).toMatchObject({ struct: { status: 'skipped_damaged' }, final: null });
  expect(damaged.spot).toEqual(planned('skipped_damaged'));

  // The stage is the same as above: the damaged run left no copy, so this one alone stops the
  // second run.
  stage.put({ 'a_보정.pdf': 'from before' });
  const { spot, final, files } = await fix();
  expect(spot).toEqual(planned('exists'));
  expect(final).toMatchObject({ name: 'a_보정.pdf', applied: [], exists: true });
  expect(files['a_보정.pdf']).toBe('from before');
});
