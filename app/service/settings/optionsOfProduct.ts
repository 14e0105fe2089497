import { messageOf } from '../../shared/errors.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { type NestingConfig, type NestingKey, productOptions } from './nestingOptions.ts';

const log = createLogger('Settings');

/** What the records held when they could last be read. */
const known = new Map<NestingKey, NestingOptionsRecord | null>();

/**
 * The options of a product at this moment, whichever product is on the screen. Where they cannot be read, the work goes
 * on with those that the product had.
 */
export async function optionsOfProduct(productType = ''): Promise<NestingConfig> {
  const key = productType.toLowerCase() === 'sticker' ? 'sticker_nesting_options' : 'nesting_options';
  try {
    known.set(key, (await serviceRegistry.get('settings')?.loadSettings(key)) ?? null);
  } catch (error) {
    log.warn(`${key}: ${messageOf(error)}`);
  }
  return productOptions(key, known.get(key) ?? null);
}
