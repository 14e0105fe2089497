/** How customers' files find the imposition that they need: each kind of binding has a folder of its own. */

export const AUTO_KINDS = ['perfect', 'saddle', 'spring', 'single'] as const;

export type AutoKind = (typeof AUTO_KINDS)[number];
/** "review": somebody has to look at the file; "none": it is not imposed. */
export type SendKind = AutoKind | 'review' | 'none';

const FOLDER_NAMES = {
  perfect: { ko: '무선', en: 'Perfect', ja: '無線綴じ' },
  saddle: { ko: '중철', en: 'Saddle', ja: '中綴じ' },
  spring: { ko: '스프링', en: 'Spiral', ja: 'スパイラル' },
  single: { ko: '낱장', en: 'Single', ja: '一枚物' },
  review: { ko: '_확인필요', en: '_Review', ja: '_要確認' },
  /** In each of the others: what has been imposed. */
  done: { ko: '처리됨', en: 'Done', ja: '処理済み' },
} as const;

export type AutoFolder = keyof typeof FOLDER_NAMES;

/** A folder is known by its name in any language. */
export function isAutoFolder(kind: AutoFolder, name: string): boolean {
  const given = name.normalize('NFC').toLowerCase();
  return Object.values(FOLDER_NAMES[kind]).some((known) => known.toLowerCase() === given);
}

export function autoFolderNameFor(kind: AutoFolder, language: string): string {
  const names: Readonly<Record<string, string>> = FOLDER_NAMES[kind];
  return names[language.slice(0, 2).toLowerCase()] ?? FOLDER_NAMES[kind].ko;
}

const LABEL_WORDS: Readonly<Record<AutoKind, readonly string[]>> = {
  perfect: ['무선', '無線', 'perfect bind'],
  saddle: ['중철', '中綴', 'saddle'],
  spring: ['스프링', 'スパイラル', 'spiral', 'spring', 'wire-o'],
  single: ['낱장', '一枚', 'single sheet'],
};

/** What a product's name says; null when it says nothing. */
export function kindFromLabel(label: string): AutoKind | 'review' | null {
  const words = label.normalize('NFC').toLowerCase();
  const [kind, ...others] = AUTO_KINDS.filter((each) => LABEL_WORDS[each].some((word) => words.includes(word)));
  return others.length > 0 ? 'review' : (kind ?? null);
}

/** Nobody can tell which file of a bundle belongs to which product: they have to agree. */
export function resolveSendKind(file: {
  productLabel: string;
  bundle: readonly string[];
  /** For files of which no product is known. */
  defaultKind: AutoKind | 'none';
}): SendKind {
  const products = file.bundle.map((item) => item.trim()).filter(Boolean);
  if (products.length === 0 && file.productLabel.trim()) products.push(file.productLabel);
  if (products.length === 0) return file.defaultKind;
  const kinds = new Set(products.map((product) => kindFromLabel(product) ?? 'none'));
  const [kind = 'none'] = kinds;
  return kinds.size === 1 ? kind : 'review';
}

/** What stands behind the full name of a PDF that a record lies beside. */
export const SIDECAR_SUFFIX = '.qk.json';

/** What imposition learns of a customer's file. It names neither the customer nor a folder. */
export interface ImposeSidecar {
  v: 1;
  kind: SendKind;
  product: string;
  intakeRef: { contentCode: string | null; submitId: string | null; orderKey: string | null };
  /** As the customer sent it: a mended copy has other bytes each time. */
  content: { sha256: string; size: number } | null;
  /** ISO time. */
  receivedAt: string;
}
