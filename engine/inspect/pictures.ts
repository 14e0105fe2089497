/*
 * Collects the pictures of a document, has each checked for missing data and turns the results
 * into findings. The constructor gathers them from what the pages draw and from the resources of
 * the pages; `run` then starts the checks, several at a time, and notes each answer in the private
 * fields. `progress` and `findings` read those fields, so they tell the full result only after
 * `run`. When time runs out, the pictures that were not started remain as not reached.
 */
import type { DamagedImage, Finding, ImageCheck } from '../../app/shared/intake/inspectCommand.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { scanInThreads } from './checkJpeg.ts';
import { checkPicture } from './checkPicture.ts';
import type { DocumentUse } from './DocumentUse.ts';
import { pageList } from './findings.ts';
import { scanJpeg } from './JpegScanner.ts';
import type { FoundPage } from './pageTree.ts';
import type { PictureState } from './pictureState.ts';
import { steadyTime } from './steadyTime.ts';
import { filtersOf } from './unpack.ts';

/**
 * A picture or a mask. An empty `pages` means that no page is known to draw it.
 */
interface Picture {
  object: mupdf.PDFObject;
  /** Where it is drawn. */
  pages: number[];
}

/** What is checked at the same time, in bytes of packed data. */
const MOST_AT_ONCE = 48 * 1024 * 1024;
/**
 * Limits the number of checks, as many small pictures would never reach the limit in bytes.
 */
const MOST_CHECKS = 8;
/**
 * Measured against the packed size of all pictures together; below it, JPEG data is scanned in
 * this thread.
 */
const WORTH_THREADS = 20 * 1024 * 1024;

/**
 * Limits the list of pictures in one finding; its count and pages still cover all of them.
 */
const MOST_LISTED = 32;

/** Unpacks every picture to see whether it is whole. */
export class PictureCheck {
  readonly #pictures: Picture[];
  /**
   * Every picture with a grade, minor ones and unused ones included; `findings` sorts them.
   */
  readonly #damaged: { picture: Picture; state: PictureState & { grade: string } }[] = [];
  /**
   * How many pictures could not be checked, by the filter that prevented it.
   */
  readonly #unsupported: Record<string, number> = {};
  #checked = 0;
  #sampleReason: string | undefined;
  /**
   * False when some page was not read. Then an empty list of pages does not prove that a picture
   * is unused.
   */
  readonly #isUseKnown: boolean;

  constructor(pages: readonly FoundPage[], use: DocumentUse) {
    this.#pictures = picturesOf(pages, use);
    this.#isUseKnown = !use.incomplete.length;
  }

  get total(): number {
    return this.#pictures.length;
  }

  /** Starts none after `until`, as `steadyTime` tells it. */
  async run(until: number, onProgress: (done: number) => void): Promise<void> {
    const sizes = this.#pictures.map(({ object }) => object.get('Length').asNumber());
    const scan = sizes.reduce((sum, each) => sum + each, 0) > WORTH_THREADS ? scanInThreads() : scanJpeg;
    const running = new Set<Promise<void>>();
    let size = 0;
    for (const [at, picture] of this.#pictures.entries()) {
      const own = sizes[at]!;
      // Waits for a free place. The size counts only while something is running, so a picture of
      // 60 MiB waits until all others are done and then runs alone, instead of waiting forever.
      // With 30 MiB running, one of 20 MiB has to wait.
      while (running.size >= MOST_CHECKS || (running.size && size + own > MOST_AT_ONCE)) await Promise.race(running);
      // Asked after the wait, which may have used up the time.
      if (steadyTime() > until) break;
      size += own;
      // The answer is noted before the place is given back. `check` can be used in its own
      // callback because that runs later, when the promise has long been assigned.
      const check = checkPicture(picture.object, scan)
        .then((state) => this.#note(picture, state))
        .finally(() => {
          running.delete(check);
          size -= own;
        });
      running.add(check);
      onProgress(at);
    }
    // Checks that have begun are finished even after the time is up. One that fails makes the
    // whole run fail.
    await Promise.all(running);
  }

  /**
   * A picture with an unsupported filter counts as unchecked, not as checked, and only the first
   * reason is kept as a sample.
   */
  #note(picture: Picture, state: PictureState): void {
    if (state.unsupported) {
      this.#unsupported[state.unsupported] = (this.#unsupported[state.unsupported] ?? 0) + 1;
      this.#sampleReason ??= state.reason;
      return;
    }
    this.#checked++;
    if (state.grade) this.#damaged.push({ picture, state: { ...state, grade: state.grade } });
  }

