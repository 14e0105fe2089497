import type { Desktop } from '../index.ts';
import { isInstalled, type Programs } from './Programs.ts';
import { runPowerShell } from './powerShell.ts';

type Notice = Parameters<Desktop['notify']>[0];

/** A notice that nobody answered is given up after this time; the system may show it longer. */
const NOTICE_LIMIT_MS = 10 * 60_000;

export function noticesSupported(): boolean {
  return process.platform !== 'linux' || isInstalled('notify-send');
}

/** Shows a notice of the system; where it can tell, a click on it calls `onClick`. */
export async function showNotice(programs: Programs, { title, body, onClick }: Notice): Promise<void> {
  const clicked = await showOnThisSystem(programs, title, body, onClick !== undefined);
  if (clicked) onClick?.();
}

async function showOnThisSystem(programs: Programs, title: string, body: string, clickable: boolean): Promise<boolean> {
  if (process.platform === 'win32') {
    return (await runPowerShell(programs, balloonScript, { title, body }, NOTICE_LIMIT_MS)) === 'clicked';
  }
  if (process.platform === 'darwin') {
    await programs.run('osascript', ['-l', 'JavaScript', '-e', macScript, title, body], { limitMs: NOTICE_LIMIT_MS });
    return false;
  }
  const send = (...args: string[]) =>
    programs.run('notify-send', [...args, '--app-name=Moxtrel Bridge', '--', title, withoutMarkup(body)], {
      limitMs: NOTICE_LIMIT_MS,
    });
  if (!clickable) return send().then(() => false);
  const { exitCode, output } = await send(`--action=default=${title}`);
  // Older versions know no actions and then show nothing.
  if (exitCode !== 0 && exitCode !== null) await send();
  return output.trim() === 'default';
}

/** Linux desktops read the text of a notice as markup. */
function withoutMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

const macScript = `function run([title, body]) {
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.displayNotification(body, { withTitle: title });
}`;

const balloonScript = `
Add-Type -AssemblyName System.Windows.Forms
Add-Type -AssemblyName System.Drawing
$icon = New-Object Windows.Forms.NotifyIcon -Property @{ Icon = [Drawing.SystemIcons]::Information; Visible = $true }
$icon.add_BalloonTipClicked({ Answer 'clicked'; [Windows.Forms.Application]::ExitThread() })
$icon.add_BalloonTipClosed({ [Windows.Forms.Application]::ExitThread() })
$icon.ShowBalloonTip(10000, $request.title, $request.body, 'Info')
[Windows.Forms.Application]::Run()
$icon.Dispose()
`;
