// Where the gateway listens: under a new name at each start, so that nobody can rely on an old one or wait at it.
import { randomBytes } from 'node:crypto';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getSafeTempDir } from '#main/base/paths.ts';
import { isRunning } from '#main/base/work-folders.ts';

/** The shortest limit of a socket's path is 104 bytes, on macOS. */
const MOST_PATH_BYTES = 100;
/** With the process id of the run that made it. */
const SOCKET_FOLDER = /^tavrin-ai-(\d+)-/;

export interface PipePath {
  path: string;
  /** Takes away what the name needed on the disk. */
  release(): Promise<void>;
}

export async function newPipePath(temporaryFolder = getSafeTempDir()): Promise<PipePath> {
  const name = `morvek-ai-${randomBytes(16).toString('hex')}`;
  if (process.platform === 'win32') return { path: `\\\\.\\pipe\\${name}`, release: async () => undefined };
  await Promise.all([temporaryFolder, '/tmp'].map(sweepSocketFolders));
  // Nobody else may enter this folder, whatever the rights of the socket itself.
  const prefix = `tavrin-ai-${process.pid}-`;
  const needed = Buffer.byteLength(join(temporaryFolder, `${prefix}XXXXXX`, name));
  const folder = await mkdtemp(join(needed > MOST_PATH_BYTES ? '/tmp' : temporaryFolder, prefix));
  return { path: join(folder, name), release: () => removeSocketFolder(folder) };
}

/** A run that was killed leaves its socket behind. */
async function sweepSocketFolders(root: string): Promise<void> {
  for (const name of await readdir(root).catch(() => [])) {
    const owner = SOCKET_FOLDER.exec(name)?.[1];
    if (owner && !isRunning(Number(owner))) await removeSocketFolder(join(root, name));
  }
}

/** Another user's stays. */
async function removeSocketFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true }).catch(() => undefined);
}
