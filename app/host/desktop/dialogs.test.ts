import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FacilityUnavailable } from '../index.ts';
import { createDialogs } from './dialogs.ts';
import { Facilities } from './Facilities.ts';
import { Programs } from './Programs.ts';
import { StandInPrograms } from './standInPrograms.ts';

/**
 * The characters | ( ) each become a space and the ends are trimmed, hence "PDF   print  all"
 * below. The 1 in "p1" has no case and gets no brackets.
 */
const filters = [
  { name: 'PDF | print (all)', extensions: ['pdf', 'p1'] },
  { name: 'All', extensions: ['*'] },
];
const title = '고르기 "$(id)" \'; `id`';

describe.skipIf(process.platform !== 'linux')('dialogs on Linux', () => {
  const log = vi.fn();
  const dialogs = createDialogs(new Programs(), new Facilities(log));
  let programs: StandInPrograms;

  beforeEach(() => {
    programs = new StandInPrograms();
    // Without a display the search ends before it looks for zenity or kdialog, and the last test
    // would get another reason.
    vi.stubEnv('DISPLAY', ':9');
    log.mockClear();
  });
  afterEach(() => {
    programs.remove();
    vi.unstubAllEnvs();
  });

  it('asks zenity, which gets every text as it is', async () => {
    // Only the final line feed is dropped; the one inside the second path must survive, which is
    // why the separator is \x1f.
    programs.add('zenity', '/a/첫 번째.pdf\x1f/a/line\nfeed.pdf\n');
    expect(await dialogs.openFiles({ title, filters, multiple: true })).toEqual([
      '/a/첫 번째.pdf',
      '/a/line\nfeed.pdf',
    ]);
    expect(programs.argumentsOf('zenity')).toEqual([
      '--file-selection',
      '--separator=\x1f',
      `--title=${title}`,
      '--multiple',
      expect.stringMatching(/^--filename=\/.+\/$/),
      '--file-filter=PDF   print  all | *.[pP][dD][fF] *.[pP]1',
      '--file-filter=All | *',
    ]);

    programs.add('zenity', '/out/a.pdf\n');
    expect(await dialogs.saveFile({ defaultPath: '/out/--x.pdf' })).toBe('/out/a.pdf');
    expect(programs.argumentsOf('zenity')).toContain('--filename=/out/--x.pdf');
    // The answer /out/a.pdf made /out the last folder, so a bare name is resolved against it,
    // while the absolute proposal above ignored it.
    await dialogs.saveFile({ defaultPath: 'b.pdf' });
    expect(programs.argumentsOf('zenity')).toContain('--filename=/out/b.pdf');
  });

  it('asks kdialog where there is no zenity', async () => {
    programs.add('kdialog', '/a/1.pdf\n/a/2.pdf\n');
    expect(await dialogs.openFiles({ title, filters, multiple: true })).toEqual(['/a/1.pdf', '/a/2.pdf']);
    // The first argument, left out here, is the title.
    expect(programs.argumentsOf('kdialog').slice(1)).toEqual([
      '--multiple',
      '--separate-output',
      '--getopenfilename',
      expect.stringMatching(/^\/.+\/$/),
      'PDF   print  all (*.pdf *.p1)|All (*)',
    ]);
  });

  it('tells a cancelled dialog from one that failed', async () => {
    programs.add('zenity', '', 1);
    expect(await dialogs.openFiles({})).toEqual([]);
    expect(await dialogs.openFolder({})).toBeNull();
    expect(await dialogs.saveFile({})).toBeNull();
    // Exit code 1 is the user's cancel and gives an empty answer; any other code except 0 is
    // thrown with its number.
    programs.add('zenity', '', 255);
    await expect(dialogs.openFolder({})).rejects.toThrow('255');
  });

  it('shows one dialog at a time', async () => {
    programs.add('zenity', '/a\n');
    // The first call marks a dialog as open before it awaits anything, so the second gets an empty
    // list at once. The call after them shows that the mark is taken away again.
    expect(await Promise.all([dialogs.openFolder({}), dialogs.openFiles({})])).toEqual(['/a', []]);
    expect(await dialogs.openFolder({})).toBe('/a');
  });

  it('says once that the machine has none', async () => {
    await expect(dialogs.openFolder({})).rejects.toThrow(FacilityUnavailable);
    await expect(dialogs.openFiles({})).rejects.toThrow('install zenity or kdialog');
    expect(log).toHaveBeenCalledOnce();
  });
});
