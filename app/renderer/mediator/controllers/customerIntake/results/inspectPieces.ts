/** What an inspection found, in a fixed order: what keeps a file from being printed comes first. */
import { aiCreatorVersion, aiFormatName } from '../../../../../shared/intake/aiFormat.ts';
import type { EarlierFile, InspectSummary, OrderPaperSummary } from '../../../../../shared/intake/jobSummaries.ts';
import { mmLength, paperDisplayName, paperLabel } from '../../../../../shared/intake/orderPaper.ts';
import { pageList, pctText, shortName } from '../../../../../shared/intake/textPieces.ts';
import { t, textOfCode } from '../../../../i18nRenderer.ts';
import { joined } from '../progress/jobTexts.ts';
import type { MendedFile } from './MendedFile.ts';
import { inBrackets, type Pieces, type ResultPiece, type ResultText, say, type Tone } from './ResultPiece.ts';

/**
 * An inspection may leave out any field, so the functions below give counts and lists a default
 * before they use them.
 */
type Found = Partial<InspectSummary>;

/**
 * What the window says of each field, in this order. None can be left out: the file would want somebody to have a look
 * and not say why. Null: another field's text has it, or there is nothing to say.
 */
const PIECES: {
  /**
   * A field newly added to `InspectSummary` fails type checking here until it has an entry.
   * `inspectPieces` walks the entries with `Object.values`, so the order they are written in is
   * the order of the lines told. An entry gives one piece, a list, or something falsy where there
   * is nothing to say.
   */
  readonly [Field in keyof InspectSummary]: ((found: Found, file: MendedFile) => Pieces | Pieces[number]) | null;
} = {
  level: verdictPieces,
  notPdf: ({ notPdf }) => notPdf && say(notPdf.zeroFilled ? 'zeroFilled' : 'notPdf', {}, 'lv-danger'),
  aiLegacy: ({ aiLegacy }) => aiLegacy && say('aiLegacy', {}, 'lv-danger'),
  aiNoPdf: ({ aiNoPdf }) => aiNoPdf && say('aiNoPdf', {}, 'lv-danger'),
  aiSuspect: ({ aiSuspect }) => aiSuspect && say('aiSuspect', {}, 'lv-caution'),
  // `structure` gets its own line just when no damaged pages were counted: 3 pages with
  // `structure` true gives one line, on the 3 pages.
  damagedPages: ({ damagedPages, structure }) =>
    count('damagedPages', damagedPages, 'lv-danger') || (structure && say('structure', {}, 'lv-danger')),
  structure: null,
  openFailed: ({ openFailed }) => openFailed && say('openFailed', {}, 'lv-danger'),
  pageCountMismatch: ({ pageCountMismatch }) => pageCountMismatch && say('pageCountMismatch', {}, 'lv-danger'),
  orphanRefs: ({ orphanRefs = 0 }) => orphanRefs > 0 && say('orphanRefs', {}, 'lv-caution'),
  // Held back while `orphanRefs` is above 0, so the harmless kind does not stand beside the
  // caution: 0 and 2 gives the muted line, 1 and 2 the caution alone.
  orphanRefsMinor: ({ orphanRefs = 0, orphanRefsMinor = 0 }) =>
    orphanRefs === 0 && orphanRefsMinor > 0 && say('orphanRefsMinor', {}, 'muted'),
  imagePages: imagePieces,
  imageGraded: null,
  missingImagePages: null,
  imageDamagePages: null,
  imageDamagePct: null,
  repaired: null,
  contentTail: ({ contentTail }) => count('contentTail', contentTail),
  imagesPartial: uncheckedImagesPiece,
  encrypted: (found, file) => found.encrypted && say(encryptionText(found, file)),
  type3Rgb: ({ type3Rgb }, { outlined }) => count(outlined ? 'type3RgbOutlined' : 'type3Rgb', type3Rgb),
  printerMarks: ({ printerMarks }) => printerMarks && say('printerMarks', {}, 'muted'),
  // Asks whether the field is there, not whether its count is above 0: with a count of 0 there is
  // still a caution, in the words `hiddenLayersText` picks.
  hiddenLayers: (found, file) =>
    found.hiddenLayers && say(hiddenLayersText(found, file), { count: found.hiddenLayers.count }, 'lv-caution'),
  aiPdfSibling: ({ aiPdfSibling }) => aiPdfSibling && say('aiPdfSibling', {}, 'muted'),
  illustrator: ({ illustrator }, file) => illustrator && illustratorPiece(illustrator, file),
  printAnnots: ({ printAnnots }) => count('printAnnots', printAnnots),
  printWidgets: ({ printWidgets }) => count('printWidgets', printWidgets),
  type3Fonts: ({ type3Fonts }, { outlined }) => count(outlined ? 'type3Outlined' : 'type3Fonts', type3Fonts),
  type3Shared: null,
  fonts: ({ fonts }) => count('fonts', fonts, null),
  // Errors win over mismatches: 1 error and 2 mismatches gives the danger line on 1 character, and
  // the mismatches are left out.
  typeErrors: ({ typeErrors, typeMismatch }) =>
    count('typeError', typeErrors, 'lv-danger') || count('typeMismatch', typeMismatch, null),
  typeMismatch: null,
  spotRisk: ({ spotRisk }) => spotRisk && say('spotRisk', {}, 'lv-caution'),
  sizes: ({ sizes, sizesLevel }) => count('sizes', sizes, sizesLevel === 'info' ? 'lv-info' : null),
  sizesLevel: null,
  orderPaper: ({ orderPaper }) => orderPaper && orderPaperPiece(orderPaper),
  sameFile: ({ sameFile }) => sameFile && sameFilePiece(sameFile),
  timeout: ({ timeout }) => timeout && say('inspectTimeout'),
  incomplete: ({ incomplete }) =>
    incomplete && say('inspectIncomplete', { phases: phaseNames(incomplete) }, 'lv-caution'),
  hidden: null,
  // Of the whole file, which `resultPieces` tells of.
  code: null,
  reason: null,
  final: null,
  reportPath: null,
};

