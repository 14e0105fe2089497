import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * Lets the browser find the application's typefaces among those of the system. Sent along with a page, their many
 * megabytes would hold up the start; and pages of the web service can use them too. Other systems than Linux bring
 * typefaces for every language.
 */
export async function fontEnvironment(profileDir: string, fontsDir: string | undefined): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux' || !fontsDir) return {};
  const file = join(profileDir, 'fonts.conf');
  const ofSystem = process.env['FONTCONFIG_FILE'] ?? '/etc/fonts/fonts.conf';
  await writeFile(
    file,
    `<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig>
  <include ignore_missing="yes">${asText(ofSystem)}</include>
  <dir>${asText(fontsDir)}</dir>
</fontconfig>
`,
  );
  return { FONTCONFIG_FILE: file };
}

function asText(value: string): string {
  return value.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
}
