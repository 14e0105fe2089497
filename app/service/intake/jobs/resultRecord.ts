import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import type { IntakeJob, IntakeJobKind, IntakeRef, JobSummary } from '../../../shared/intake/intakeJobs.ts';
import type { ResultProgress, ResultState } from '../../../shared/intake/intakeResults.ts';
import { isUnderWay } from '../../../shared/intake/outcomes.ts';
import type { AutoReuploadStatus } from '../reupload/AutoReuploadStatus.ts';
import type { JobEvent } from './IntakeJobTracker.ts';

/** What became of a submission's files, or of a batch that the user put in by hand. */
export interface IntakeResultRecord {
  schema: 1;
  key: string;
  submit_id: string | null;
  intake: IntakeRef;
  folder: string;
  created_at: number;
  updated_at: number;
  /** By the name under which the file was stored. */
  files: Record<string, ResultFile>;
  /** Files that are still being received, by file key: the name they get isn't known yet. */
  pending: Record<string, ResultFile & { name: string }>;
  /** How far the request to send damaged files again is. */
  autoReupload?: AutoReuploadStatus & { at: string };
  /** Only of a batch put in by hand. */
  direct?: Partial<DirectBatch>;
}

export interface ResultFile {
  path: string;
  /** The tracker's file key behind the marker of the run: jobs are numbered anew in every run. */
  fileKey: string;
  jobs: ResultJobs;
  /** The web service's id; what comes out of an archive has the archive's. */
  content_code?: string;
  /** As the customer named it. */
  orig_name?: string;
  /** Everything that was to be done to the file has been done. */
  processed?: true;
  /** Where its inspection record is. */
  record?: string;
}

export type ResultJobs = Partial<Record<IntakeJobKind, ResultJob>>;

export interface ResultJob {
  state: ResultState;
  summary: JobSummary | null;
  queuedAt: number | null;
  startedAt: number | null;
  endedAt: number | null;
  phase?: string | null;
  progress?: ResultProgress | null;
}

export interface DirectBatch {
  id: string;
  /** ISO time. */
  at: string;
  files: number;
  formats: { pdf: number; ai: number; zip: number };
  /** Outline copies were asked for. */
  outline: boolean;
  /** Its usage has been reported. */
  logged: boolean;
}

const UNNAMED = '(이름 없음)';

export function newResultRecord(key: string, now: number): IntakeResultRecord {
  return {
    schema: 1,
    key,
    submit_id: null,
    intake: {
      submit_id: '',
      client_label: '',
      submitted_at: '',
      order_name: '',
      order_tel4: '',
      order_product_label: '',
      order_product_option: '',
      reaccept_notice_id: '',
      reaccept_requested_at: '',
      reaccept_base_submit_id: '',
      reaccept_base_submitted_at: '',
    },
    folder: '',
    created_at: now,
    updated_at: now,
    files: byName({}),
    pending: byName({}),
  };
}

export function isResultRecord(value: unknown): value is IntakeResultRecord {
  const { files, pending = {} } = (value ?? {}) as Partial<IntakeResultRecord>;
  return [files, pending].every((map) => isObject(map) && Object.values(map).every((file) => isObject(file?.jobs)));
}

/** A stored record, with whatever it may lack. */
export function readyForChanges(stored: IntakeResultRecord, key: string): IntakeResultRecord {
  const record = { ...newResultRecord(key, Date.now()), ...stored, key };
  return { ...record, files: byName(record.files), pending: byName(record.pending) };
}

/** What an earlier run left unfinished won't go on by itself. False: it had finished everything. */
export function markInterrupted({ files, pending }: IntakeResultRecord, at: number): boolean {
  // Announced twice, a file was to be fetched once more only to find that it is here.
  const here = new Set(Object.values(files).flatMap(({ content_code }) => content_code ?? []));
  const needless = Object.keys(pending).filter((key) => here.has(pending[key]?.content_code ?? ''));
  for (const key of needless) delete pending[key];

  const left = [...Object.values(files), ...Object.values(pending)];
  // Cover sheets belong to the folder, which is still to get its own: that is a job of this run.
  const sheetless = left.filter(({ jobs }) => jobs.doubira && !hasEnded(jobs.doubira));
  for (const { jobs } of sheetless) delete jobs.doubira;
  const unfinished = left.flatMap(({ jobs }) => Object.values(jobs)).filter(({ state }) => isUnderWay(state));
  for (const job of unfinished) Object.assign(job, { state: 'interrupted', endedAt: job.endedAt ?? at });
  return needless.length + sheetless.length + unfinished.length > 0;
}

const hasEnded = ({ state }: ResultJob) => state !== 'interrupted' && !isUnderWay(state);

