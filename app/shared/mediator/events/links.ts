import type { WhiteUnder } from '../../engineCommands.ts';
import type { JobsProgress } from '../../intake/jobsProgress.ts';

/** The web service, its pages, customer intake, and Illustrator. */
export interface LinkEvents {
  /** A message for the web service; it waits while the link is down. */
  SocketClientToServer: { type: string; [field: string]: unknown };

  AdminPostMessage: { origin: string; data: { type: string; [field: string]: unknown } };
  AdminLoginStatus: { loggedIn: boolean; loginId: string | null; ts: number };
  AdminNavigate: { url: string };
  AdminLogout: { ts: number };

  IntakeJobStatus: JobsProgress;

  IllustratorConnect: Record<string, never> | undefined;
  IllustratorStatusChanged: { connected: boolean };
  IllustratorOpenFile: { filePath: string };
  IllustratorOpenSheetFile: { filePath: string; whiteUnderOption: WhiteUnder };
}
