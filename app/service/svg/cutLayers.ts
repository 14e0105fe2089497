import { messageOf } from '../../shared/errors.ts';
import { resolveCutNames } from '../../shared/sticker/stickerCutNames.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { optionsOfProduct } from '../settings/optionsOfProduct.ts';

const log = createLogger('SvgService');

/** What the user calls the layers and inks in which finished PDFs of a product hold their cut lines. */
export async function cutLayerNames(productType: 'keyring' | 'sticker'): Promise<string[]> {
  const { layerNames, layerName } = (await optionsOfProduct(productType)).spotColorOption;
  if (productType === 'keyring') return layerNames ?? [layerName || '칼선'];
  // Where the settings of stickers name no layers, those of free-form parts count.
  const names = layerNames ?? (await cutLayerNames('keyring'));
  return [...new Set([...names, await dieCutName()])];
}

/** Other programs draw the die-cut under the name that the cutter at hand asks for: the one of our own output. */
async function dieCutName(): Promise<string> {
  const settings = serviceRegistry.get('settings')?.loadSettings('sticker_nesting_options');
  const record = await settings?.catch((error: unknown) => log.warn(`No die-cut name: ${messageOf(error)}`));
  return resolveCutNames(record || null).die;
}
