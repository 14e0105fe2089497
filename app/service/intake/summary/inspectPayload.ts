/*
 * Builds the summary of one inspected file from its record, copying values by name through shape
 * checks that turn a misfit into null, a default or an absent key. The order of work matters: the
 * facts are gathered first, forbidden words are then taken out of them in place, ids and version
 * are put around them, and shrinking comes last because it measures the whole payload. Results of
 * an inspection that failed carry an error code instead of structure and font details. The totals
 * for a mended copy count a stage only when the record's final part lists it as applied.
 */
import { PRINT_COPY_STATES } from '../report/printCopyItem.ts';
import { cleanFinding, cleanRows } from './findingsToSend.ts';
import { forbiddenTokens, scrubForbidden } from './privateWords.ts';
import type { ResendReason } from './sendReasons.ts';
import {
  build,
  code,
  count,
  type Fields,
  fields,
  list,
  number,
  numbersOnly,
  present,
  shortText,
  term,
} from './shapes.ts';
import { shrink } from './shrink.ts';
import {
  archiveToSend,
  fontfixToSend,
  normToSend,
  outlineToSend,
  spotsToSend,
  structureToSend,
  timingToSend,
} from './stagesToSend.ts';

const PAYLOAD_VERSION = 1;

export interface Sender {
  qkId: string;
  qkVersion: string | null;
  qkBuild: string | null;
  /** The folder below which customers' folders lie. */
  intakeRoot: string | null;
  resendReason: ResendReason | null;
}

/**
 * What the web service learns of an inspected file: numbers and codes. Every field is made here by name; nothing of the
 * record goes out because it happens to stand there. `dropped` says where private words had to be taken out.
 */
export function buildInspectPayload(
  record: Fields,
  { qkId, qkVersion, qkBuild, intakeRoot, resendReason }: Sender,
): { payload: Record<string, unknown>; dropped: string[] } {
  // A record without these parts gives empty maps, so the lookups below yield nulls and defaults
  // instead of throwing.
  const source = fields(record['source']) ?? {};
  const result = fields(record['result']) ?? {};
  const sibling = fields(record['ai_pdf_sibling']);
  // A stage that did not run stays in the facts as null where it is set directly, but its key is
  // missing where present() or a conditional spread adds it. A sibling with a count of 0 or no
  // usable count is sent as true, so its existence is not lost.
  const facts: Record<string, unknown> = {
    qk_version: term(qkVersion),
    qk_build: build(qkBuild),
    engine_versions: engineVersions(fields(result['info'])?.['engine']),
    channel: ['order', 'pin'].find((channel) => channel === source['channel']) ?? null,
    product_label: shortText(source['product_label'], 255) ?? '',
    result: resultToSend(result),
    fontfix: fontfixToSend(record['fontfix']),
    spot2cmyk: spotsToSend(record['spot2cmyk']),
    structure_fix: structureToSend(record['structurefix'], isInFinal(record, 'structfix')),
    timing: timingToSend(record['timing']),
    ...mended(record, result),
    print_copy: PRINT_COPY_STATES.find((state) => state === record['print_copy']) ?? 'off',
    ...(sibling && { ai_pdf_sibling: count(sibling['count']) || true }),
    ...present({
      print_normalize: normToSend(record['print_normalize']),
      archive: archiveToSend(record['archive']),
      outline: outlineToSend(record['outline']),
    }),
    ...present({ resend_reason: resendReason }),
  };
  // Changes the facts in place and returns the places of what it removed, written from the facts
  // as root, such as "$.product_label". The ids are added afterwards and do not pass through it.
  const dropped = scrubForbidden(facts, forbiddenTokens(record, intakeRoot));
  // Scrubbing deletes the whole key when the label is refused; this puts an empty text back so
  // that the key is there in every payload.
  facts['product_label'] ??= '';
  const payload = {
    v: PAYLOAD_VERSION,
    qk_id: qkId,
    content_code: String(source['content_code'] ?? ''),
    submit_id: source['submit_id'] ? String(source['submit_id']) : null,
    inspected_at: typeof record['inspected_at'] === 'string' ? record['inspected_at'] : null,
    ...facts,
  };
  // Must follow the assembly, since the size limit applies to the ids and the facts together. It
  // changes the payload itself and returns nothing.
  shrink(payload);
  return { payload, dropped };
}

/**
 * Null when no reader has a usable version, so a map full of nulls is not sent. If one is known,
 * the others stay beside it as null.
 */
function engineVersions(value: unknown) {
  const engine = fields(value);
  if (!engine) return null;
  const readers = ['moxtrel_tool', 'pikepdf', 'qpdf', 'pypdfium2', 'pdfium'].map((key) => [key, term(engine[key])]);
  const versions = { ...Object.fromEntries(readers), moxtrel_tool_build: build(engine['moxtrel_tool_build']) };
  return Object.values(versions).some((version) => version !== null) ? versions : null;
}

function resultToSend(result: Fields) {
  const info = fields(result['info']) ?? {};
  // Anything but a literal true is a failure: the level becomes "failed", an error code is added,
  // and the details from inspectedToSend are left out.
  const ok = result['ok'] === true;
  const phases = numbersOnly(info['phases_ms']);
  return {
    ok,
    level: inspectLevelOf(result),
    verdict: code(result['verdict']),
    page_count: count(info['pages']) ?? count(info['pdfium_pages']),
    pdfium_pages: count(info['pdfium_pages']),
    file_size: count(info['file_size']),
    elapsed_ms: count(info['elapsed_ms']),
    timed_out: Boolean(result['timed_out']),
    ...(!ok && { error_code: code(result['error']) ?? 'error' }),
    ...(result['partial'] ? { partial: true, stage: code(result['stage']) } : {}),
    ...(Object.keys(phases).length > 0 && { phases_ms: phases }),
    findings: list(result['findings']).map(cleanFinding).filter(Boolean),
    ...(ok && inspectedToSend(result)),
  };
}

