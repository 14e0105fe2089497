import type { NestingOptionsRecord, OutputLayer } from '../../../../shared/settingsRecords.ts';

type CutAndLayers = Pick<NestingOptionsRecord, 'cutlineNames' | 'cutline1' | 'cutline2' | 'cutline3' | 'layers'>;

/** Older records name up to three cut lines one by one. */
export function cutlineNamesOf(options: CutAndLayers | null): string[] {
  const { cutlineNames, cutline1, cutline2, cutline3 } = options ?? {};
  const names: unknown[] = cutlineNames?.length ? cutlineNames : [cutline1, cutline2, cutline3];
  return names.map((name) => (typeof name === 'string' ? name.trim() : '')).filter(Boolean);
}

export interface LayerNames {
  readonly cutline: string;
  readonly others: readonly string[];
}

/** The stored output layers, else one for the cut line and three for the print. */
export function layersOf(options: CutAndLayers | null, defaults: LayerNames): OutputLayer[] {
  const stored = options?.layers?.length ? options.layers : null;
  const layers = stored?.map(({ name, fixed }) => ({ name: String(name ?? ''), fixed: Boolean(fixed) })) ?? [
    { name: '', fixed: true },
    ...defaults.others.map((name) => ({ name, fixed: false })),
  ];
  return namedAfterCutline(layers, cutlineNamesOf(options), defaults.cutline);
}

/** The fixed layer carries the cut lines, and the first of their names. */
export function namedAfterCutline(
  layers: readonly OutputLayer[],
  names: readonly string[],
  otherwise: string,
): OutputLayer[] {
  const cutLayer = layers.find(({ fixed }) => fixed);
  return layers.map((layer) => (layer === cutLayer ? { ...layer, name: names[0] ?? otherwise } : layer));
}