/**
 * `flatMap` lets an entry answer with a list or a single piece, and the `?.` passes over the null
 * entries. The good verdict comes last, after whatever small things were found, while
 * `verdictPieces` puts a bad one first.
 */
export function inspectPieces(found: Found, file: MendedFile): Pieces {
  return [
    ...Object.values(PIECES).flatMap((pieceOf) => pieceOf?.(found, file)),
    (found.level === 'ok' || found.level === 'note') && { text: t('intakeJobs.level.ok') },
  ];
}

/** Nothing for a count of 0. */
function count(name: ResultText, count = 0, tone: Tone | null = 'lv-caution'): ResultPiece | false {
  // No tone has to be asked for with `null`, because `undefined` would bring in the default of
  // `lv-caution`. It is turned back into `undefined` here for `say`.
  return count > 0 && say(name, { count }, tone ?? undefined);
}

/**
 * `PIECES` takes this function by name while the module loads, which works because function
 * declarations are hoisted. As a `const` down here it would throw at that moment.
 */
function verdictPieces({ level }: Found): Pieces {
  if (level === 'danger') return [{ text: t('intakeJobs.level.danger'), tone: 'lv-danger' }];
  return [level === 'caution' && { text: t('intakeJobs.level.caution'), tone: 'lv-caution' }];
}

/**
 * Speaks for the six image and repair fields at once, since they decide together what is said.
 * Without `imageGraded` one line at most comes out: pages 2, 5, 9, 11 with `repaired` true tells
 * of the images and not of the repair.
 */
function imagePieces(found: Found): Pieces {
  const { imageGraded, imagePages = [], missingImagePages = [], imageDamagePages = [], repaired } = found;
  const { imageDamagePct: pct = 0 } = found;
  const repair = repaired && say('repaired', {}, 'lv-caution');
  // Earlier versions took damaged pictures for a part of the repaired structure.
  if (!imageGraded) return [imagePages.length > 0 ? damagedImages(imagePages) : repair];
  // Graded findings can stand side by side: missing images as danger, then damaged ones, then the
  // repair. A share of 0 counts as unknown and falls back to the wording without a percentage.
  return [
    missingImagePages.length > 0 && say('imageMissing', { pages: firstPages(missingImagePages) }, 'lv-danger'),
    imageDamagePages.length > 0 &&
      (pct > 0
        ? say('imageDamagedPct', { pages: firstPages(imageDamagePages), pct: pctText(pct) }, 'lv-caution')
        : damagedImages(imageDamagePages)),
    repair,
  ];
}

const damagedImages = (pages: readonly number[]) => say('imageDamaged', { pages: firstPages(pages) }, 'lv-caution');

/** "p2, 5, 9 …" */
function firstPages(pages: readonly number[]): string {
  // Pages 2, 5, 9, 11 give "p2, 5, 9 …", and up to three pages have no ellipsis. An empty list
  // would leave a bare "p", so callers check the length first.
  return `p${pages.slice(0, 3).join(', ')}${pages.length > 3 ? ' …' : ''}`;
}

/**
 * Says nothing once damaged images are listed, as `imagePieces` has the more pressing news then.
 */
