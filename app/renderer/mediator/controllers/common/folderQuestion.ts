import { choose } from '../../../widgets/choose.ts';
import { html } from '../../../widgets/markup.ts';

export interface FolderQuestion<Answer extends string> {
  readonly title: string;
  readonly path: string;
  readonly body: string;
  /** The buttons by what they answer, the primary one last. */
  readonly answers: Readonly<Record<Answer, string>>;
  readonly cancel: string;
}

/** Asks about a folder that can't be used as it is. */
export function askAboutPath<Answer extends string>({ path, body, ...question }: FolderQuestion<Answer>) {
  return choose({
    id: 'folderQuestion',
    body: html`<code class="lines">${path}</code><p class="lines">${body}</p>`,
    ...question,
  });
}
