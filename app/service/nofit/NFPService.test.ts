import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { workerScript } from '../../node/runtime.ts';
import { getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { NFPService } from './NFPService.ts';

const rectangle = (w: number, h: number): Polygon => [
  { x: 0, y: 0 },
  { x: w, y: 0 },
  { x: w, y: h },
  { x: 0, y: h },
];
const bin = Object.assign(rectangle(100, 50), {
  children: [rectangle(5, 5).map(({ x, y }) => ({ x: x + 40, y: y + 20 }))],
});

let service: NFPService;
beforeAll(() => {
  for (const channel of ['log', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => undefined);
  service = new NFPService({ serviceMediator });
});
afterAll(async () => {
  await service.stop();
  vi.restoreAllMocks();
});

test('a batch answers in the order of its pairs, from processes that stay for the next', async () => {
  const sizes = Array.from({ length: 30 }, (_, index) => 1 + ((index * 7) % 30));
  const pairs = [
    ...sizes.map((size) => ({ A: rectangle(40, 40), B: rectangle(size, size), inside: false })),
    { A: rectangle(40, 40).slice(0, 2), B: rectangle(1, 1) },
    { A: bin, B: rectangle(10, 10), inside: true },
  ];
  const answers = await service.respondToBatchCalculateNFP({ pairs });
  expect(answers.slice(0, 30).map((answer) => getPolygonBounds(answer![0] as Polygon).width)).toEqual(
    sizes.map((size) => 40 + size),
  );
  expect(answers[30]).toBeNull();
  const [ring] = answers[31]!;
  expect(Array.isArray(ring) ? ring : [getPolygonBounds(ring!.points).width, ring!.children!.length]).toEqual([90, 1]);

  const both = await Promise.all(
    [pairs, pairs.slice(0, 3)].map((some) => service.respondToBatchCalculateNFP({ pairs: some })),
  );
  expect(both[0]).toEqual(answers);
  expect(both[1]).toEqual(answers.slice(0, 3));
  expect(await service.respondToBatchCalculateNFP({ pairs: [] })).toEqual([]);
});

test('single requests are checked and answered at once', async () => {
  const part = rectangle(10, 20);
  const width = (rings: Polygon[]) => getPolygonBounds(rings[0]).width;
  expect(width(service.respondToCalculateNFP({ A: rectangle(40, 40), B: part }))).toBe(50);
  expect(width(service.respondToCalculateNFP({ A: rectangle(40, 40), B: part, inside: true }))).toBe(30);
  expect(() => service.respondToCalculateNFP({ A: bin, B: part.slice(0, 2), inside: true })).toThrow(
    'Invalid polygon B: must be array with at least 3 points',
  );
  expect(() => service.respondToCalculateIFP({ A: [], B: part })).toThrow('Invalid container polygon A');
  await expect(service.respondToBatchCalculateNFP({ pairs: null as never })).rejects.toThrow('pairs must be an array');
});

test('the same work runs in threads of its own', async () => {
  const script = workerScript('NFPWorker.worker');
  const pairs = [1, 2, 3, 4, 5].map((size) => ({ A: bin, B: rectangle(size, size), inside: size === 5 }));
  const answers = await service._processMegaBatchWithWorkers(script, pairs, 2, 2);
  expect(answers.map((answer) => getPolygonBounds(answer![0]).width)).toEqual([101, 102, 103, 104, 95]);
  const order = { parts: [rectangle(10, 10), rectangle(200, 200)], bin: rectangle(100, 50) };
  expect(await service.runGridPlacementInWorker(order)).toMatchObject({ numPlaced: 1, numSkipped: 1 });
  expect(service.respondToCalculateGridPlacement(order)).toMatchObject({ numPlaced: 1, numSkipped: 1 });
  await expect(service.runGridPlacementInWorker({ ...order, parts: [] })).rejects.toThrow('Invalid parts');
});
