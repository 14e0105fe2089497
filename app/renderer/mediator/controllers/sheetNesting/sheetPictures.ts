import { localFileAddress } from '../../../../shared/address.ts';
import type { SheetJobRow } from '../../../../shared/jobs.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';

const RETRIES = 10;
const RETRY_PAUSE_MS = 2000;

export function pictureAddress({ job_id, folder_path }: SheetJobRow): string {
  return localFileAddress(joinPath(folder_path, 'derived', 'thumbs', `${job_id}.png`));
}

/** Fills the place of a row's picture. It may still be in the making, and it may never come. */
export async function showPicture(place: HTMLElement, job: SheetJobRow): Promise<void> {
  const waiting = place.querySelector('img')!;
  if (waiting.naturalWidth > 0) return; // Kept from the list before.
  const picture = waiting.cloneNode() as HTMLImageElement;
  picture.hidden = false;
  for (let retry = 0; retry <= RETRIES; retry += 1) {
    if (retry > 0) await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE_MS));
    if (!waiting.isConnected) return; // The row has been drawn again, and loads its own.
    if (await loads(picture, `${pictureAddress(job)}${retry > 0 ? `?t=${Date.now()}` : ''}`)) {
      place.replaceChildren(picture);
      return;
    }
  }
  place.replaceChildren(waiting, t('thumb.noImage'));
}

function loads(picture: HTMLImageElement, address: string): Promise<boolean> {
  return new Promise((resolve) => {
    picture.onload = () => resolve(true);
    picture.onerror = () => resolve(false);
    picture.src = address;
  });
}