/** Writes down a change of a job. False: there was nothing to write. */
export function recordJob(record: IntakeResultRecord, event: JobEvent, job: IntakeJob, run: string): boolean {
  fillIn(record, job);
  const fileKey = storedKey(run, job);
  if (event === 'drop') return dropJob(record, fileKey, job);

  const receiving = job.kind === 'download' && isUnderWay(job.state);
  const file = receiving ? fileBeingReceived(record, fileKey, job) : receivedFile(record, fileKey, job, run);
  if (job.path && (job.kind === 'download' || !file.path)) file.path = job.path;
  if (job.contentCode) file.content_code ??= job.contentCode;
  if (job.origName) file.orig_name ??= job.origName;
  if (job.kind === 'download' && (event === 'add' || event === 'start')) forgetProcessing(file);
  const { state, summary, queuedAt, startedAt, endedAt } = job;
  file.jobs[job.kind] = { state, summary, queuedAt, startedAt, endedAt };
  return true;
}

export function storedKey(run: string, job: Pick<IntakeJob, 'fileKey'>): string {
  return `${run}:${job.fileKey}`;
}

/** The name of the file; most often it is the one under which its job knows it. */
export function fileOfKey(files: IntakeResultRecord['files'], fileKey: string, knownAs = ''): string | null {
  if (files[knownAs]?.fileKey === fileKey) return knownAs;
  for (const name in files) if (files[name]?.fileKey === fileKey) return name;
  return null;
}

/** The first job that knows something says it; a later one never changes it. */
function fillIn(record: IntakeResultRecord, { intake, folder }: IntakeJob): void {
  record.folder ||= folder;
  if (!intake) return;
  record.submit_id ||= intake.submit_id || null;
  for (const field of Object.keys(record.intake) as (keyof IntakeRef)[]) {
    if (!record.intake[field] && intake[field]) Object.assign(record.intake, { [field]: intake[field] });
  }
  if (isDirectIntake(intake)) Object.assign(record.intake, { source: intake.source, direct_id: intake.direct_id });
}

function dropJob(record: IntakeResultRecord, fileKey: string, { kind, file: knownAs }: IntakeJob): boolean {
  const [files, name] = record.pending[fileKey]
    ? [record.pending, fileKey]
    : [record.files, fileOfKey(record.files, fileKey, knownAs)];
  const file = name !== null && files[name];
  if (!file) return false;
  delete file.jobs[kind];
  if (Object.keys(file.jobs).length === 0) delete files[name];
  return true;
}

function fileBeingReceived(record: IntakeResultRecord, fileKey: string, { file, path }: IntakeJob): ResultFile {
  // The next step is queued before the download has ended: then the file has its place already.
  const placed = fileOfKey(record.files, fileKey, file);
  if (placed !== null) return record.files[placed]!;
  record.pending[fileKey] ??= { name: file, path, fileKey, jobs: {} };
  return Object.assign(record.pending[fileKey], { name: file });
}

function receivedFile(record: IntakeResultRecord, fileKey: string, job: IntakeJob, run: string): ResultFile {
  const received = record.pending[fileKey];
  if (received) {
    delete record.pending[fileKey];
    const file = placeFile(record, fileKey, job.file || received.name, run, received.content_code);
    file.path ||= received.path;
    if (received.content_code) file.content_code = received.content_code;
    if (received.orig_name) file.orig_name ??= received.orig_name;
    Object.assign(file.jobs, received.jobs);
    forgetProcessing(file);
    return file;
  }
  const name = fileOfKey(record.files, fileKey, job.file);
  if (name === null) return placeFile(record, fileKey, job.file, run, job.contentCode);
  const renamed = job.kind === 'download' && job.file && job.file !== name;
  return renamed ? renameFile(record, name, job.file) : record.files[name]!;
}

/** A file received again under its name goes on where the earlier one ended. */
function placeFile(
  { files, pending }: IntakeResultRecord,
  fileKey: string,
  name: string,
  run: string,
  contentCode: string | null | undefined,
): ResultFile {
  const shown = name || UNNAMED;
  for (const [key, { name, content_code }] of Object.entries(pending)) {
    // A download of that file which an earlier run left behind; the file may have been renamed since.
    const isSame = name === shown || (contentCode && content_code === contentCode);
    if (isSame && !key.startsWith(`${run}:`)) delete pending[key];
  }
  files[shown] ??= { path: '', fileKey, jobs: {} };
  return Object.assign(files[shown], { fileKey });
}

function renameFile({ files }: IntakeResultRecord, from: string, to: string): ResultFile {
  const file = files[from]!;
  const there = files[to];
  delete files[from];
  files[to] = { ...there, ...file, jobs: { ...there?.jobs, ...file.jobs } };
  return files[to];
}

function forgetProcessing(file: ResultFile): void {
  delete file.processed;
  delete file.record;
}

/** Without a prototype: a customer may name his file "constructor". */
function byName<T extends object>(entries: T): T {
  return Object.assign(Object.create(null), entries);
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
