// The manager, the hydrator and the transfer service together, on real files under real keys.

import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { expect, test, vi } from 'vitest';
import { createTestKeys } from '#tests/helpers/keys.ts';
import {
  FIXED_KEY,
  plainSources,
  projectOf,
  SECRET_NAME,
  scanDocument,
  sourceBytesOf,
  storedProject,
  streamedSources,
} from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { QavContainerManager } from './container-manager.ts';
import type { HydratedWorkspace, ProviderRegistry } from './hydrated-workspace.ts';
import { QavHydrator } from './hydrator.ts';
import { sniffQavFormat } from './qav-format.ts';
import { QavTransferService } from './transfer-service.ts';
import { QavV2SecureReader } from './v2/reader.ts';

/**
 * The path is relative, so the tests find the stored files only when they run from the folder that
 * holds `tests`.
 */
const STORED = 'tests/documents/stored';
const STORED_COPY = `${STORED}/review-transfer.qav`;
const STORED_PASSWORD = 'kF7yrmfhDZYEQzu_iZRFrw';

/**
 * Every call has keys and a folder of its own, so two calls stand for two computers. `null` gives
 * keys for which no password has been set.
 */
async function newMachine(password?: null) {
  const { keys } = await createTestKeys({ password });
  const folder = await temporaryFolder();
  const manager = new QavContainerManager(keys, '1.0.0');
  const path = join(folder, 'a.qav');
  return {
    keys,
    folder,
    path,
    manager,
    hydrator: new QavHydrator(manager),
    transfer: new QavTransferService(manager, keys),
    // Left out, `isV3` reaches `saveSnapshot` as `undefined`, and the default there picks the
    // layout. `true` or `false` overrules that choice.
    save: (snapshot = storedProject(), isV3?: boolean) =>
      manager.saveSnapshot(path, snapshot, streamedSources(snapshot), undefined, isV3),
  };
}

async function expectProject(opening: Promise<HydratedWorkspace>, snapshot = storedProject()): Promise<void> {
  const workspace = await opening;
  const sources: Record<string, Buffer> = {};
  for (const source of workspace.sources)
    sources[source.documentId] = await buffer(await source.openReadStream());
  // The sources can be read only while the file is open. Closing comes before the comparisons, so
  // that a mismatch leaves no open file behind.
  await workspace.close();
  expect(sources).toEqual(plainSources(snapshot));
  // The third layout gives every document all of its lists, also those that it didn't have.
  if (workspace.format === 'v3') expect(workspace.snapshot).toMatchObject(snapshot);
  else expect(workspace.snapshot).toEqual(snapshot);
}

