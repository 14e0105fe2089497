/*
 * Writes a sample book within failWithCode and answers with what writeSampleBook returns.
 */
import { failWithCode } from '../impose/failWithCode.ts';
import { writeSampleBook } from '../impose/writeSampleBook.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'impose_sample'> = async (book) => failWithCode(() => ({ output: writeSampleBook(book) }));
