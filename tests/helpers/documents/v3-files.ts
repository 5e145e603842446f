// Review files of the third layout under `FIXED_KEY`, written, opened and forged.

import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { readZipEntry } from '#main/base/zip/ranged-zip.ts';
import { writeZip } from '#main/base/zip/zip-writer.ts';
import { writeSecureContainer } from '#main/storage/container/secure-container.ts';
import { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import { openContainerZip } from '#main/storage/workspace/container-zip.ts';
import type { QavV3Manifest } from '#main/storage/workspace/v3/layout.ts';
import type { QavV3WriteRequest } from '#main/storage/workspace/v3/planning/plan.ts';
import { QavV3SecureReader } from '#main/storage/workspace/v3/reader.ts';
import { writeQavV3 } from '#main/storage/workspace/v3/writer.ts';
import type { WorkspaceSnapshot, WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { FIXED_KEY, SECRET_NAME, streamedSources } from '../review-files.ts';
import { temporaryFolder } from '../temporary-folder.ts';

export const PROJECT_MODE = {
  schemaVersion: 1,
  sharedMapping: [
    [`name:${SECRET_NAME}`, '甲'],
    ['name:李四', '乙'],
    ['name:王五', '丙'],
  ],
  typeCounters: [['name', 3]],
  mergeSnapshots: [
    { canonicalKey: 'name:李四', entries: [{ key: 'name:小李', token: '丁', canonical: null }] },
  ],
  fileOverrides: [
    { documentId: 'a', entries: [['name:李四', '戊']] },
    { documentId: 'b', entries: [['name:王五', '己']] },
  ],
};

export async function newFilePath(): Promise<string> {
  return join(await temporaryFolder(), '案卷.qav');
}

export function saveV3(
  filePath: string,
  project: WorkspaceSnapshot,
  more: Partial<QavV3WriteRequest> = {},
): Promise<QavV3Manifest> {
  const snapshot = project as WorkspaceSnapshotV2;
  return writeQavV3({
    filePath,
    snapshot,
    sources: streamedSources(snapshot),
    dek: FIXED_KEY,
    keySlots: [],
    appVersion: '1.0.0',
    ...more,
  });
}

export async function openV3(filePath: string): Promise<QavV3SecureReader> {
  const reader = await QavV3SecureReader.open(filePath, FIXED_KEY);
  onTestFinished(() => reader.close());
  return reader;
}

export async function saveAndOpenV3(
  project: WorkspaceSnapshot,
  more?: Partial<QavV3WriteRequest>,
): Promise<QavV3SecureReader> {
  const filePath = await newFilePath();
  await saveV3(filePath, project, more);
  return openV3(filePath);
}

export type Forgery = (manifest: QavV3Manifest, entries: Map<string, Buffer | string>) => unknown;

/** What somebody with the key could make of a file. "@@" in a name becomes "..", which our writer would refuse. */
export async function forge(filePath: string, change: Forgery): Promise<string> {
  const secure = await SecureContainerReader.open(filePath, FIXED_KEY);
  const zip = await openContainerZip(secure, {});
  const entries = new Map<string, Buffer | string>();
  for (const entry of zip.entries.values()) entries.set(entry.name, await readZipEntry(zip, entry));
  await secure.close();
  const manifest = JSON.parse(String(entries.get('manifest.json')));
  change(manifest, entries);
  entries.set('manifest.json', JSON.stringify(manifest));

  const forged = writeZip(
    [...entries].map(([name, data]) => ({ name, data, isCompressed: !name.endsWith('source.pdf') })),
  );
  const bytes = Buffer.concat(await forged.toArray())
    .toString('latin1')
    .replaceAll('/@@/', '/../');
  async function* input() {
    yield Buffer.from(bytes, 'latin1');
  }
  const outputPath = await newFilePath();
  await writeSecureContainer({
    outputPath,
    input: input(),
    dek: FIXED_KEY,
    objectType: 'qav-workspace',
    objectId: secure.header.objectId,
  });
  return outputPath;
}
