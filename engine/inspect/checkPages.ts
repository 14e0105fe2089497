/*
 * Turns what was gathered about the pages into findings and facts. The three checks don't depend
 * on each other and change nothing: each reads the DocumentUse, which must be filled before, and
 * returns a PhaseResult. Only the check for missing pages also needs the list of pages.
 */
import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import type { DocumentUse } from './DocumentUse.ts';
import { pageList } from './findings.ts';
import type { FoundPage } from './pageTree.ts';
import type { PhaseResult } from './phases.ts';

/** Pages that are not there, or whose content is damaged. */
export function checkPages(pages: readonly FoundPage[], use: DocumentUse): PhaseResult {
  const absent = pages.filter(({ object }) => !object).map(({ number }) => number);
  const findings: Finding[] = [];
  if (absent.length || use.damaged.length) {
    // With page 7 absent and page 3 damaged, pages is [3, 7] and content_pages is [3]. The cause
    // is given as content only when no page is absent.
    findings.push({
      code: 'page_load_failed',
      level: 'danger',
      pages: [...absent, ...use.damaged].sort((a, b) => a - b),
      ...(!absent.length && { cause: 'content' }),
      ...(use.damaged.length && { content_pages: use.damaged, damage: [...use.damage] }),
    });
  }
  if (use.tailCut.length) findings.push({ code: 'content_tail_cut', level: 'caution', pages: use.tailCut });
  return { findings, isIncomplete: use.incomplete.length > 0 };
}

/** Text for searching that lies under a scanned page. */
export function checkHiddenText(use: DocumentUse, sampled_pages: number): PhaseResult {
  const pages_with_invisible_text = pageList(use.withUnseenText).pages;
  const found = pages_with_invisible_text.length > 0;
  // Several fonts may share a name, so each name is listed once.
  const fonts = [...use.fonts].filter(([, { isUnseen }]) => isUnseen).map(([{ name }]) => name);
  return {
    findings: found ? [{ code: 'hidden_text', level: 'info' }] : [],
    facts: { hidden_text: { found, sampled_pages, pages_with_invisible_text, ocr_fonts: [...new Set(fonts)] } },
  };
}

/** What is switched off when the document is printed. Some presses print it all the same. */
export function checkHiddenLayers({ hiddenLayers, withHiddenLayers }: DocumentUse): PhaseResult {
  if (!hiddenLayers.size) return {};
  const layers = [...hiddenLayers.keys()];
  // The entries pass through a Map, so a layer that is reached through several rules counts once,
  // while two layers with the same name but different keys count twice.
  const names = [...new Map(layers.flatMap((layer) => [...layer.names])).values()];
  return {
    findings: [
      {
        code: 'hidden_layer_content',
        level: 'caution',
        count: names.length,
        layers: names.slice(0, MOST_NAMES),
        uses: [...hiddenLayers.values()].reduce((sum, uses) => sum + uses, 0),
        complex: layers.some(({ isComplex }) => isComplex),
        ...pageList(withHiddenLayers),
      },
    ],
  };
}

const MOST_NAMES = 20;