function uncheckedImagesPiece({ imagePages = [], imagesPartial }: Found): ResultPiece | false {
  if (!imagesPartial || imagePages.length > 0) return false;
  const { checked, total, unsupported, notReached } = imagesPartial;
  // `count` is used for its wording and its silence at 0; its tone is dropped, because the whole
  // line is muted. With 1 unsupported and 2 not reached, both reasons follow the "7/10" after a
  // colon.
  const reasons = [count('imagesUnsupported', unsupported), count('imagesNotReached', notReached)];
  const why = reasons.flatMap((reason) => (reason ? reason.text : [])).join(', ');
  const { text } = say('imagesPartial', { checked, total });
  return { text: why ? `${text}: ${why}` : text, tone: 'muted' };
}

function encryptionText({ encrypted }: Found, file: MendedFile): ResultText {
  if (encrypted === 'open') return 'encryptedOpen';
  return file.hasMended('permissions_removed') ? 'encryptedEditFixed' : 'encryptedEdit';
}

/**
 * The order matters: a removal already done outranks the rest, then a count of 0 or none gets the
 * wording without a number, and just then does a PDF sibling change the text.
 */
function hiddenLayersText({ hiddenLayers, aiPdfSibling }: Found, file: MendedFile): ResultText {
  if (file.hasMended('hidden_layers_removed')) return 'hiddenLayersRemoved';
  if (!hiddenLayers?.count) return 'hiddenLayersComplex';
  return aiPdfSibling ? 'hiddenLayersNotSent' : 'hiddenLayers';
}

function illustratorPiece({ format, creator }: NonNullable<Found['illustrator']>, { jobs }: MendedFile): ResultPiece {
  const name = aiFormatName(format, t('intakeJobs.aiFormat.cc2020'));
  const version = aiCreatorVersion(creator);
  const parts = [name && say('aiFormatPart', { name }).text, version && say('aiCreatorPart', { version }).text];
  // The name from the download goes before the one from the inspection. With neither, the empty
  // name fails the test and the PDF wording is used.
  const isAi = /\.ai$/i.test((jobs.download ?? jobs.inspect)?.file ?? '');
  const { text } = say(isAi ? 'illustratorAi' : 'illustratorPdf');
  return { text: text + inBrackets(parts.filter(Boolean).join(', ')), tone: 'muted' };
}

function orderPaperPiece(ordered: OrderPaperSummary): ResultPiece {
  // A missing `scalePct` becomes 0, which like 100 gives no scaling text. 141 gives the
  // enlargement and anything between 0 and 100 the reduction.
  const { name, w, h, sides, status, level, scalePct = 0, ratioDiffers, partial, pages = [] } = ordered;
  if (status !== 'differ') {
    const size = `${mmLength(w)}×${mmLength(h)}`;
    const side = { double: 'intakeJobs.result.paperDouble', single: 'intakeJobs.result.paperSingle' } as const;
    const paper = name ? `${paperDisplayName(name)} ${size}` : size;
    return { text: joined(paper, sides && t(side[sides])), tone: 'muted' };
  }
  const { fileSize = '', fileW = 0, fileH = 0 } = ordered;
  const file = paperLabel({ name: fileSize, w: fileW, h: fileH });
  const text = (name: ResultText, values?: Readonly<Record<string, unknown>>) => say(name, values).text;
  return {
    text: joined(
      text('paperDiffer', { paper: paperLabel({ name, w, h }), file }),
      scalePct > 100 && text('paperScaleUp', { pct: scalePct }),
      scalePct > 0 && scalePct < 100 && text('paperScaleDown', { pct: scalePct }),
      ratioDiffers === true && text('paperRatio'),
      partial === true && (pages.length > 0 ? text('paperPages', { pages: pageList(pages) }) : text('paperSomePages')),
    ),
    tone: level === 'info' ? 'lv-info' : 'lv-caution',
  };
}

function sameFilePiece({ name, time, date, kind, where }: EarlierFile): ResultPiece {
  // The date is added just where the other file lies in another place: "3/1 15:04, parent folder"
  // with `where`, a plain "15:04" without it.
  const values = {
    time: where && date ? `${date} ${time}` : time,
    where: where && t(`intakeJobs.result.sameFileWhere.${where}`),
  };
  const received = kind === 'submitted' ? 'sameFileSubmitted' : 'sameFileReceived';
  const when = time
    ? say(where ? `${received}In` : received, values).text
    : where
      ? say('sameFileIn', values).text
      : '';
  // With neither time nor place `when` is empty, and `trimEnd` takes off the space the text would
  // leave at its end.
  return { text: say('sameFile', { name: shortName(name), when }).text.trimEnd(), tone: 'lv-caution' };
}

function phaseNames(phases: readonly string[]): string {
  return phases.map((phase) => textOfCode(`intakeJobs.phase.${phase}`, phase)).join(', ');
}
