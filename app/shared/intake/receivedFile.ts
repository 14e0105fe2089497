import type { IntakeRef } from './intakeJobs.ts';

/** What an announcement says of the order that a file belongs to, and what the shop's settings said at that moment. */
export interface IntakeOrderInfo {
  name: string;
  tel4: string;
  product: string;
  buyerName: string;
  buyerTel: string;
  recvName: string;
  recvTel: string;
  /** Products of a bundle. */
  bundle: string[];
  option: string;
  bundleOptions: string[];
  basis?: 'buyer' | 'recipient';
  nameOrder?: 'prefix' | 'suffix';
  reaccept?: ReacceptInfo | null;
}

/** How an order's customer is named in folders, files and on cover sheets. */
export interface OrderIdentity {
  basis: 'buyer' | 'recipient';
  nameOrder: 'prefix' | 'suffix';
  name: string;
  /** Ready to be read; empty when only the last digits are known. */
  tel: string;
  tel4: string;
  who: string;
  fileTag: string;
  folder: string;
  doubiraTitle: string;
}

/** A submission that the shop asked the customer to make again. Times are UTC, 'YYYY-MM-DD HH:MM:SS', or empty. */
export interface ReacceptInfo {
  noticeId: number;
  requestedAt: string;
  baseSubmitId: string;
  baseSubmittedAt: string;
}

/** How a file's original is kept: settled when the file is announced, whatever the settings say later. */
export interface OriginalsPolicy {
  mode: 'keep' | 'separate' | 'discard';
  retention: boolean;
  retentionDays: number;
  /** Originals were not to be kept, but without a save folder they are. */
  downgraded: boolean;
  baseDir: string;
  unzip: boolean;
}

/** A received file on its way through all later steps. */
export interface IntakeFileRef {
  /** The job that received it. */
  fileKey: string;
  /** Its name in the customer's folder. */
  file: string;
  folder: string;
  intake: IntakeRef;
  /** The web service's id of the file; none for files put in by hand. */
  contentCode: string | null;
  /** As the customer named it, with nothing in it that no file name can have. */
  origName: string;
}
