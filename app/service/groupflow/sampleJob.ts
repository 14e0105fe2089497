import { calculateIFP, calculateNFP, type NoFitPair } from '../../lib/node-nofit/index.ts';
import { getPolygonBounds, type Polygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import { defaultNestOptions, type NestOptions } from '../../shared/mediator/defaultOptions.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { shapes, units } from '../grid/sampleSheets.ts';
import { flattenedSvgPath } from '../nesting/groupOrder.ts';
import { nestConfigOf } from '../nesting/jobSettings.ts';
import { NestingJob } from '../nesting/NestingJob.ts';
import type { PlacementJob } from '../nesting/records.ts';
import { NFPService } from '../nofit/NFPService.ts';

/** Jobs as print shops send them, for tests and figures. */

const silent = () => undefined;
const silentLogger = { log: silent, warn: silent, error: silent, debug: silent, fileOnly: silent };

export interface SamplePart {
  name: string;
  outline: Polygon;
  quantity: number;
}

/** As in the application, with processes of its own. */
export const nfp = new NFPService({ serviceMediator, logger: { ...console, log: silent } });

/** The same polygons here and now. */
const calculator: PlacementJob['nfp'] = {
  async respondToBatchCalculateNFP({ pairs }) {
    return (pairs as NoFitPair[]).map((pair, at) => (pairs[at]!.inside ? calculateIFP(pair) : calculateNFP(pair)));
  },
};

/** Each list of parts is a group. Nothing is read from the disk. */
export function sampleJob(
  groups: readonly (readonly SamplePart[])[],
  options: Partial<NestOptions> = {},
  service = calculator,
) {
  const files = new Map<string, Polygon>();
  const groupedItems = Object.fromEntries(
    groups.map((parts, index) => {
      const items = parts.map(({ name, outline, quantity }): NestItem => {
        const item = { uuid: name, quantity, folderPath: name, fileName: `${name}.pdf` };
        files.set(flattenedSvgPath(item), outline);
        return item;
      });
      return [`Group_${index}`, items];
    }),
  );
  const nestOptions = { ...defaultNestOptions(), ...options };
  const order = {
    jobId: 'nest_1',
    groupedItems,
    groupKeys: Object.keys(groupedItems),
    productType: 'keyring',
    config: nestConfigOf(nestOptions),
    nestOptions,
    output: null,
  };
  const svg = {
    readSvgFile: async (path: string) => {
      if (!files.has(path)) throw new Error(`No such file: ${path}`);
      return path;
    },
    extractPolygon: async (path: string) => translatePolygon(files.get(path)!, 3, 5),
  };
  const job = new NestingJob(order, svg, service, silentLogger);
  const { gridPlacement, nfpPlacement } = job.placementAlgorithm;
  for (const placer of [gridPlacement, nfpPlacement, job.remnantPlacement]) placer.setLogger(silentLogger);
  return job;
}

/** In nesting units. */
export function rectangle(width: number, height: number, x = 0, y = 0): Polygon {
  return [
    { x, y },
    { x: x + width, y },
    { x: x + width, y: y + height },
    { x, y: y + height },
  ];
}

/** Single parts of ten shapes in turn, about as large as keyrings are. */
export function singleParts(count: number): SamplePart[] {
  const outlines = tenShapes();
  return Array.from({ length: count }, (_, index) => {
    return { name: `part-${index}`, outline: outlines[index % outlines.length]!, quantity: 1 };
  });
}

function tenShapes(): Polygon[] {
  return [
    shapes.circle(25),
    shapes.heart(34),
    shapes.letterL(50),
    shapes.letterT(40),
    shapes.strip(90, 12),
    star(5, 62),
    star(8, 30),
    moon(56),
    keyTag(38, 60),
    arrow(36),
  ];
}

function star(tips: number, diameter: number): Polygon {
  return drawn(
    Array.from({ length: tips * 2 }, (_, corner) => {
      const angle = (corner * Math.PI) / tips - Math.PI / 2;
      const radius = ((corner % 2 === 0 ? 1 : 0.55) * diameter) / 2;
      return [radius * Math.cos(angle), radius * Math.sin(angle)];
    }),
  );
}

function moon(height: number): Polygon {
  const arc = (radius: number, centre: number, from: number, to: number) =>
    Array.from({ length: 24 }, (_, step) => {
      const angle = from + ((to - from) * step) / 23;
      return [centre + radius * Math.cos(angle), radius * Math.sin(angle)];
    });
  const outer = arc(height / 2, 0, 0.9, 2 * Math.PI - 0.9);
  const [x, y] = outer.at(-1)! as [number, number];
  const centre = x + height * 0.12;
  const reach = Math.atan2(-y, x - centre);
  return drawn([...outer, ...arc(Math.hypot(x - centre, y), centre, -reach, reach - 2 * Math.PI).slice(1, -1)]);
}

/** A rectangle with a round eye for the ring on top. */
function keyTag(width: number, height: number): Polygon {
  const eye = width * 0.2;
  const top = Array.from({ length: 13 }, (_, step) => {
    const angle = Math.PI + (Math.PI * step) / 12;
    return [width / 2 + eye * Math.cos(angle), eye + eye * Math.sin(angle)];
  });
  const shoulder = eye * 2;
  return drawn([
    [0, shoulder],
    [width / 2 - eye, shoulder],
    ...top,
    [width / 2 + eye, shoulder],
    [width, shoulder],
    [width, height],
    [0, height],
  ]);
}

function arrow(length: number): Polygon {
  const side = length / 10;
  return drawn(
    [
      [0, 2],
      [6, 2],
      [6, 0],
      [10, 3.5],
      [6, 7],
      [6, 5],
      [0, 5],
    ].map(([x, y]) => [x! * side, y! * side]),
  );
}

function drawn(points: readonly (readonly number[])[]): Polygon {
  const polygon = points.map(([x, y]) => ({ x: units(x!), y: units(y!) }));
  const { minX, minY } = getPolygonBounds(polygon);
  return translatePolygon(polygon, -minX, -minY);
}