  /** How far it is. */
  get progress(): ImageCheck {
    const unchecked = Object.values(this.#unsupported).reduce((sum, count) => sum + count, 0);
    // The three counts add up to the total: of 10 pictures with 6 checked and 1 unsupported, 3
    // were not reached.
    return {
      total: this.total,
      checked: this.#checked,
      unchecked,
      unsupported: this.#unsupported,
      not_reached: this.total - this.#checked - unchecked,
      ...(this.#sampleReason && { sample_reason: this.#sampleReason }),
    };
  }

  findings(): Finding[] {
    // As long as some pages are unread, a damaged picture without pages is treated as drawn, so
    // that its damage is not played down.
    const isDrawn = ({ picture }: { picture: Picture }) => picture.pages.length > 0 || !this.#isUseKnown;
    const drawn = this.#damaged.filter(isDrawn);
    const unused = this.#damaged.length - drawn.length;
    const graded = (...grades: string[]) => drawn.filter(({ state }) => grades.includes(state.grade));
    // Damage of unknown extent is reported together with partial damage.
    const [missing, partial, minor] = [graded('missing'), graded('partial', 'unknown'), graded('minor')];
    const pagesOf = (found: typeof drawn) => pageList(found.flatMap(({ picture }) => picture.pages)).pages;
    const described = (found: typeof drawn) => ({
      count: found.length,
      pages: pagesOf(found),
      images: found.slice(0, MOST_LISTED).map(({ picture, state }) => describe(picture, state)),
    });
    const findings: Finding[] = [];
    if (missing.length) findings.push({ code: 'image_missing', level: 'danger', ...described(missing) });
    if (partial.length) {
      // Pictures of unknown extent count as 0 here. If there are no others, `most` is 0, and
      // spreading 0 adds no field to the finding.
      const most = Math.max(...partial.map(({ state }) => state.missing ?? 0));
      const max = most && { max_missing_pct: most };
      findings.push({ code: 'image_damage', level: 'caution', ...described(partial), ...max });
    }
    if (minor.length) {
      findings.push({ code: 'image_damage_minor', level: 'info', count: minor.length, pages: pagesOf(minor) });
    }
    if (unused) findings.push({ code: 'image_damage_unused', level: 'info', count: unused });
    return findings;
  }
}

/**
 * Names the last filter, the one closest to the pixels: `DCTDecode` for a JPEG that is packed once
 * more. A picture without pages gets here only when the use is not fully known.
 */
function describe({ object, pages }: Picture, { grade, missing }: PictureState): DamagedImage {
  return {
    obj: `${object.asIndirect()} 0`,
    filter: filtersOf(object).at(-1) ?? 'none',
    grade: grade as DamagedImage['grade'],
    ...(missing !== undefined && { missing_pct: missing }),
    pages: pageList(pages).pages,
    use: pages.length ? 'drawn' : 'unknown',
  };
}

/** Those that pages draw, with their masks, and those that are only at hand. */
function picturesOf(pages: readonly FoundPage[], use: DocumentUse): Picture[] {
  const found = new Map<number, Picture>();
  // The first entry for a number stays, and it is set before its masks are followed, so masks that
  // refer to each other come to an end. A `Mask` that is a list of colours is no stream and is
  // passed over.
  const add = (object: mupdf.PDFObject, drawnOn: number[]) => {
    const number = object.asIndirect();
    if (!object.isStream() || found.has(number)) return;
    found.set(number, { object, pages: drawnOn });
    for (const key of ['SMask', 'Mask']) add(object.get(key), drawnOn);
  };
  // Any page that could be loaded leads to the document; without one there are no pictures.
  const pdf = pages.find(({ object }) => object)?.object?._doc;
  // Drawn pictures go first, so that the search through the resources cannot enter them without
  // their pages.
  for (const [number, drawnOn] of use.pictures) if (pdf) add(pdf.newIndirect(number), drawnOn);
  const seen = new Set<number>();
  for (const { object: page } of pages) {
    const resources = page?.getInheritable('Resources');
    // Resources shared by many pages are gone through once. Those written directly into a page
    // have no number to remember and are looked at each time.
    if (!resources?.isDictionary() || seen.has(resources.asIndirect())) continue;
    if (resources.isIndirect()) seen.add(resources.asIndirect());
    for (const object of entriesOf(resources.get('XObject'))) {
      if (object.isStream() && object.get('Subtype').asName() === 'Image') add(object, []);
    }
  }
  return [...found.values()];
}
