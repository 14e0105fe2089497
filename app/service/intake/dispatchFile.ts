import { extname } from 'node:path';
import type { InspectionOrder, ReceivedFile } from './steps.ts';

export interface FileRoads {
  inspect(order: InspectionOrder): void;
  unzip(file: ReceivedFile): void;
  placeOther(file: ReceivedFile): void;
}

/** What happens to a received file goes by its type. Nobody waits for it. */
export function dispatchFile(file: ReceivedFile, roads: FileRoads): void {
  const type = extname(file.filePath).toLowerCase();
  if (type === '.pdf' || type === '.ai') roads.inspect(inspectionOf(file));
  else if (type === '.zip' && file.policy.unzip) roads.unzip(file);
  else roads.placeOther(file);
}

export function inspectionOf({ filePath, id, order, clientLabel, ...file }: ReceivedFile): InspectionOrder {
  return {
    ...file,
    pdfPath: filePath,
    isOrder: id !== null,
    productLabel: order.product ?? '',
    bundle: order.bundle ?? [],
    productOption: order.option ?? '',
  };
}
