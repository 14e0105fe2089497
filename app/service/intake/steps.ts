/** What the steps of customer intake hand to one another. */
import type {
  IntakeFileRef,
  IntakeOrderInfo,
  OrderIdentity,
  OriginalsPolicy,
} from '../../shared/intake/receivedFile.ts';

/** A file that has just come to lie in its folder: what comes next goes by its type. */
export interface ReceivedFile {
  filePath: string;
  targetDir: string;
  contentCode: string | null;
  submitId: string | null;
  /** None for a client who submits with a PIN, and for files put in by hand. */
  id: OrderIdentity | null;
  order: Partial<IntakeOrderInfo>;
  clientLabel: string;
  ref: IntakeFileRef;
  policy: OriginalsPolicy;
  /** With files put in by hand: the names of the whole batch. */
  batchNames?: readonly string[];
  /** Where the file comes out of an archive. */
  archive?: ArchiveMember;
  /** How often its inspection was begun: the application may have ended in the middle. */
  tries?: number;
  /** The application ended when copies of it were on their way already. */
  isDelivered?: true;
}

/** What every way on which files come in needs of the steps after it. */
export interface StepsAfterArrival {
  originalsPolicy(baseDir: string): Promise<OriginalsPolicy>;
  /** Goes on with a file that has come to lie in its folder. */
  receive(file: ReceivedFile): void;
}

/** A PDF or Illustrator file to be inspected. */
export interface InspectionOrder extends Omit<ReceivedFile, 'filePath' | 'id' | 'order' | 'clientLabel'> {
  pdfPath: string;
  isOrder: boolean;
  productLabel: string;
  bundle: readonly string[];
  productOption: string;
}

/** The last two fields are missing where the application has ended since the archive was unpacked. */
export interface ArchiveMember {
  /** The web service's id of the archive. */
  contentCode: string | null;
  /** The file's place among the unpacked ones. */
  index: number;
  zipName: string;
  /** Of the archive's own record; none for files put in by hand. */
  zipRecordPath: string | null;
  /** What the names of the members' records begin with. */
  recordBase: string;
  /** The names of all unpacked files, as the customer gave them. */
  names?: readonly string[];
  /** To be called once, however the inspection ends. */
  ended?(recordPath: string | null): void;
}
