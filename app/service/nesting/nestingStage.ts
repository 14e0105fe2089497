import { existsSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type { QueuedPartRow } from '../../shared/jobs.ts';
import type { NotificationName, Notifications } from '../../shared/mediator/events.ts';
import { groupItems, type NestItem } from '../../shared/nest/groupedItems.ts';
import type { DeliveredNesting, NestingResult } from '../../shared/nest/nestingResult.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { startHotFolder } from '../hotfolder/hotFolderStage.ts';
import { NestingComplete } from './NestingComplete.ts';
import { NestingService } from './NestingService.ts';

/**
 * Starts the whole road from the hot folder to the delivered sheet, as the application does, but without its window:
 * for tests and measurements with the real engine.
 */
export async function startNestingRoad(...given: Parameters<typeof startHotFolder>) {
  const { services, stop } = await startHotFolder(...given);
  const forStickers = given[1] === 'hotfolder-sticker';
  const context = { serviceMediator, logger: { ...console, log: () => undefined, info: () => undefined } };
  const confirmation = new NestingComplete(context);
  serviceMediator.addService('nesting', new NestingService(context));
  serviceMediator.addService('nestingComplete', confirmation);
  await confirmation.start();
  await services.startInit.init();

  return {
    services,
    stop,
    /** The waiting parts, once so many are ready to be nested. */
    async readyParts(count: number): Promise<QueuedPartRow[]> {
      for (;;) {
        const { startInit } = services;
        const rows = await (forStickers ? startInit.getStickerQueuedThumb() : startInit.getQueuedThumb());
        // Stickers are listed as ready from the first.
        const isReady = ({ ready, paths }: QueuedPartRow) => ready && existsSync(paths.svg_flattened);
        if (rows.length >= count && rows.every(isReady)) return rows;
        await pause(50);
      }
    },
    nest(items: readonly NestItem[], productType = 'keyring'): Promise<NestingResult> {
      const result = eventOrError('NestingComplete');
      serviceMediator.notification('NEST.START_NESTING', { groupedItems: groupItems(items), productType });
      return result;
    },
    /** Accepts a sheet as the completion window does. */
    confirm({ qkOutput, ...result }: NestingResult): Promise<DeliveredNesting> {
      const forSticker = result.productType === 'sticker';
      const delivered = eventOrError(forSticker ? 'NestingStickerConfirmed' : 'NestingConfirmed');
      serviceMediator.notification(
        forSticker ? 'NEST.NESTING_STICKER_COMPLETE_CONFIRMED' : 'NEST.NESTING_COMPLETE_CONFIRMED',
        { ...result, outputHint: qkOutput?.outputHint ?? null },
      );
      return delivered;
    },
  };
}

function eventOrError<Name extends NotificationName>(name: Name): Promise<Notifications[Name]> {
  return new Promise((resolve, reject) => {
    const end = [
      serviceMediator.addObserver(name, null, ((data: Notifications[Name]) => settle(() => resolve(data))) as never),
      serviceMediator.addObserver('NestingError', null, ({ error }) => settle(() => reject(new Error(error)))),
    ];
    const settle = (settled: () => void) => {
      for (const stop of end) stop();
      settled();
    };
  });
}
