import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type {
  Finding,
  ImageCheck,
  Inspection,
  InspectionInfo,
  InspectPhase,
  ReportedPhase,
  StructureCheck,
} from '../../app/shared/intake/inspectCommand.ts';
import type { SecondOpinion } from '../pdf/pdfium.ts';
import { openFailed, verdictOf } from './findings.ts';
import { checkSizes, countSizes, groupPages, inMillimetres } from './pageSizes.ts';
import type { Facts, PhaseResult } from './phases.ts';

/** In the order in which the report names them. */
const REPORTED: readonly ReportedPhase[] = [
  'page_count',
  'page_sizes',
  'content_streams',
  'fonts',
  'font_types',
  'type3_shared',
  'type3_rgb',
  'hidden_text',
  'spots',
  'hidden_layers',
  'printer_marks',
  'print_annots',
  'diagnostics',
  'page_refs',
  'ai_native',
  'images',
];

const NO_IMAGES: ImageCheck = { total: 0, checked: 0, unchecked: 0, unsupported: {}, not_reached: 0 };

/** Puts together what the phases of an inspection and the second reader find out. */
export class InspectionReport {
  readonly #started = performance.now();
  readonly #fileSize: number;
  readonly #results = new Map<InspectPhase, PhaseResult>();
  readonly #durations: InspectionInfo['phases_ms'] = {};
  #second: SecondOpinion | undefined;

  constructor(fileSize: number) {
    this.#fileSize = fileSize;
  }

  /** What a phase says that was begun once more takes the place of what it said before. */
  add(phase: InspectPhase, result: PhaseResult, ms: number): void {
    this.#results.set(phase, result);
    this.#durations[phase] = ms;
  }

  /** The first reader has come to grief in this phase. */
  leaveOut(phase: InspectPhase): void {
    this.#results.set(phase, { isIncomplete: true });
  }

  addSecondOpinion(opinion: SecondOpinion | undefined): void {
    this.#second = opinion;
  }

  /** Of a file about which nothing more can be found out. */
  unreadable(finding: Finding): Inspection {
    return { verdict: verdictOf([finding]), findings: [finding], info: this.#info({}) };
  }

  partial(stage: NonNullable<Inspection['stage']>): Inspection {
    const findings =
      stage === 'before_deep' ? this.#judge(REPORTED.filter((phase) => phase !== 'images')) : this.#findings();
    return { ...this.#putTogether(findings), partial: true, stage };
  }

  result(): Inspection {
    return this.#putTogether(this.#judge(REPORTED));
  }

  /** What both readers have found so far, and which of these phases they have not completed. */
  #judge(phases: readonly ReportedPhase[]): Finding[] {
    const findings = this.#findings();
    const { pages } = this.#facts();
    const second = this.#second;
    if (second && 'fault' in second) {
      // Both ask for a password, or both cannot read it: then the first has said so.
      if (second.fault === 'unreadable' && !findings.some(isUnreadable))
        findings.push(openFailed('열 수 없음', 'pdfium'));
    } else if (second) {
      if (pages && pages !== second.pages) {
        findings.push({ code: 'page_count_mismatch', level: 'danger', qpdf: pages, pdfium: second.pages });
      }
      // It is not the file when only one of our readers fails.
      const failed = second.pages > 0 ? findings.findIndex(({ code }) => code === 'open_failed') : -1;
      if (failed >= 0) findings.splice(failed, 1);
    }
    const incomplete = findings.some(isUnreadable) ? [] : phases.filter((phase) => this.#isIncomplete(phase));
    if (incomplete.length) findings.push({ code: 'inspect_incomplete', level: 'caution', phases: incomplete });
    return findings;
  }

  #isIncomplete(phase: ReportedPhase): boolean {
    if (phase === 'page_count') return !this.#facts().pages || !this.#second || !('pages' in this.#second);
    return this.#results.get(phase)?.isIncomplete ?? !this.#results.has(phase);
  }

  #findings(): Finding[] {
    const found = [...this.#results.values()].flatMap(({ findings = [] }) => findings);
    return this.#results.has('page_sizes') ? found : [...found, ...checkSizes(countSizes(this.#secondSizes()))];
  }

  #putTogether(findings: Finding[]): Inspection {
    const { structure, pages, ...facts } = this.#facts();
    return {
      verdict: verdictOf(findings),
      findings,
      info: this.#info({ ...(pages !== undefined && { pages }) }),
      ...(pages && { structure: { ...UNCHECKED, ...structure } }),
      ...facts,
    };
  }

  #facts(): Facts {
    const facts: Facts = {};
    for (const { facts: more = {} } of this.#results.values()) {
      Object.assign(facts, more, { structure: { ...facts.structure, ...more.structure } });
    }
    const boxes = this.#secondSizes();
    return facts.page_boxes || !boxes.pages ? facts : { ...facts, page_boxes: boxes, page_sizes: countSizes(boxes) };
  }

  /** Only files that are too large for the first reader have them. */
  #secondSizes() {
    const sizes = this.#second && 'sizes' in this.#second ? this.#second.sizes : [];
    return groupPages(
      sizes.map(([width, height], at) => ({
        page: at + 1,
        w: inMillimetres(width),
        h: inMillimetres(height),
        trim: false,
      })),
    );
  }

  #info(more: { pages?: number }): InspectionInfo {
    return {
      ...more,
      ...(this.#second && 'pages' in this.#second && { pdfium_pages: this.#second.pages }),
      file_size: this.#fileSize,
      elapsed_ms: Math.round(performance.now() - this.#started),
      phases_ms: this.#durations,
      engine: ENGINE,
    };
  }
}

const UNCHECKED: StructureCheck = { deep_check: 'skipped', open_warnings: 0, benign_repairs: 0, images: NO_IMAGES };

const isUnreadable = (finding: Finding) =>
  finding.code === 'open_failed' || (finding.code === 'encrypted' && finding.kind === 'open');

const ENGINE = readVersions();

export function readVersions(): InspectionInfo['engine'] {
  const file = fileURLToPath(new URL('./build_info.json', import.meta.url));
  const {
    version = null,
    pdfium = null,
    build = null,
  } = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  return { moxtrel_tool: version, pdfium, moxtrel_tool_build: build };
}
