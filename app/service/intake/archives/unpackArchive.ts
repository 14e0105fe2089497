import { inTurns } from '../../../node/inTurns.ts';
import type { ArchiveListing } from '../../../shared/intake/receivingCommands.ts';
import { freeBytes } from '../freeBytes.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { intakeDeadlineS } from '../intakeDeadline.ts';
import type { ReceivedFile } from '../steps.ts';
import { ArchiveStopped } from './ArchiveStopped.ts';
import { stopCode } from './archiveCodes.ts';
import { archiveMemberName } from './archiveMemberName.ts';
import { MemberFiles, type PlacedFile } from './MemberFiles.ts';
import { runUnzip } from './runUnzip.ts';

const LIST_LIMIT_MS = 120_000;
const DEADLINE_S = { base: 120, most: 1800 };
/** The engine ends by itself at its deadline; this much later it is ended. */
const KILL_MARGIN_S = 60;
/** What the shop's other work needs. */
const FREE_MARGIN_BYTES = 10 * 1024 ** 3;

/** An unpacked file in the customer's folder. */
export interface UnpackedFile extends PlacedFile {
  /** What the archive calls it, its folders included. */
  entryName: string;
  /** It is an archive itself. */
  nested: boolean;
}

export function listArchive(path: string): Promise<ArchiveListing> {
  return runUnzip({ type: 'intake_unzip', mode: 'list', input: path }, LIST_LIMIT_MS);
}

/** Unpacks into the customer's folder: every file, or none stays there. */
export async function unpackArchive(
  core: IntakeCore,
  { filePath, targetDir, id }: Pick<ReceivedFile, 'filePath' | 'targetDir' | 'id'>,
  { code, total_size, entries }: ArchiveListing,
  onProgress: (done: unknown, total: unknown) => void,
): Promise<UnpackedFile[]> {
  if (code) throw new ArchiveStopped(stopCode(code));
  const free = await freeBytes(targetDir);
  if (free !== null && total_size > free - FREE_MARGIN_BYTES) throw new ArchiveStopped('archive_no_space');

  const wanted = entries.filter((entry) => !entry.skip);
  onProgress(0, wanted.length);
  const names: string[] = [];
  const turn = inTurns();
  for (const { name } of wanted) {
    names.push(archiveMemberName(name, id, targetDir));
    await turn();
  }
  const files = await MemberFiles.begin(core, targetDir, names);
  try {
    const items = files.paths.map((out, position) => ({ index: wanted[position]!.index, out }));
    const deadline_s = intakeDeadlineS(DEADLINE_S.base, total_size, DEADLINE_S.most);
    const limitMs = (deadline_s + KILL_MARGIN_S) * 1000;
    await runUnzip({ type: 'intake_unzip', mode: 'extract', input: filePath, deadline_s, items }, limitMs, onProgress);
    const placed = await files.place();
    return placed.map((file, position) => {
      const { name: entryName, nested } = wanted[position]!;
      return { ...file, entryName, nested };
    });
  } catch (error) {
    await files.remove();
    throw error;
  }
}
