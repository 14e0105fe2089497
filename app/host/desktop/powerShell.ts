import { programOfWindows } from '../../node/paths.ts';
import type { Programs } from './Programs.ts';

const powerShell = () => programOfWindows('System32/WindowsPowerShell/v1.0/powershell.exe');

/** Reads the record `$request`, answers through `Answer` and says why it fails, all free of any code page. */
const frame = `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
trap {
  $reason = [Text.Encoding]::UTF8.GetBytes($_.ToString())
  [Console]::OpenStandardError().Write($reason, 0, $reason.Length)
  exit 1
}
function Answer($text) {
  [Console]::Out.Write([Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($text)))
}
$request = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($env:MOXTREL_REQUEST)) | ConvertFrom-Json
`;

/**
 * Runs a script that ships with the application and answers the text it gave. Outside values go into
 * `request` and so never become code. Write scripts without double quotes: they travel on the command line.
 */
export async function runPowerShell(programs: Programs, script: string, request: object, limitMs = 0): Promise<string> {
  const { exitCode, output, errors } = await programs.run(
    powerShell(),
    ['-NoProfile', '-NonInteractive', '-Sta', '-Command', frame + script],
    {
      limitMs,
      withoutConsole: true,
      environment: { MOXTREL_REQUEST: Buffer.from(JSON.stringify(request)).toString('base64') },
    },
  );
  if (exitCode !== 0 && exitCode !== null) throw new Error(errors.trim() || `PowerShell ended with code ${exitCode}`);
  return Buffer.from(output, 'base64').toString();
}
