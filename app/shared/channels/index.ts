/**
 * Every channel between the pages and the application, with what travels on it, a file for each area.
 * Both sides take their types from here: a misspelt channel, a wrong value, or a request that nobody answers does not
 * compile.
 */
import type { ApplicationChannels, ApplicationMessages, ApplicationPushes } from './application.ts';
import type { DatabaseChannels } from './databases.ts';
import type { EngineChannels, EnginePushes } from './engine.ts';
import type { BrowserFileChannels, FileChannels } from './files.ts';
import type { HotFolderChannels, WatcherPushes } from './hotFolders.ts';
import type { ImposeChannels } from './impose.ts';
import type {
  DirectIntakeChannels,
  DirectRemoteChannels,
  IntakeChannels,
  IntakePushes,
  SubmissionChannels,
} from './intake.ts';
import type { DeviceChannels, LoginChannels, LoginPushes } from './login.ts';
import type { ProfileChannels, SettingsChannels } from './settings.ts';
import type { SheetChannels, SheetPushes } from './sheets.ts';
import type { AdminChannels, ViewMessages } from './views.ts';

export type * from './databases.ts';
export type * from './files.ts';
export type * from './hotFolders.ts';
export type * from './impose.ts';
export type * from './intake.ts';
export type * from './login.ts';
export type * from './outcome.ts';
export type * from './sheets.ts';
export type * from './views.ts';

/** Requests: a page asks, the application answers. */
export interface RequestChannels
  extends ApplicationChannels,
    FileChannels,
    SettingsChannels,
    ProfileChannels,
    DatabaseChannels,
    SheetChannels,
    HotFolderChannels,
    EngineChannels,
    DeviceChannels,
    LoginChannels,
    AdminChannels,
    IntakeChannels,
    DirectIntakeChannels,
    DirectRemoteChannels,
    SubmissionChannels,
    ImposeChannels {}

/** What a page can call, whoever answers it. */
export interface PageRequests extends RequestChannels, BrowserFileChannels {}

/** One-way messages of a page to the application. */
export interface OneWayChannels extends ApplicationMessages, ViewMessages {}

/** Pushes of the application to a page. */
export interface PushChannels
  extends ApplicationPushes,
    WatcherPushes,
    EnginePushes,
    SheetPushes,
    LoginPushes,
    IntakePushes {}
