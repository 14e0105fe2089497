/*
 * Checks how cut names are read from saved settings, written into the output layers and refused
 * when unfit, and which nest unit a queue name gives. The lookup and renaming cases share one list
 * of layers, so the functions must leave it unchanged.
 */
import { expect, it } from 'vitest';
import { nestUnitOfQueue } from './qkQueue.ts';
import {
  type CutNameCheck,
  cutOutputModeOf,
  layersWithCutNames,
  resolveCutNames,
  validateCutNames,
} from './stickerCutNames.ts';

const layers = [{ name: 'Marks', fixed: true }, { name: ' Die ' }, { name: 'Kiss', fixed: true }, { name: 'Picture' }];

it('finds the cut names wherever a record has them', () => {
  expect(resolveCutNames(null)).toEqual({ die: 'CutContour', kiss: 'PerfCutContour' });
  // The blank die name trims to nothing, so layer 1 supplies 'Die'; the kiss name in the record
  // wins over layer 2.
  expect(resolveCutNames({ dieCutSpotName: '  ', kissCutSpotName: ' Perf ', layers })).toEqual({
    die: 'Die',
    kiss: 'Perf',
  });
  expect([{ overPrint: false }, { overPrint: true }, {}, null].map(cutOutputModeOf)).toEqual([
    'cmyk',
    'spot',
    'spot',
    'spot',
  ]);
});

it('names the cut layers and leaves the others', () => {
  const names = { die: 'D', kiss: 'K' };
  expect(layersWithCutNames([], names)).toEqual([]);
  // One layer is padded to three, so that places 1 and 2 exist before they are named.
  expect(layersWithCutNames([{ name: 'Marks' }], names)).toEqual([
    { name: 'Marks' },
    { name: 'D', fixed: false },
    { name: 'K', fixed: false },
  ]);
  expect(layersWithCutNames(layers, names)).toEqual([
    layers[0],
    { name: 'D' },
    { name: 'K', fixed: true },
    { name: 'Picture' },
  ]);
  expect(layers[1]).toEqual({ name: ' Die ' });
});

// Each row overrides a valid pair, 'Cut' and 'Perf'. Duplicates are compared after trimming but
// with case, reserved names without case.
it.each<[check: Partial<CutNameCheck>, fault: string | null]>([
  [{}, null],
  [{ die: ' ' }, 'die RequiredDie'],
  [{ die: 'a|b' }, 'die ForbiddenChar'],
  [{ die: 'cyan', spotMode: true }, 'die Reserved'],
  [{ die: 'cyan' }, null],
  [{ die: 'Image', otherLayerNames: [' Image ', ''] }, 'die ConflictsLayer'],
  [{ kiss: '' }, 'kiss RequiredKiss'],
  [{ kiss: 'a|b' }, 'kiss ForbiddenChar'],
  [{ kiss: 'a|b', kissRequired: false }, null],
  [{ kiss: 'Cut ' }, 'kiss Duplicate'],
  [{ kiss: 'cut' }, null],
])('checks %j', (check, fault) => {
  const answer = validateCutNames({ die: 'Cut', kiss: 'Perf', kissRequired: true, ...check });
  expect(answer && `${answer.field} ${answer.key.replace('stickerSettings.cutName', '')}`).toBe(fault);
});

it('knows the nest unit of a queue', () => {
  // 'constructor' is inherited by plain objects, so only an own-key lookup gives the empty text
  // here.
  const queues = [' sticker-sheet ', 'sticker-diecut', 'keyring-sheet', 'constructor', undefined];
  expect(queues.map(nestUnitOfQueue)).toEqual(['sheet', 'shape', '', '', '']);
});
