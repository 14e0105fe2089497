/*
 * Checks which pairs are sent to the no-fit service, and that the cache built from the answers
 * holds an entry for every two copies, whether computed or reflected. The service is wrapped to
 * record each pair and to withhold chosen answers. Reflections are compared by their bounds with
 * polygons computed directly. The last tests cover the two things that types rest on: the outline
 * hash and the simplified outline.
 */
import { expect, test } from 'vitest';
import { calculateNFP } from '../../lib/node-nofit/index.ts';
import { subtract } from '../../shared/geometry/clipper.ts';
import type { NfpPair } from '../../shared/geometry/nofit.ts';
import { toPath } from '../../shared/geometry/path.ts';
import { getPolygonBounds, type Polygon, rotatePolygon } from '../../shared/geometry/polygon.ts';
import { shapes } from '../grid/sampleSheets.ts';
import type { PolygonInstance } from '../nesting/records.ts';
import { calculateAllNFPs, polygonHash } from './nfpPreparation.ts';
import { rectangle, sampleJob } from './sampleJob.ts';
import { simplerOutline } from './simplerOutline.ts';

const large = shapes.heart(60);
const small = shapes.letterL(20);
const instance = (uuid: string, polygon: Polygon, rotation = 0): PolygonInstance => ({
  uuid,
  rotation,
  polygon: rotatePolygon(polygon, rotation),
});
/**
 * Copies 0 and 2 are small, 1 and 3 large. The last has its own uuid, yet shares a type with copy
 * 1, since shape and turn decide.
 */
const instances = [
  instance('small', small),
  instance('large', large),
  instance('small', small),
  instance('other', large),
];

/** The pairs asked for, by the sizes of their outlines; those named in `failing` get no answer. */
async function prepare(bin: Polygon, failing: string[] = []) {
  const job = sampleJob([]);
  // The bin is known by identity, the parts by their number of points, so the names hold only for
  // these two shapes.
  const names = new Map<unknown, string>([[bin, 'bin']]);
  const asked: string[] = [];
  const nfp = {
    async respondToBatchCalculateNFP({ pairs }: { pairs: NfpPair[] }) {
      const answers = await job.nfp.respondToBatchCalculateNFP({ pairs });
      return answers.map((answer, index) => {
        const { A, B } = pairs[index]!;
        const nameOf = (outline: unknown) =>
          names.get(outline) ?? ((outline as Polygon).length === 60 ? 'large' : 'small');
        const name = `${nameOf(A)} ${nameOf(B)}`;
        asked.push(name);
        return failing.includes(name) ? null : answer;
      });
    },
  };
  // The job becomes the prototype, so everything but the service is still found on it.
  const cache = await calculateAllNFPs(Object.assign(Object.create(job), { nfp }), instances, bin);
  // Spells out the cache key; a negative A stands for the bin.
  const entry = (A: number, B: number) =>
    cache.get(`{"A":${A},"B":${B},"inside":${A < 0},"Arotation":0,"Brotation":0}`);
  return { asked, cache, entry };
}

const boundsOf = (rings: Polygon[] | null | undefined) =>
  Object.values(getPolygonBounds(rings?.flat())).map((value) => value.toFixed(3));

test('a plain bin needs one direction of each pair, the largest parts first; the other is its reflection', async () => {
  const { asked, cache, entry } = await prepare(rectangle(100, 100));
  // Two types give three pairs in the upper triangle, and one more each against the bin.
  expect(asked).toEqual(['large large', 'large small', 'small small', 'bin large', 'bin small']);
  // Each of 4 copies beside the 3 others, and each once in the bin.
  expect(cache.size).toBe(4 * 3 + 4);
  // The very same list, as both pairs are a large copy and a small one.
  expect(entry(1, 0)).toBe(entry(3, 2));
  // Small against large was never asked for, so this entry must be the reflection.
  expect(boundsOf(entry(0, 1))).toEqual(boundsOf(calculateNFP({ A: small, B: large })));
  expect(boundsOf(entry(1, 0))).toEqual(boundsOf(calculateNFP({ A: large, B: small })));
});

test('a bin with a notch needs both; a reflection stands in for what could not be computed', async () => {
  // The notch takes 30 × 20 from 100 × 100. The 0.94 that is left lies below the limit of 0.98, so
  // the bin counts as concave.
  const notched = [...rectangle(100, 100).slice(0, 3), { x: 30, y: 100 }, { x: 30, y: 80 }, { x: 0, y: 80 }];
  const { asked, entry } = await prepare(notched, ['small large', 'bin small']);
  expect(asked).toHaveLength(4 + 2);
  expect(boundsOf(entry(0, 1))).toEqual(boundsOf(calculateNFP({ A: small, B: large })));
  // The bin has no opposite direction to reflect, so a missing answer stays missing.
  expect(entry(-1, 0)).toBeUndefined();
  expect(entry(-1, 1)).toHaveLength(1);
});

// In a plain bin the failed direction is the only one asked for, so both entries are lost; pairs
// of equal type are unaffected.
test('a pair without any answer has no entry', async () => {
  const { entry } = await prepare(rectangle(100, 100), ['large small']);
  expect([entry(0, 1), entry(1, 0)]).toEqual([undefined, undefined]);
  expect(entry(0, 2)).toHaveLength(1);
});

test('copies are of one type when their outlines are', () => {
  expect(polygonHash([])).toBe('empty');
  // Position drops out because coordinates are taken from the box's corner. Starting at another
  // corner changes the hash, as the order of points is part of the text.
  expect(polygonHash(rectangle(1, 1, 5, 7.001))).toBe('263e4460');
  expect(polygonHash(rectangle(10, 10))).toBe('-46ceda44');
  expect(polygonHash([...rectangle(1, 1).slice(1), rectangle(1, 1)[0]!])).not.toBe('263e4460');
});

test('an outline of many points is replaced by a simpler one that covers it', () => {
  const wavy = Array.from({ length: 400 }, (_, corner) => {
    const angle = (corner * Math.PI) / 200;
    const radius = 10 + Math.sin(9 * angle) + 0.02 * (corner % 2);
    // Nine waves with a fine jitter on every odd point, which gives many corners of little
    // meaning.
    return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
  });
  const silent = { warn: () => undefined };
  const simpler = simplerOutline(wavy, silent);
  expect(simpler.length).toBeLessThan(150);
  // Nothing of the part may stick out of its replacement, or copies could overlap.
  expect(subtract([toPath(wavy)], [toPath(simpler)])).toEqual([]);
  // Every fourth point leaves 100, few enough for the same object to come back.
  const plain = wavy.filter((_, corner) => corner % 4 === 0);
  expect(simplerOutline(plain, silent)).toBe(plain);
});