test.each([
  [1, 'v2'],
  [2, 'v2'],
  [1, 'v3'],
])('a snapshot of schema %i comes back from %s, and only for the password', async (schemaVersion, layout) => {
  const { keys, path, hydrator, save } = await newMachine();
  const first = { ...scanDocument('a', { pages: 130 }), relativePath: '卷一/a.pdf' };
  const occurrenceAnchor = first.detection.entities[0].anchor;
  const texts = {
    id: '1',
    workspaceId: 'project-1',
    documentId: 'a',
    text: '一\n二',
    normalizedText: '',
    entityType: 'name',
    createdAt: '',
  };
  const project = projectOf([first, scanDocument('b')], {
    entitySelection: ['name'],
    rulesetSnapshot: { rules: [] },
    inheritedPseudonymProfile: { schemaVersion: 1, entries: [] },
    reviewDecisionEvents: [{ ...texts, action: 'excludeOccurrence', occurrenceAnchor }],
  });
  // `project` is spread over an empty project, and only the schema differs. An explicit `false`
  // keeps the second layout whatever the snapshot holds. The comparisons below use `project` and
  // not what was saved, because a snapshot of schema 1 comes back upgraded.
  expect(await save(projectOf([], { ...project, schemaVersion }), layout === 'v3')).toBe(layout);
  expect((await readFile(path)).includes(SECRET_NAME)).toBe(false);
  await expectProject(hydrator.open(path), project);
  // Locked keys refuse an ordinary opening, but a protected write still has to read the file:
  // otherwise work could not be saved once the keys are locked.
  keys.lock();
  await expect(hydrator.open(path)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_LOCKED' });
  await expectProject(hydrator.openForProtectedWrite(path), project);
});

test('a reader of the second layout alone opens no other, and while the keys are locked only for a write', async () => {
  const { keys, path, manager, save } = await newMachine();
  await save();
  const reader = await manager.openV2(path);
  expect(reader.listEntryNames()).toEqual(
    expect.arrayContaining(['manifest.json', 'documents/b/source.pdf']),
  );
  await reader.close();
  keys.lock();
  await expect(manager.openV2(path)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_LOCKED' });
  await (await manager.openV2ForProtectedWrite(path)).close();

  // This replaces the file at the same path. The refusal below has another name than the manager's
  // own errors: the third layout passes the manager's format check, and the reader of the second
  // layout turns it down.
  await save(storedProject(), true);
  await expect(manager.openV2ForProtectedWrite(path)).rejects.toMatchObject({ name: 'QavV2ArchiveError' });
  // The oldest format, by contrast, fails at the manager's first look at the file, before a key is
  // needed.
  await expect(manager.openV2(`${STORED}/review-v1.qav`)).rejects.toMatchObject({
    code: 'QAV_V2_FORMAT_REQUIRED',
  });
});

test('a document too large for one entry takes the project to the third layout', async () => {
  const document = scanDocument('a');
  // That is 64 × 1,048,576 = 67,108,864 characters, one byte each in UTF-8. `save` gets no layout
  // here, so the answer shows what `snapshotNeedsV3` decides.
  document.detection.documentText = 'x'.repeat(64 * 1024 ** 2);
  expect(await (await newMachine()).save(projectOf([document]))).toBe('v3');
});

test.each<[string, object]>([
  ['a route without confidence', { route: { selectedKey: '', systemKey: '' } }],
  ['a detection without findings', { detection: {} }],
])('a project that would not open again, with %s, does not replace a good one', async (_, fault) => {
  const { path, hydrator, save } = await newMachine();
  await save();
  // The fault is spread last and replaces the whole `route` or `detection` of a sound document.
  // The save has to fail by itself; an error at the next opening would come after the good file
  // had gone.
  await expect(save(projectOf([{ ...scanDocument('a'), ...fault }], { schemaVersion: 1 }))).rejects.toThrow();
  await expectProject(hydrator.open(path));
});

test('unfinished project work of the third layout is not opened', async () => {
  const { path, hydrator, save } = await newMachine();
  // Saving such a project succeeds. Only the hydrator refuses it, so the work is still in the
  // file.
  await save(
    storedProject({ projectModeSnapshot: { pendingEntityOccurrenceRefreshDocumentIds: ['a'] } }),
    true,
  );
  await expect(hydrator.open(path)).rejects.toMatchObject({ code: 'QAV_V3_RUNTIME_UNSUPPORTED' });
});

test('the stored files still open, and the oldest migrates', async () => {
  const { path, manager, hydrator, transfer } = await newMachine();
  // This file is opened with its key directly, past the manager and its key slots, since no test
  // machine could unwrap a slot made elsewhere.
  await expectProject(
    hydrator.openReader(await QavV2SecureReader.open(`${STORED}/review-v2.qav`, FIXED_KEY)),
  );
  await expectProject(hydrator.openReader(await transfer.openTransferCopy(STORED_COPY, STORED_PASSWORD)));
  expect(await manager.migrateLegacy(`${STORED}/review-v1-oldest.qav`, path)).toMatchObject({
    documentCount: 2,
    ocrPages: 2,
  });
  // The migrated file opens through the ordinary way: migration has sealed it under a new key with
  // a slot of this machine.
  await expectProject(hydrator.open(path));
});

test('a transfer copy opens on another machine, with its password only', async () => {
  const [here, there] = [await newMachine(), await newMachine()];
  await here.save(storedProject(), true);
  const { filePath, transferPassword } = await here.transfer.createTransferCopy(
    here.path,
    join(here.folder, 'copy.qav'),
  );
  expect(transferPassword).toMatch(/^[\w-]{22}$/);
  // Also where none is set yet: the user would think of a password in vain.
  for (const { hydrator } of [there, await newMachine(null)])
    await expect(hydrator.open(here.path)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_SLOT_INVALID' });
  // Local files and transfer copies are told apart in both directions. Even the machine that made
  // the copy doesn't open it as a workspace, and the right password doesn't make a copy of a local
  // file.
  await expect(here.hydrator.open(filePath)).rejects.toMatchObject({ code: 'QAV_V2_FORMAT_REQUIRED' });
  await expect(here.transfer.openTransferCopy(here.path, transferPassword)).rejects.toMatchObject({
    code: 'QAV_TRANSFER_FORMAT_REQUIRED',
  });
  await expect(there.transfer.openTransferCopy(filePath, 'wrong')).rejects.toMatchObject({
    code: 'TRANSFER_PASSWORD_INVALID',
  });
  // Receiving writes a local file for the other machine, which from then on opens without the
  // transfer password.
  await there.transfer.receiveTransferCopy(filePath, there.path, transferPassword);
  await expectProject(there.hydrator.open(there.path));
});

test('a copy that holds no workspace does not replace one', async () => {
  const { path, hydrator, transfer, save } = await newMachine();
  await save();
  const copy = await transfer.openTransferContainer(STORED_COPY, STORED_PASSWORD);
  // The container is a real one, opened with the right password; only its content is swapped. So
  // the failure comes after decryption, when the target could already be in danger.
  vi.spyOn(copy, 'createReadStream').mockReturnValue(Readable.from([Buffer.from('no archive')]) as never);
  vi.spyOn(transfer, 'openTransferContainer').mockResolvedValue(copy);
  await expect(transfer.receiveTransferCopy(STORED_COPY, path, STORED_PASSWORD)).rejects.toThrow();
  await expectProject(hydrator.open(path));
});

test('the file stays open exactly as long as one of its sources is registered', async () => {
  const { path, hydrator, save } = await newMachine();
  await save();
  const providers: Parameters<ProviderRegistry['registerProvider']>[0]['provider'][] = [];
  const registry: ProviderRegistry = {
    async registerProvider({ fileName, provider }) {
      // `providers` never shrinks, so the limit of three counts across both workspaces below: two
      // sources of the first, then one of the second.
      if (providers.length === 3) throw new Error('full');
      // `push` answers the new length, so the first provider gets id 0, the second 1, and an id is
      // also the index by which `release` finds it.
      return { sourceRef: { id: `${providers.push(provider) - 1}`, fileName } };
    },
    release: vi.fn((ids: readonly string[]) => Promise.all(ids.map((id) => providers[Number(id)].close()))),
  };
  const afterRelease = vi.fn();
  const workspace = await hydrator.open(path);
  expect(await workspace.registerSources(registry, afterRelease)).toMatchObject({ b: { id: '1' } });
  // Closing one source twice must count once. Counted twice, it would bring two open sources down
  // to none and close the file under `b`.
  await registry.release(['0', '0']);
  // The arguments are a start and a length: 3 bytes from 5 are bytes 5 to 7, which `subarray`
  // writes as 5 to 8.
  expect(await providers[1].readRange(5, 3)).toEqual(sourceBytesOf('b').subarray(5, 8));
  await registry.release(['1']);
  expect([workspace.closed, afterRelease.mock.calls.length]).toEqual([true, 1]);

  const second = await hydrator.open(path);
  // The second workspace registers its first source under id 2, and the next one meets the limit.
  // That one source has to be released again and the file closed, or a failed opening would keep
  // the file busy.
  await expect(second.registerSources(registry)).rejects.toThrow('full');
  expect(registry.release).toHaveBeenLastCalledWith(['2']);
  expect(second.closed).toBe(true);
});

test('a file is told by its first bytes', async () => {
  const path = join(await temporaryFolder(), 'a.qav');
  await expect(sniffQavFormat(path)).rejects.toMatchObject({
    code: 'QAV_FORMAT_READ_FAILED',
    message: expect.stringContaining('已被移动或删除'),
  });
  // Three bytes are too few to tell any format, even if they begin like a ZIP file. The eight of
  // the PDF are enough, and match neither format.
  for (const [start, text] of [
    ['PK\x03', '过短'],
    ['%PDF-1.7', '既不是'],
  ]) {
    await writeFile(path, start);
    await expect(sniffQavFormat(path)).rejects.toThrow(text);
  }
  // A transfer copy is a secure container too, so the message says what it is instead of calling
  // it unknown.
  await expect(sniffQavFormat(STORED_COPY)).rejects.toThrow('安全容器不是 QAV 工作区：这是传输副本');
  expect(await sniffQavFormat(`${STORED}/review-v2.qav`)).toBe('v2');
});
