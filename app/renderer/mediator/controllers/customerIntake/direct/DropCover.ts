/*
 * Covers the content with a drop target while files are dragged over the start card, and hands
 * dropped files to `onFiles`. The login prompt starts it: a drag above that element shows the
 * cover, which from then on gets the drag itself and hides on leave or drop. Sign-in is asked for
 * anew at each showing, so texts and the `login` class fit the moment.
 */
import { DIRECT_MAX_FILES } from '../../../../../shared/intake/directIntake.ts';
import { t } from '../../../../i18nRenderer.ts';
import { element } from '../../../../widgets/element.ts';
import { followFileDrags } from '../../../../widgets/fileDrop.ts';

export interface DropCoverParts {
  readonly isSignedIn: () => boolean;
  readonly onFiles: (files: File[]) => void;
}

/** As long as there is no manager page, the whole screen takes files. */
export class DropCover {
  readonly #parts: DropCoverParts;
  readonly #cover = element('intakeDirectCover');

  constructor(parts: DropCoverParts) {
    this.#parts = parts;
    followFileDrags(element('intakeLoginPrompt'), {
      onOver: () => this.show(),
      onLeave: () => undefined, // The cover lies between the card and the pointer now.
      onDrop: parts.onFiles,
    });
    followFileDrags(this.#cover, {
      onOver: () => undefined,
      onLeave: () => this.hide(),
      onDrop: (files) => {
        // Hidden before the files are handed on, since what follows can be a question to the user
        // or a message on the strip.
        this.hide();
        parts.onFiles(files);
      },
      isOpen: parts.isSignedIn,
    });
  }

  show(): void {
    const isSignedIn = this.#parts.isSignedIn();
    element('intakeDirectCoverTitle').textContent = t(
      isSignedIn ? 'intakeDirect.dropHere' : 'intakeDirect.loginNeeded',
    );
    element('intakeDirectCoverSub').textContent = isSignedIn
      ? t('intakeDirect.dropSub', { max: DIRECT_MAX_FILES })
      : t('intakeDirect.label');
    this.#cover.classList.toggle('login', !isSignedIn);
    this.#cover.hidden = false;
  }

  hide(): void {
    this.#cover.hidden = true;
  }
}
