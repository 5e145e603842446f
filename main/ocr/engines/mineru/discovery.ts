// Finds the MinerU that the user has installed, and its version.
import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Environment } from '#platform/environment.ts';
import type { MineruCapability } from '#shared/ocr/engines.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { failureCodeOf, type OcrCommandRunner } from '../command-runner.ts';

/**
 * The bare name is left to the PATH, unlike the full paths that the rest of the search yields.
 */
export const MINERU_COMMAND = 'mineru';
const MORVEK_MINERU_EXE_ENV = 'MORVEK_MINERU_EXE';
const VERSION_TIMEOUT_MS = 15_000;
/** mineru, version 4.2.2 */
const VERSION = /\d+\.\d+(?:\.\d+)?/;
/** Python312 */
const PYTHON_FOLDER = /^Python3\d+$/i;

/**
 * Without `present` the other fields mostly stay empty; `specifiedPathInvalid` may still be set
 * beside a MinerU found elsewhere.
 */
export interface MineruSnapshot extends MineruCapability {
  /** An absolute path, or the bare command. */
  exeRef?: string;
}

export interface MineruSearch {
  env: Environment;
  exists: (path: string) => boolean;
  specifiedExePath?: string;
  listDir?: (folder: string) => string[];
}

/**
 * A blank variable counts as unset. Commands and file lookups both take the home from here, or
 * results would be written in one folder and sought in another.
 */
export function resolveMineruHome(env: Environment): string {
  return trimmedTextOf(env.MINERU_HOME) || join(homedir(), '.mineru');
}

/**
 * Tries the environment variable, then the stored setting, then the PATH, then the usual folders.
 * The first hit ends the search, even if its version can't be read.
 */
export async function detectMinerUSnapshot(
  runner: OcrCommandRunner,
  { env, exists, specifiedExePath, listDir }: MineruSearch,
): Promise<MineruSnapshot> {
  const ask = async (source: MineruSnapshot['source'], exeRef: string): Promise<MineruSnapshot> => {
    const found = { present: true, source, exeRef };
    try {
      const options = { timeoutMs: VERSION_TIMEOUT_MS, env: { MINERU_HOME: resolveMineruHome(env) } };
      // "mineru, version 4.2.2" gives 4.2.2. Output without such a number leaves `version` out.
      const version = (await runner.run(exeRef, ['--version'], options)).stdout.match(VERSION)?.[0];
      return { ...found, ...(version && { version }) };
    } catch (error) {
      // The search needs the failure code of the bare command to tell whether it exists at all.
      // The other sources were checked with exists() before, so they count as present without a
      // version.
      return source === 'cli' ? { ...found, error: failureCodeOf(error) } : found;
    }
  };
  const search = async (): Promise<MineruSnapshot> => {
    const onPath = await ask('cli', MINERU_COMMAND);
    // ENOENT means that the PATH has no such command. Other failures, such as a timeout, come from
    // a command that is there, so the folders aren't searched.
    if (onPath.error !== 'ENOENT') return onPath;
    const common = commonMinerUExePaths(env, listDir).find((path) => exists(path));
    return common ? ask('path', common) : { present: false };
  };

  // A path in the variable that doesn't exist is passed over without a mark, and the stored
  // setting gets its turn.
  const named = trimmedTextOf(env[MORVEK_MINERU_EXE_ENV]);
  if (named && exists(named)) return ask('env', named);
  const stored = trimmedTextOf(specifiedExePath);
  if (!stored) return search();
  // A stored path that is gone doesn't end the search, but the mark lets the caller say that the
  // setting is wrong.
  return exists(stored) ? ask('setting', stored) : { ...(await search()), specifiedPathInvalid: true };
}

/** In the order of the search. */
export function commonMinerUExePaths(
  env: Environment,
  listDir: (folder: string) => string[] = (folder) => readdirSync(folder),
): string[] {
  // An unset base gives an empty list, so no path is built from a missing variable.
  const under = (base: string | undefined, ...names: string[]) => (base ? [join(base, ...names)] : []);
  const pythonsIn = (base: string) => {
    try {
      // Newest first, by number: Python312 comes before Python39, which a plain text order would
      // turn round.
      return listDir(base)
        .filter((name) => PYTHON_FOLDER.test(name))
        .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))
        .map((name) => join(base, name, 'Scripts'));
    } catch {
      // A base that is missing or can't be read just adds no folders.
      return [];
    }
  };
  const home = env.USERPROFILE || env.HOME;
  const pythonBases = [
    ...under(env.LOCALAPPDATA, 'Programs', 'Python'),
    ...under(env.ProgramFiles),
    'C:\\',
    ...under(env.APPDATA, 'Python'),
  ];
  // The order decides which of several installations is taken, since the caller picks the first
  // path that exists.
  return [
    ...under(env.LOCALAPPDATA, 'Programs', 'MinerU'),
    ...under(home, '.local', 'bin'),
    ...pythonBases.flatMap(pythonsIn),
    ...under(home, 'miniconda3', 'Scripts'),
    ...under(home, 'anaconda3', 'Scripts'),
    ...under(env.LOCALAPPDATA, 'miniconda3', 'Scripts'),
  ].map((folder) => join(folder, 'mineru.exe'));
}
