import { perMM } from '../units.ts';

/**
 * The options a run starts with. The user's saved options replace them one by one.
 * Lengths are millimetres where nothing else is said; nesting units are points × `nestRatio`.
 */

export interface NestOptions {
  /** Nesting units per point. */
  nestRatio: number;
  nestWidth: number;
  nestHeight: number;
  /** The sheet's size in points. */
  nestWidthPixel: number;
  nestHeightPixel: number;
  /** Kept free along every edge of the sheet. */
  nestBinPadding: number;
  /** Share of the sheet's area that the parts chosen for one placement may fill. */
  areaEfficiency: number;
  areaFilterSortOrder: 'desc' | 'asc';
  /** Distance between parts in grid placement. */
  gap: number;
  /** Added to the user's gap wherever it is applied. */
  gapCorrection: number;
  /** Distance between parts in no-fit placement. */
  nfpGap: number;
  groupGap: number;
  /** Whether stickers get register marks; other products have none where the diameter is 0. */
  registerMarkEnabled?: boolean;
  /** Diameter of the larger register mark. */
  registerMark: number;
  /** Diameter of the smaller register mark; 0: none. */
  registerMark2: number;
  registerMarkMargin: number;
  registerMarkType: 'circle' | 'L';
  regMarkLLength: number;
  regMarkLLineWidth: number;
  /** From the sheet's edge to the middle of the stroke. */
  regMarkLMargin: number;
  /** Degrees tried by grid placement. */
  rotations: number[];
  /** Degrees tried by no-fit placement. */
  nfpRotations: number[];
  /** A trial at reduced scale picks the rotations before nesting. */
  autoRotation: boolean;
  autoRotationOptions: number[][];
  /** Steps of the position scans, in nesting units. */
  gridScanStep: number;
  coarseScanStep: number;
  finalGridScanCoarseStep: number;
  finalGridScanCoarseMin: number;
  /** Times the part's shorter side. */
  finalGridScanCoarseFactor: number;
  /** When an earlier part that found no place lets the scan skip a later one. */
  gridScanFootprintMode: 'bbox' | 'containment' | 'identical';
  nfpEngine: 'c2' | 'boost' | 'compare';
  /** Share of the processor's cores that no-fit processes may use. */
  nfpWorkerRatio: number;
  /** 0: as many as the cores allow. */
  nfpMaxWorkers: number;
  /** No-fit pairs a process gets at once. */
  nfpBatchSize: number;
  /** Outward offset of simplified outlines in nesting units, and the least adaptive one. */
  polygonOffset: number;
  /** Each part is offset by its own measured deviation. */
  polygonOffsetAdaptive: boolean;
  polygonOffsetK: number;
  /** Tolerance of the outline simplification, in nesting units. */
  lineEpsilon: number;
  /** A PDF without a cut-line layer gets a cut line around its visible image area. */
  cutlineFallbackImageArea: boolean;
  cutlineFallbackDpi: number;
  /** Parts tried in each gap that grid placement left. */
  maxPartsPerGap: number;
}

export const defaultNestOptions = (): NestOptions => ({
  nestRatio: 0.1,
  nestWidth: 600,
  nestHeight: 400,
  nestWidthPixel: 1700.787,
  nestHeightPixel: 1133.858,
  nestBinPadding: 5,
  areaEfficiency: 0.8,
  areaFilterSortOrder: 'desc',
  gap: 2.1,
  gapCorrection: 0,
  nfpGap: 2,
  groupGap: 2,
  registerMark: 10,
  registerMark2: 0,
  registerMarkMargin: 2.5,
  registerMarkType: 'circle',
  regMarkLLength: 20,
  regMarkLLineWidth: 1,
  regMarkLMargin: 15,
  rotations: [0, 180],
  nfpRotations: [0, 90, 180, 270],
  autoRotation: false,
  autoRotationOptions: [[0], [180], [0, 180], [0, 90, 180, 270, 315]],
  gridScanStep: 0.2,
  coarseScanStep: 4,
  finalGridScanCoarseStep: 1,
  finalGridScanCoarseMin: 0.5,
  finalGridScanCoarseFactor: 0.1,
  gridScanFootprintMode: 'bbox',
  nfpEngine: 'c2',
  nfpWorkerRatio: 0.8,
  nfpMaxWorkers: 0,
  nfpBatchSize: 150,
  polygonOffset: 0.07,
  polygonOffsetAdaptive: true,
  polygonOffsetK: 0.7,
  lineEpsilon: 0.1,
  cutlineFallbackImageArea: true,
  cutlineFallbackDpi: 300,
  maxPartsPerGap: 30,
});

/** The colour of the cut line in nesting output. */
export interface SpotColorOption {
  enabled: boolean;
  /** Name of the PDF layer that holds the cut line. */
  layerName: string;
  /** Every name that the user gave for that layer. */
  layerNames?: string[];
  spotName: string;
  /** Four numbers from 0 to 1, separated by commas. */
  cmykValues: string;
  tint: number;
  /** A line in the spot colour, or an area in CMYK. */
  renderMode: 'stroke' | 'fill';
  cutlineWidthMode?: string;
}

export const defaultSpotColorOption = (): SpotColorOption => ({
  enabled: true,
  layerName: '칼선',
  spotName: 'CutContour',
  cmykValues: '0,1,0,0',
  tint: 1,
  renderMode: 'stroke',
});

/** White circles under the parts of a sheet. */
export interface WhiteUnderOption {
  enabled: boolean;
  /** Diameter. */
  size: number;
  spotName: string;
  overprint: boolean;
}

export const defaultWhiteUnderOption = (): WhiteUnderOption => ({
  enabled: false,
  size: 7,
  spotName: 'Spot1',
  overprint: true,
});

/** The engine takes this record whole when it makes a sticker's cut line. */
export const defaultCutLineOption = () => ({
  /** From the image's edge to the cut line. */
  offset_mm: 3,
  /** Radius that rounds sharp inner corners; 0: off. */
  cusp_round_mm: 0.5,
  /** Resolution of the embedded image. */
  dpi: 350,
  gaussian_sigma: 8,
  final_points: 100,
  grabcut_iter: 7,
  create_preview: false,
  dilate_ratio: 4,
  erode_ratio: 3,
  alpha_threshold: 10,
  color_gate_thresh: 20,
  color_gate_high: 128,
  chaikin_iterations: 5,
  create_pdf: true,
  /** A line of 0.1 mm. */
  cutline_width_pt: perMM / 10,
  spot_color_name: 'CutContour',
  /** Per cent. */
  spot_color_cmyk: [0, 100, 0, 0],
  png_layer_name: 'Artwork',
  /** The die-cut layer. */
  cutline_layer_name: 'CutContour',
  /** The kiss-cut layer. */
  cutline_perf_layer_name: 'PerfCutContour',
  /** The sticker's longer side. */
  target_size_mm: 100,
  /** Moves the image's clipping edge; negative: inwards. */
  mask_offset_mm: -1,
  /** The background stays when at least this share of the pixels is transparent already; 0: always remove it. */
  skip_rembg_alpha_percent: 10,
  simplify_tolerance_mm: 0.05,
  bezier_fit_tolerance_mm: 0.05,
  alpha_blur_mm: 0.3,
});

/** How cut lines are turned into polygons. */
export const defaultFlattenOption = () => ({
  type: 'convert_pdf_svg_flatten',
  hotfolder: '',
  tol_flat: 0.005,
  rdp_eps: 0.01,
  rdp_eps_curve: 0.003,
  min_seg: 0.03,
  decimals: 2,
  offset: 0.06,
});
