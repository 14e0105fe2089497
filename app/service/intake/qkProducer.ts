import { runtime } from '../../node/runtime.ts';

/** What the PDFs that intake makes name as their producer. */
export function qkProducer(): string {
  return `Moxtrel Bridge ${runtime().version}`.trim();
}
