import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runtime } from '../../node/runtime.ts';
import { config } from '../../shared/mediator/Config.ts';

/** Which exact build of a program runs. */
export interface BuildIdentity {
  version?: string;
  /** Tag, distance and short commit, as version control describes them. */
  describe?: string;
  commit?: string;
  /** The build held changes that were not committed. */
  dirty?: boolean;
  built_at?: string;
  /** The tag made at build time. */
  build?: string;
  /** A development run: told by version control instead of a build. */
  dev?: true;
}

export interface BuildInfo {
  bridge: BuildIdentity | null;
  tool: BuildIdentity | null;
}

/** The build of the application and of its engine program; null for a part that cannot be determined. */
export function getBuildInfo(): BuildInfo {
  const { isPackaged, appDir, resourcesDir, version } = runtime();
  const manifest = isPackaged ? readManifest(join(appDir, 'build-manifest.json')) : null;
  const { cliPath } = config;
  return {
    bridge: manifest
      ? { version: manifest.version, ...identityIn(manifest) }
      : (developmentIdentity(appDir) ?? { describe: `${version}-dev`, dev: true }),
    tool:
      identityIn(manifest?.tool) ??
      (isPackaged ? identityIn(readManifest(join(resourcesDir, 'python', 'build_info.json'))) : null) ??
      (cliPath ? developmentIdentity(dirname(cliPath)) : null),
  };
}

/** Names a build in at most 64 characters: the short commit, an at sign and the time of the build. */
export function buildTag(part: BuildIdentity | null): string | null {
  if (!part) return null;
  const { build, commit, describe, dirty, dev, built_at: time = 'dev' } = part;
  if (build) return build.slice(0, 64);
  if (dev && !commit) return 'dev';
  const source = commit ? `${commit.slice(0, 8)}${dirty ? '-dirty' : ''}` : describe;
  return source ? `${source}@${time}`.slice(0, 64) : null;
}

interface Manifest {
  version?: string;
  git_describe?: string;
  git_commit?: string;
  git_dirty?: boolean;
  built_at?: string;
  build?: string;
  tool?: Manifest;
}

function readManifest(file: string): Manifest | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return null; // Without a manifest the build is told by other means.
  }
}

function identityIn(manifest: Manifest | null | undefined): BuildIdentity | null {
  if (!manifest) return null;
  const { git_describe: describe, git_commit: commit, git_dirty: dirty, built_at, build } = manifest;
  return { describe, commit, dirty, built_at, build };
}

const developmentIdentities = new Map<string, BuildIdentity | null>();

function developmentIdentity(folder: string): BuildIdentity | null {
  if (!developmentIdentities.has(folder)) developmentIdentities.set(folder, askVersionControl(folder));
  return developmentIdentities.get(folder) ?? null;
}

function askVersionControl(folder: string): BuildIdentity | null {
  const commit = git(folder, 'rev-parse', 'HEAD');
  if (!commit) return null;
  return {
    describe: git(folder, 'describe', '--tags', '--always', '--dirty', '--abbrev=8'),
    commit,
    dirty: git(folder, 'status', '--porcelain') !== '',
    dev: true,
  };
}

function git(folder: string, ...args: string[]): string {
  try {
    return execFileSync('git', args, {
      cwd: folder,
      encoding: 'utf8',
      timeout: 5000,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim();
  } catch {
    return ''; // No version control here: the caller names the build without it.
  }
}
