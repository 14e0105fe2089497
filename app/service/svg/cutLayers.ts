import type { CutLineSearch } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import { resolveCutNames } from '../../shared/sticker/stickerCutNames.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { optionsOfProduct } from '../settings/optionsOfProduct.ts';

const log = createLogger('SvgService');

export type CutLayerNames = Pick<CutLineSearch, 'layer' | 'spot_name' | 'kiss_name'>;

/** What the user calls the layers and inks in which finished PDFs of a product hold their cut lines. */
export async function cutLayerNames(productType: 'keyring' | 'sticker'): Promise<CutLayerNames> {
  const freeform = (await optionsOfProduct('keyring')).spotColorOption;
  const { layerName, layerNames = [layerName || '칼선'], spotName } = freeform;
  if (productType === 'keyring') return { layer: layerNames.join(','), spot_name: spotName };
  // Other programs draw the die-cut under the name that the cutter at hand asks for: the one of our own output.
  const { die, kiss } = await stickerCutNames();
  // Where the settings of stickers name no layers, those of free-form parts count.
  const own = (await optionsOfProduct('sticker')).spotColorOption.layerNames ?? layerNames;
  const names = new Set([...own, die]);
  return { layer: [...names].join(','), ...(kiss !== die && { kiss_name: kiss }) };
}

async function stickerCutNames() {
  const settings = serviceRegistry.get('settings')?.loadSettings('sticker_nesting_options');
  const record = await settings?.catch((error: unknown) => log.warn(`No die-cut name: ${messageOf(error)}`));
  return resolveCutNames(record || null);
}
