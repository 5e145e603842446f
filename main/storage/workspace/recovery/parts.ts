// The long lists and texts of a project's recovery point. They lie beside its outline, and are written once.

import { randomUUID } from 'node:crypto';
import type { PartGroup, RecoverySaveRequest } from '#bridge/contract/workspace.ts';
import { pathExists } from '#main/base/path-exists.ts';
import type { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import type { PartLength } from '#shared/workspace/snapshot-parts.ts';
import { isDamage } from '../qav-format.ts';
import { demand } from '../v1/layout.ts';
import type { ProjectFolder } from './folders.ts';

/** What is less stands in the point itself, so that an autosave after one decision writes one small file. */
const MOST_LOOSE_BYTES = 1024 ** 2;
const SPARE_BYTES = 8 * 1024 ** 2;
const MOST_PACK_BYTES = 1024 ** 3;

export interface StoredParts {
  /** By the name of the file, what stands in it one after another. */
  packs: Record<string, PartLength[]>;
  /** The JSON by id. */
  loose: Record<string, string>;
}

export const NO_PARTS: StoredParts = { packs: {}, loose: {} };

const bytesOf = (parts: readonly PartLength[]) => parts.reduce((sum, [, length]) => sum + length, 0);

/**
 * What the coming point needs: the packs that have some of it already, and the parts that none has. What the page sends
 * is written anew, since a pack of an earlier run may be damaged.
 */
export async function gatherParts(
  { gaps = [] }: Pick<RecoverySaveRequest, 'gaps'>,
  sent: ReadonlyMap<string, Uint8Array>,
  stored: StoredParts,
  folder: ProjectFolder,
) {
  const needed = new Set(gaps.flatMap(([, ids]) => ids));
  const isOnlyThere = ([id]: PartLength) => needed.has(id) && !sent.has(id);
  const packs: StoredParts['packs'] = {};
  for (const [name, parts] of Object.entries(stored.packs)) {
    if (parts.some(isOnlyThere) && (await pathExists(folder.pack(name).filePath))) packs[name] = parts;
  }
  const packed = Object.values(packs).flat();
  // The page is asked for all of it now and then, or what is long gone would pile up.
  const isWasteful = bytesOf(packed) > 2 * bytesOf(packed.filter(isOnlyThere)) + SPARE_BYTES;
  const fresh = new Map<string, Uint8Array>();
  for (const part of isWasteful ? [] : packed) if (!sent.has(part[0])) needed.delete(part[0]);
  for (const id of needed) {
    const bytes =
      sent.get(id) ?? (Object.hasOwn(stored.loose, id) ? Buffer.from(stored.loose[id]) : undefined);
    demand(bytes, 'WORKSPACE_RECOVERY_PART_MISSING', '自动恢复记录缺少未改动的内容');
    fresh.set(id, bytes);
  }
  return { packs: isWasteful ? {} : packs, fresh };
}

export function* partsIn({ parts = [], partBytes }: Partial<PartGroup>): Generator<[id: string, Uint8Array]> {
  let start = 0;
  for (const [id, length] of parts) {
    yield [id, partBytes?.subarray(start, start + length) ?? new Uint8Array()];
    start += length;
  }
}

export async function writeParts(
  { packs, fresh }: Awaited<ReturnType<typeof gatherParts>>,
  folder: ProjectFolder,
  objects: ProtectedObjectStore,
): Promise<StoredParts> {
  const parts = [...fresh].map(([id, { length }]): PartLength => [id, length]);
  const size = bytesOf(parts);
  demand(
    size <= MOST_PACK_BYTES,
    'WORKSPACE_RECOVERY_TOO_LARGE',
    '审查内容过大，无法自动保存；请保存为审查文件',
  );
  if (size <= MOST_LOOSE_BYTES) {
    const texts = [...fresh].map(([id, bytes]) => [id, Buffer.from(bytes).toString()]);
    return { packs, loose: Object.fromEntries(texts) };
  }
  const name = randomUUID();
  await objects.write({ ...folder.pack(name), plaintext: fresh.values() });
  return { packs: { ...packs, [name]: parts }, loose: {} };
}

/** Parsed, by id. Without those that are damaged or missing. */
export async function readParts(
  { packs, loose }: StoredParts,
  needed: ReadonlySet<string>,
  folder: ProjectFolder,
  objects: ProtectedObjectStore,
): Promise<Map<string, unknown>> {
  const values = new Map<string, unknown>();
  for (const [id, json] of Object.entries(loose)) values.set(id, JSON.parse(json));
  for (const [name, parts] of Object.entries(packs)) {
    const { filePath, objectType, objectId } = folder.pack(name);
    if (!(await pathExists(filePath))) continue;
    const bytes = await objects.readBuffer(filePath, objectType, objectId, MOST_PACK_BYTES).catch((error) => {
      if (!isDamage(error)) throw error;
    });
    let start = 0;
    for (const [id, length] of bytes ? parts : []) {
      if (needed.has(id)) values.set(id, JSON.parse(bytes?.toString('utf8', start, start + length) ?? ''));
      start += length;
    }
  }
  return values;
}
