import { join } from 'node:path';
import { checkCopyDest, createCopyDest } from '../../node/copyDestination.ts';
import type { ImposeService } from '../../service/impose/ImposeService.ts';
import { type ImposeChannels, MOST_FILES_ADDED } from '../../shared/channels/impose.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';

/** What the window asks of imposition. Nobody else gets an answer: customers' paths travel here. */
export function imposeAnswers({ host, services, translation: { t } }: ShellContext): Answers<ImposeChannels> {
  /** Without the service there is none either. */
  const ask =
    <Args extends unknown[], Answer>(question: (impose: ImposeService, ...args: Args) => Promise<Answer>) =>
    async (...args: Args): Promise<Answer | null> => {
      const impose = services.get('impose');
      return impose ? question(impose, ...args) : null;
    };

  const answers = {
    'impose:state': ask((impose) => impose.state()),
    'impose:presets:save': ask((impose, preset) => impose.presets.save(preset)),
    'impose:presets:duplicate': ask((impose, id) => impose.presets.duplicate(text(id))),
    'impose:presets:delete': ask((impose, id) => impose.presets.delete(text(id))),

    'impose:jobs:add': ask(async (impose, files) => {
      const given = Array.isArray(files?.paths) ? files.paths.map(text) : [];
      const taken = given.filter((path) => /\.pdf$/i.test(path)).slice(0, MOST_FILES_ADDED);
      const jobs = taken.map((srcPath) => ({ srcPath, source: 'manual' as const, intakeRef: null }));
      const added = await impose.addJobs(jobs, text(files?.presetId) || null);
      return { ok: true, ids: added.map(({ id }) => id), skipped: given.length - taken.length };
    }),
    'impose:jobs:detail': ask((impose, id) => impose.jobDetail(text(id))),
    'impose:jobs:update': ask((impose, id, patch) => impose.updateJob(text(id), patch ?? {})),
    'impose:jobs:rerun': ask((impose, id) => impose.rerun(text(id))),
    'impose:jobs:ack': ask((impose, id) => impose.ack(text(id))),
    'impose:jobs:hold': ask((impose, id) => impose.hold(text(id))),
    'impose:jobs:remove': ask((impose, id) => impose.removeJob(text(id))),
    'impose:jobs:export': ask(async (impose, id, options) => {
      const ack = options?.ack === true;
      if (options?.mode !== 'save') return impose.exports.exportJob(text(id), { ack });
      const savePath = await host.dialogs.saveFile({
        defaultPath: join(host.desktop.documentsDir, await impose.exports.suggestedSaveName(text(id))),
        filters: [{ name: t('main.dialog.pdfFilter'), extensions: ['pdf'] }],
      });
      if (!savePath) return { ok: false, reason: 'canceled' };
      return impose.exports.exportJob(text(id), { mode: 'save', savePath, ack });
    }),
    'impose:jobs:showExported': ask(async (impose, id) => {
      const path = (await impose.find(text(id)))?.exported?.path;
      if (path) await host.desktop.showInFolder(path);
      return { ok: Boolean(path) };
    }),

    'impose:sample': ask((impose, preset) => impose.previews.sample(preset)),
    'impose:previewFile': ask((impose, preset, path) => impose.previews.previewFile(preset, text(path))),
    'impose:engine': ask((impose) => impose.previews.engineFeatures()),

    'impose:auto:state': ask((impose) => impose.auto.state()),
    'impose:auto:save': ask(async (impose, settings) =>
      services.get('settings') ? impose.auto.saveSettings(settings) : { ok: false, reason: 'no_settings' },
    ),
    'impose:auto:checkFolder': ask((_impose, path) => checkCopyDest(text(path))),
    'impose:auto:createFolder': ask((_impose, path) => createCopyDest(text(path))),
    'impose:auto:openFolder': ask(async (impose, kind) => {
      const folder = await impose.auto.folderPath(text(kind));
      return { ok: folder !== '' && (await host.desktop.openPath(folder)) === '' };
    }),
  } satisfies Partial<Answers<ImposeChannels>>;

  const guarded = Object.entries(answers).map(([channel, answer]) => [channel, { refusal: null, answer }]);
  return Object.fromEntries(guarded) as Answers<ImposeChannels>;
}

const text = (value: unknown) => String(value ?? '');
