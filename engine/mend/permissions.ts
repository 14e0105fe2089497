import type { StructureAction } from '../../app/shared/intake/fixCommands.ts';
import type * as mupdf from '../pdf/mupdf.ts';

/** A document that opens without a password is written without its restrictions whatever else is mended. */
export function removePermissions(pdf: mupdf.PDFDocument): StructureAction[] {
  if (!pdf.getTrailer().get('Encrypt').isDictionary()) return [];
  return [{ fix: 'permissions', kind: 'permissions_removed', count: 1 }];
}
