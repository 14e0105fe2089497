import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { type NestingConfig, productOptions } from './nestingOptions.ts';

const log = createLogger('Settings');

/**
 * The options of a product at this moment, whichever product is on the screen. Where none are saved or they cannot be
 * read, the work goes on with those in use.
 */
export async function optionsOfProduct(productType = ''): Promise<NestingConfig> {
  const key = productType.toLowerCase() === 'sticker' ? 'sticker_nesting_options' : 'nesting_options';
  try {
    const record = await serviceRegistry.get('settings')?.loadSettings(key);
    if (record) return productOptions(key, record);
  } catch (error) {
    log.warn(`${key}: ${messageOf(error)}`);
  }
  const { perMM, nestOptions, spotColorOption, whiteUnderOption, cutLineOption, nestingOutputPath } = config;
  const inUse = { perMM, nestOptions, spotColorOption, whiteUnderOption, cutLineOption };
  return structuredClone({ ...inUse, ...(nestingOutputPath && { nestingOutputPath }) });
}
