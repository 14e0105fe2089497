import { basename, dirname, isAbsolute } from 'node:path';
import type { FileFilter } from '../index.ts';
import type { AskForPaths } from './dialogs.ts';
import { runPowerShell } from './powerShell.ts';

// The owner keeps the dialog above the application's window, which belongs to another process. It is shown,
// though nobody sees it, because Windows hides the first window of a process that starts without a console.
const script = `
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
if ($request.kind -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $request.title }
  if ($dialog.ShowDialog($owner) -eq 'OK') { Answer $dialog.SelectedPath }
  exit
}
if ($request.kind -eq 'save') {
  $dialog = New-Object Windows.Forms.SaveFileDialog -Property @{
    FileName = $request.name
    InitialDirectory = $request.folder
    DefaultExt = $request.extension
  }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $request.multiple }
}
$dialog.Title = $request.title
$dialog.Filter = $request.filter
if ($dialog.ShowDialog($owner) -eq 'OK') { Answer ($dialog.FileNames -join [char]10) }
`;

export const askWindows: AskForPaths = async (programs, { kind, title, filters, multiple, proposal }) => {
  const answer = await runPowerShell(programs, script, {
    kind,
    title,
    multiple,
    filter: filters.map(filterText).join('|'),
    name: basename(proposal),
    folder: isAbsolute(proposal) ? dirname(proposal) : '',
    extension: filters[0]?.extensions.find((extension) => extension !== '*') ?? '',
  });
  return answer.split('\n').filter(Boolean);
};

function filterText({ name, extensions }: FileFilter): string {
  const patterns = extensions.map((extension) => (extension === '*' ? '*.*' : `*.${extension}`)).join(';');
  return `${name.replaceAll('|', ' ')}|${patterns}`;
}
