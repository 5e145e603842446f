// What lies where in the recovery folder, and the two markers, which hold no personal data.

import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { isFullDisk } from '#main/base/data-folder.ts';
import { isPathFree, pathExists } from '#main/base/path-exists.ts';
import { codeOf } from '#shared/errors.ts';
import { isOneOf, textOf } from '#shared/unknown-values.ts';
import { demand } from '../v1/layout.ts';

const SESSION_MARKER = '.active-session.json';
/** A machine on which no start ever ends well must not fill the marker. */
const MOST_SESSIONS = 20;
const DISCARD_MARKER = '.discarded';
const SAFE_NAME = /^(?!\.\.?$)[\w.-]+$/;
const BUSY_CODES = ['EPERM', 'EBUSY', 'ENOTEMPTY', 'EACCES'];
const PATIENT_REMOVAL = { recursive: true, force: true, maxRetries: 8, retryDelay: 75 };

function safeName(id: string): string {
  demand(SAFE_NAME.test(textOf(id)), 'WORKSPACE_RECOVERY_INVALID_PROJECT_ID', '自动恢复记录标识非法');
  return id;
}

function writeMarker(path: string, fields: object): Promise<void> {
  return replaceFileAtomically(path, `${JSON.stringify({ schemaVersion: 1, ...fields })}\n`);
}

export class ProjectFolder {
  readonly projectId: string;
  readonly path: string;
  readonly sourcesPath: string;
  /** Earlier versions kept the point here, in the clear. */
  readonly plainPointPath: string;
  readonly point;
  readonly #markerPath: string;

  constructor(root: string, projectId: string) {
    this.projectId = projectId;
    this.path = join(root, safeName(projectId));
    this.sourcesPath = join(this.path, 'sources');
    this.plainPointPath = join(this.path, 'workspace.json');
    this.#markerPath = join(this.path, DISCARD_MARKER);
    this.point = {
      filePath: join(this.path, 'workspace.lrs'),
      objectType: 'recovery-snapshot',
      objectId: `recovery:${projectId}:snapshot`,
    } as const;
  }

  source(name: string) {
    return {
      filePath: join(this.sourcesPath, `${safeName(name)}.lrs`),
      objectType: 'recovery-source',
      objectId: `recovery:${this.projectId}:source:${name}`,
    } as const;
  }

  pack(name: string) {
    return {
      filePath: join(this.path, `${safeName(name)}.lrs`),
      objectType: 'recovery-snapshot',
      objectId: `recovery:${this.projectId}:parts:${name}`,
    } as const;
  }

  /** Of a first save that broke off: without a point, nobody can use the rest. */
  async isAbandoned(): Promise<boolean> {
    return (await isPathFree(this.point.filePath)) && (await isPathFree(this.plainPointPath));
  }

  isDiscarded(): Promise<boolean> {
    return pathExists(this.#markerPath);
  }

  /** After a point was written: no marker, and nothing that the point doesn't need. */
  async keepOnly(paths: readonly string[]): Promise<void> {
    await rm(this.#markerPath, { force: true });
    const needed = new Set([this.point.filePath, ...paths]);
    for (const folder of [this.path, this.sourcesPath]) {
      for (const name of await readdir(folder)) {
        const path = join(folder, name);
        const isLeftover = path === this.plainPointPath || /\.(?:lrs|bin|tmp)$/.test(name);
        // The next save tries again.
        if (isLeftover && !needed.has(path)) await rm(path, { force: true }).catch(() => undefined);
      }
    }
  }

  async discard(): Promise<void> {
    if (!(await pathExists(this.path))) return;
    // On a full disk no marker can be written, and that is when the user wants the room.
    await writeMarker(this.#markerPath, {
      projectId: this.projectId,
      discardedAt: new Date().toISOString(),
    }).catch((error) => {
      if (!isFullDisk(error)) throw error;
    });
    await this.remove();
  }

  /** The marker goes last, so that what another program still holds stays hidden until the next start. */
  async remove(): Promise<void> {
    try {
      for (const name of await readdir(this.path)) {
        if (name !== DISCARD_MARKER) await rm(join(this.path, name), PATIENT_REMOVAL);
      }
      await rm(this.path, PATIENT_REMOVAL);
    } catch (error) {
      if (!isOneOf(codeOf(error), BUSY_CODES)) throw error;
    }
  }
}

export async function projectFolders(root: string): Promise<ProjectFolder[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch((error) => {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  });
  return entries
    .filter((entry) => entry.isDirectory() && SAFE_NAME.test(entry.name))
    .map(({ name }) => new ProjectFolder(root, name));
}

export interface SessionMark {
  sessionId: string;
  /** Earlier ones that broke off, each during the one after it. */
  brokenOffBefore: string[];
}

/** The session that has begun and not ended in good order. */
async function readSessionMark(root: string): Promise<SessionMark | undefined> {
  try {
    const { schemaVersion, sessionId, brokenOffBefore } = JSON.parse(
      await readFile(join(root, SESSION_MARKER), 'utf8'),
    );
    if (schemaVersion !== 1 || typeof sessionId !== 'string') return undefined;
    return { sessionId, brokenOffBefore: Array.isArray(brokenOffBefore) ? brokenOffBefore : [] };
  } catch {
    return undefined;
  }
}

/** Answers the new session, and those whose points the user has had no quiet moment to take up. */
export async function newSession(root: string): Promise<SessionMark> {
  const last = await readSessionMark(root);
  return {
    sessionId: randomUUID(),
    brokenOffBefore: last ? [...last.brokenOffBefore, last.sessionId].slice(-MOST_SESSIONS) : [],
  };
}

export async function markSession(root: string, mark: SessionMark): Promise<void> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  await writeMarker(join(root, SESSION_MARKER), { ...mark, startedAt: new Date().toISOString() });
}

/** What broke off before it is offered again, as long as the user has not decided on it. */
export async function unmarkSession(
  root: string,
  { sessionId, brokenOffBefore }: SessionMark,
): Promise<void> {
  if ((await readSessionMark(root))?.sessionId !== sessionId) return;
  const last = brokenOffBefore.at(-1);
  if (last) await markSession(root, { sessionId: last, brokenOffBefore: brokenOffBefore.slice(0, -1) });
  else await rm(join(root, SESSION_MARKER), { force: true });
}