/** A verdict that nobody knows wants a look. */
function inspectLevelOf(result: Fields): string {
  // Failure goes before the verdict, so a failed result that still holds the verdict "ok" is sent
  // as "failed".
  if (result['ok'] !== true) return 'failed';
  // "note" is sent as "info". A missing or unfamiliar verdict matches none of the four levels and
  // ends as "caution".
  const verdict = result['verdict'] === 'note' ? 'info' : result['verdict'];
  return ['ok', 'info', 'caution', 'danger'].find((level) => level === verdict) ?? 'caution';
}

function inspectedToSend(result: Fields) {
  const structure = fields(result['structure']) ?? {};
  const images = imagesToSend(structure['images']);
  const fonts = list(result['fonts']).map(fields);
  // Compares strictly with true or false, so a font that lacks the flag is not counted. Of three
  // fonts with embedded false, true and absent, total is 3 and not_embedded is 1.
  const having = (field: string, value: boolean) => fonts.filter((font) => font?.[field] === value).length;
  const sizes = fields(result['page_sizes']);
  const hidden = fields(result['hidden_text']);
  return {
    structure: {
      deep_check: code(structure['deep_check']),
      open_warnings: count(structure['open_warnings']) ?? 0,
      benign_repairs: count(structure['benign_repairs']) ?? 0,
      ...(Object.keys(images).length > 0 && { images }),
    },
    fonts: {
      total: fonts.length,
      not_embedded: having('embedded', false),
      identity: having('identity', true),
      no_to_unicode: having('to_unicode', false),
    },
    ...(sizes && {
      page_sizes: { ...numbersOnly(sizes), ...(Array.isArray(sizes['top']) && { top: cleanRows(sizes['top']) }) },
    }),
    ...(hidden && {
      hidden_text: {
        found: Boolean(hidden['found']),
        sampled_pages: count(hidden['sampled_pages']) ?? 0,
        pages_with_invisible_text: list(hidden['pages_with_invisible_text']).length,
        ocr_fonts: list(hidden['ocr_fonts']).length,
      },
    }),
  };
}

function imagesToSend(value: unknown) {
  const images = fields(value);
  if (!images) return {};
  // Takes bytes out of the numbers. The nested map of unsupported kinds is no number either, so
  // numbersOnly drops it and it is checked separately below.
  const { bytes: _, ...numbers } = numbersOnly(images);
  const kinds = Object.entries(fields(images['unsupported']) ?? {});
  const unsupported = kinds.filter(([kind, each]) => term(kind) && number(each) !== null);
  return {
    ...numbers,
    ...(unsupported.length > 0 && { unsupported: Object.fromEntries(unsupported) }),
    ...present({ sample_reason: code(images['sample_reason']) }),
  };
}

/**
 * False as well when the record has no final part or no list of applied stages.
 */
function isInFinal(record: Fields, stage: string): boolean {
  return list(fields(record['final'])?.['applied']).includes(stage);
}

/** What the fixed copy has been freed of. */
function mended(record: Fields, result: Fields) {
  const structure = fields(record['structurefix']);
  // A copy that was made but not taken into the final file mends nothing there. The actions then
  // stay empty, and every sum below is 0 and every flag false.
  const isDone = structure?.['status'] === 'created' && isInFinal(record, 'structfix');
  const actions = isDone ? list(structure['actions']).map(fields) : [];
  // Adds up one field over all actions of a kind: two merges of crop marks with counts 2 and 3
  // give 5. An action without a usable count adds 0.
  const sum = (kind: string, field = 'count') =>
    actions.reduce((all, action) => all + (action?.['kind'] === kind ? (count(action[field]) ?? 0) : 0), 0);
  return {
    perm_removed: actions.some((action) => action?.['kind'] === 'permissions_removed'),
    type3_unshared: sum('type3_unshared'),
    cropmarks_merged: sum('cropmarks_merged'),
    annots_flattened: sum('annots_flattened'),
    type3_outlined: sum('type3_outlined'),
    ai_private_removed: sum('ai_private_removed', 'bytes'),
    hidden_layers_removed: sum('hidden_layers_removed'),
    type3_rgb_fixed: lettersRecoloured(
      record,
      result,
      actions.some((action) => action?.['kind'] === 'type3_outlined'),
    ),
  };
}

/** Counted in places of the text, also where the letters were drawings before their colour changed. */
function lettersRecoloured(record: Fields, result: Fields, areOutlined: boolean): number {
  const colours = fields(record['spot2cmyk']);
  const letters = fields(colours?.['type3_rgb']);
  // Both the letters' own fix and the stage around it must have succeeded, and the stage must be
  // in the final file; otherwise the answer is 0.
  if (letters?.['status'] !== 'applied' || colours?.['status'] !== 'created') return 0;
  if (!isInFinal(record, 'spot2cmyk')) return 0;
  const finding = list(result['findings'])
    .map(fields)
    .find((each) => each?.['code'] === 'type3_rgb_text');
  // The finding's count is used only if the letters were outlined and none is left unfixed. With
  // 12 places found and 3 fixed, that gives 12; with one unfixed, the answer is 3. A missing or
  // zero count in the finding also falls back to the fixed number.
  const found = areOutlined && !letters['unfixed'] ? count(finding?.['count']) : null;
  return found || (count(letters['fixed']) ?? 0);
}
