/**
 * A design that a customer sends twice, as a PDF and as an Illustrator file of the same name, is printed once: from the
 * PDF. Names are compared as the customer gave them.
 */

/** Null for an empty name. */
function siblingKey(name: string): { stem: string; ext: string } | null {
  const plain = name
    .normalize('NFC')
    .replace(/^.*[/\\]/s, '')
    .trim()
    .toLowerCase();
  if (!plain) return null;
  const [, stem = plain, ext = ''] = /^(.+)\.([^.]{1,10})$/s.exec(plain) ?? [];
  return { stem, ext };
}

/** The PDF among those files that has the name of an Illustrator file. */
export function findPdfSibling<File extends { orig: string }>(aiName: string, files: readonly File[]): File | null {
  const own = siblingKey(aiName);
  if (own?.ext !== 'ai') return null;
  return (
    files.find(({ orig }) => {
      const key = siblingKey(orig);
      return key?.ext === 'pdf' && key.stem === own.stem;
    }) ?? null
  );
}

/** A file of a submission, as far as this computer knows it. */
export interface SubmissionFile {
  orig: string;
  /** The web service's id of the file. */
  code: string | null;
  zip: boolean;
  /** False for an archive that is still being unpacked: nobody knows yet what is in it. */
  settled: boolean;
}

/** Whether all files that the web service has of a submission are known here; `self` is the archive just looked into. */
export function submissionKnown(
  codes: readonly string[],
  files: readonly SubmissionFile[],
  self: string | null = null,
) {
  const all = codes.filter(Boolean);
  const missing = all.filter((code) => !files.some((file) => file.code === code)).length;
  const unsettled = all.filter(
    (code) => code !== self && files.some((file) => file.code === code && file.zip && !file.settled),
  ).length;
  return { known: missing + unsettled === 0, missing, unsettled };
}
