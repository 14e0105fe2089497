import type { Host, HostPage, HostView, HostWindow } from '../host/index.ts';
import type { Runtime } from '../node/runtime.ts';
import type { ServiceMediator } from '../service/base/ServiceMediator.ts';
import type { EngineBridge } from '../service/engine/runEngine.ts';
import type { LoginAcknowledgement, LoginCompletion } from '../service/link/QKIdentityService.ts';
import type { TextKey } from '../shared/i18n/i18n.ts';
import type { IntakeJobSnapshot } from '../shared/intake/intakeJobs.ts';
import type { ChannelDesk } from './ChannelDesk.ts';
import type { OutputProfiles, ServiceLookup, ServiceTable } from './services.ts';

/** What every part of the shell is built from. */
export interface ShellContext {
  readonly host: Host;
  readonly desk: ChannelDesk;
  readonly bus: ServiceMediator;
  /** Services by key. Empty until they are built: ask at each use and answer the failure form when one is missing. */
  readonly services: ServiceLookup;
  readonly engine: EngineBridge;
  /** Not part of every build. */
  readonly outputProfiles?: OutputProfiles;
  readonly translation: Translation;
  readonly runtime: Runtime;
  readonly stage: Stage;
  /** The settings service as soon as it is registered; fails after the limit (30 s by default). */
  waitForSettingsService(limitMs?: number): Promise<ServiceTable['settings']>;
}

/**
 * The pages on show. The views write here what they opened and closed; the desk checks senders against it.
 * A window or page that is destroyed no longer counts, so nobody has to test for that.
 */
export interface Stage {
  mainWindow: HostWindow | null;
  managerView: HostView | null;
  /** To be told of customers. A link can lead the manager view to another site, and then this is null. */
  readonly managerPage: HostPage | null;
  adminView: HostView | null;
}

export interface Translation {
  t(key: TextKey, values?: Readonly<Record<string, unknown>>): string;
  /** "ko", "en" or "ja". */
  currentLanguage(): string;
  changeLanguage(language: string): Promise<void>;
}

/**
 * What the entry, the event relay and the identity service ask of the windows, the embedded views, the login and the
 * customer intake. `createViews(shell)` in `views/index.ts` builds them all, before the host has started and before any
 * service exists.
 */
export interface Views {
  openMainWindow(): Promise<void>;
  /** Observes `AdminNavigate` and `AdminLogout` on the main bus. */
  observeAdminEvents(): void;
  saveAdminCookieBackup(): Promise<boolean>;
  /** The admin pages wait for it; done ahead of them, they open at once. */
  bringBackAdminLogin(): Promise<void>;
  completeAdminLogin(completion: LoginCompletion): void;
  resolveAuthInitAck(acknowledgement: LoginAcknowledgement): void;
  /** On the taskbar, where a user who looks elsewhere sees it. */
  showIntakeProgress(snapshot: IntakeJobSnapshot): void;
  pushIntakeResultChanged(submitId: unknown): void;
  /** A batch of the direct intake changed. */
  forwardDirectChanged(id: unknown): void;
}
