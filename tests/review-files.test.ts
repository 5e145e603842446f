// Review files and recovery points in the real application. The tests go on from each other, like one user's day.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { zipSync } from 'fflate';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { Envelope } from '#bridge/contract/envelope.ts';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import type { OpenedProject, ProjectContent } from '#bridge/contract/workspace.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { startTestApp, type TestApp } from './app.ts';
import { entriesWith, makeDocx } from './helpers/documents/docx-fixtures.ts';
import { MARKDOWN_SOURCE, markdownDocument, wordDocument } from './helpers/documents/review-documents.ts';
import { filesBelow } from './helpers/files-below.ts';
import { registerFile } from './helpers/page-calls.ts';
import {
  oldestEntries,
  projectOf,
  SECRET_NAME,
  scanDocument,
  sourceBytesOf,
  storedProject,
} from './helpers/review-files.ts';

type WorkspaceBridge = NonNullable<Window['pelno']>['workspace'];
type Member = Exclude<keyof WorkspaceBridge, 'getSaveResult'>;
type DataOf<Name extends Member> = NonNullable<
  Extract<Awaited<ReturnType<WorkspaceBridge[Name]>>, { success: true }>['data']
>;

const PASSWORD = '一个口令 2026';
const WORD = makeDocx({ body: ['民事起诉状', `原告：${SECRET_NAME}，电话：13766554433。`] });
const PROJECT = projectOf([
  { ...wordDocument('w'), fileName: `${SECRET_NAME}.docx` },
  markdownDocument('m'),
] as { id: string }[]);

const folder = mkdtempSync(join(tmpdir(), 'tavrin-review-files-'));
const pathOf = (name: string) => join(folder, name);
const filePath = pathOf(`${SECRET_NAME}案.qav`);
let app: TestApp;

function ask<Name extends Member>(
  name: Name,
  ...args: Parameters<WorkspaceBridge[Name]>
): Promise<Envelope<DataOf<Name>>> {
  return app.page.evaluate(
    (member, values) =>
      (window.pelno!.workspace[member as Member] as (...args: unknown[]) => never)(...values),
    name as string,
    args as unknown[],
  );
}

async function get<Name extends Member>(
  name: Name,
  ...args: Parameters<WorkspaceBridge[Name]>
): Promise<DataOf<Name>> {
  const answer = await ask(name, ...args);
  if (!answer.success) throw new Error(`${answer.error.code} ${answer.error.message}`);
  return answer.data;
}

const unlock = async () =>
  expect(await app.page.evaluate((text) => window.pelno!.auth.verifyPassword(text), PASSWORD)).toMatchObject({
    success: true,
  });

async function startNewProfile(): Promise<TestApp> {
  const started = await startTestApp();
  expect(await started.page.evaluate((text) => window.pelno!.auth.setPassword(text), PASSWORD)).toMatchObject(
    { success: true },
  );
  return started;
}

function contentOf(snapshot: WorkspaceSnapshot, sourceRefs: ProjectContent['sourceRefs']): ProjectContent {
  return {
    projectId: snapshot.projectId,
    revision: snapshot.contentRevision,
    snapshot,
    sourceRefs,
    format: 'v2',
  };
}

async function expectExportable({ sourceRefs }: Pick<OpenedProject, 'sourceRefs'>): Promise<void> {
  for (const [id, sourceRef] of Object.entries(sourceRefs)) {
    const answer = await app.page.evaluate(
      async (sourceRef, outputDir) => {
        const { desensitization } = window.pelno!;
        const { matches } = (await desensitization.detectOnly({
          sourceRef,
          enabledRules: [],
        })) as DetectOnlyResult;
        return desensitization.apply({ sourceRef, matches, outputDir });
      },
      sourceRef,
      mkdtempSync(pathOf('out-')),
    );
    expect(answer).toMatchObject({ success: true });
    const masked = readFileSync((answer as ApplySuccess).outputPath);
    const holds = (text: string) =>
      id === 'w' ? entriesWith(text, masked).length > 0 : masked.includes(text);
    expect([holds('原告'), holds(SECRET_NAME)]).toEqual([true, false]);
  }
}

function filesWithText(root: string): string[] {
  const forms = [Buffer.from(SECRET_NAME), Buffer.from(SECRET_NAME, 'utf16le'), WORD.subarray(-200)];
  return filesBelow(root)
    .map(({ path, bytes }) => ({ name: relative(root, path), bytes }))
    .filter(
      ({ name, bytes }) =>
        !name.startsWith('test-control') &&
        (name.includes(SECRET_NAME) || forms.some((form) => bytes.includes(form))),
    )
    .map(({ name }) => name);
}

beforeAll(async () => {
  app = await startNewProfile();
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('a project is saved, and exported from its file when the originals are gone', async () => {
  writeFileSync(pathOf('w.docx'), WORD);
  writeFileSync(pathOf('m.md'), MARKDOWN_SOURCE);
  const content = contentOf(PROJECT, {
    w: await registerFile(app.page, pathOf('w.docx')),
    m: await registerFile(app.page, pathOf('m.md')),
  });
  app.dialogs.answer([filePath.replace('.qav', '')]);
  const first = await get('saveAs', { ...content, suggestedName: 'a:b?.QAV', sourceFilePath: null });
  expect(app.dialogs.asked().at(-1)).toMatchObject({ title: '另存一份审查进度', defaultPath: 'a_b_.qav' });
  for (const name of ['w.docx', 'm.md']) rmSync(pathOf(name));

  const second = await ask('save', { ...content, sourceRefs: first.sourceRefs, filePath, requestId: 'r' });
  expect(second).toMatchObject({ data: { filePath, format: 'v2' } });
  expect(await app.page.evaluate(() => window.pelno!.workspace.getSaveResult({ requestId: 'r' }))).toEqual({
    state: 'completed',
    receipt: second,
  });
  expect(readFileSync(filePath).includes(SECRET_NAME)).toBe(false);

  // The name without its ending would replace that file unasked.
  app.dialogs.answer([filePath.replace('.qav', '')]);
  app.dialogs.answer(1);
  expect(await ask('selectSavePath', {})).toEqual({ success: true, data: null });

  app.dialogs.answer([filePath]);
  const opened = await get('openDialog');
  expect(opened.snapshot).toEqual(PROJECT);
  await expectExportable(opened);
});

test('an autosaved project is offered after a kill, and not after a close', async () => {
  // A run of its own: detection keeps a plain copy of a Word file, which after a kill stays until the next start.
  await app.stop({ keepData: true });
  app = await startTestApp({ userData: app.userData });
  await unlock();
  const changed = { ...PROJECT, contentRevision: 2 };
  const { sourceRefs } = await get('open', { filePath });
  const saved = await get('save', { ...contentOf(PROJECT, sourceRefs), filePath });
  await get('saveRecovery', contentOf(changed, saved.sourceRefs));
  app.process.kill('SIGKILL');
  await app.stop({ keepData: true });
  expect(filesWithText(app.userData)).toEqual([]);

  app = await startTestApp({ userData: app.userData });
  expect(await get('listRecent')).toMatchObject([{ filePath, displayName: `${SECRET_NAME}案` }]);
  expect(await get('listRecoveryPrompts')).toMatchObject([{ projectName: '受保护的临时审查' }]);
  expect(await ask('open', { filePath })).toMatchObject({ error: { code: 'KEY_HIERARCHY_LOCKED' } });
  await unlock();
  expect(await get('listRecoveryPrompts')).toMatchObject([
    { projectName: '借款纠纷', lastAutosavedRevision: 2 },
  ]);
  const recovered = await get('openRecovery', { projectId: PROJECT.projectId });
  expect(recovered.snapshot).toEqual(changed);
  await expectExportable(recovered);

  await get('saveRecovery', contentOf(changed, recovered.sourceRefs));
  await (await app.page.createCDPSession()).send('Page.close');
  await app.ended;
  await app.stop({ keepData: true });
  app = await startTestApp({ userData: app.userData });
  await unlock();
  expect([await get('listRecoveryPrompts'), (await get('listRecoveries')).length]).toEqual([[], 1]);
});

test('a plain file migrates; one that is too large to open is offered that', async () => {
  const old = storedProject({ schemaVersion: 1 });
  const sourceFilePath = pathOf('旧.qav');
  writeFileSync(sourceFilePath, zipSync(oldestEntries(old)));
  app.dialogs.answer([pathOf('新.qav')]);
  expect(await get('migrateV1ToV2', { sourceFilePath })).toMatchObject({ documentCount: 2, ocrPages: 2 });
  expect(await get('open', { filePath: pathOf('新.qav') })).toMatchObject({
    format: 'v2',
    snapshot: storedProject(),
  });

  const scans = Array.from({ length: 2000 }, (_, number) => scanDocument(`d${number}`, { findings: 0 }));
  const large = zipSync(oldestEntries(projectOf(scans, { schemaVersion: 1 })));
  writeFileSync(sourceFilePath, large);
  app.dialogs.answer(1);
  expect(await ask('open', { filePath: sourceFilePath })).toMatchObject({
    error: { code: 'QAV_V2_MIGRATION_CANCELED' },
  });
  app.dialogs.answer(0);
  app.dialogs.answer([pathOf('旧_V2.qav')]);
  expect(await get('open', { filePath: sourceFilePath })).toMatchObject({
    filePath: pathOf('旧_V2.qav'),
    snapshot: { documents: { length: 2000 } },
  });
  expect(app.dialogs.asked().at(-1)?.defaultPath).toBe(pathOf('旧_V2.qav'));
  expect(readFileSync(sourceFilePath).equals(large)).toBe(true);
});

test('a project that outgrows the second layout goes to the third', async () => {
  writeFileSync(pathOf('a.pdf'), sourceBytesOf('a'));
  const request = {
    ...contentOf(projectOf([scanDocument('a')]), { a: await registerFile(app.page, pathOf('a.pdf')) }),
    filePath: pathOf('大.qav'),
  };
  const outcome = await app.page.evaluate(async (request) => {
    const { workspace } = window.pelno!;
    const { entities } = request.snapshot.documents[0].detection;
    while (entities.length < 7000)
      entities.push({ ...entities[0], id: `e${entities.length}`, normalizedText: '案'.repeat(3300) });
    const saved = await workspace.save(request);
    if (!saved.success) return saved.error;
    const opened = await workspace.open({ filePath: request.filePath });
    if (!opened.success) return opened.error;
    const found = opened.data.snapshot.documents[0].detection.entities;
    return [saved.data.format, opened.data.format, found.length, found.at(-1)?.normalizedText.length];
  }, request);
  expect(outcome).toEqual(['v3', 'v3', 7000, 3300]);
});

test('under another profile only a transfer copy opens, with its password', async () => {
  app.dialogs.answer([filePath]);
  expect(await ask('createTransfer', { filePath })).toMatchObject({
    error: { code: 'QAV_TRANSFER_TARGET_CONFLICT' },
  });
  app.dialogs.answer([pathOf('副本.qav')]);
  const { transferPassword } = await get('createTransfer', { filePath });
  await app.stop({ keepData: true });
  expect(filesWithText(app.userData)).toEqual([]);
  rmSync(app.userData, { recursive: true });

  app = await startNewProfile();
  expect(await ask('open', { filePath })).toMatchObject({
    error: { message: expect.stringContaining('另一台电脑') },
  });
  app.dialogs.answer([pathOf('副本.qav')]);
  expect(await ask('receiveTransfer', { transferPassword: 'not this one' })).toMatchObject({
    error: { code: 'TRANSFER_PASSWORD_INVALID' },
  });
  app.dialogs.answer([pathOf('副本.qav')]);
  const received = await get('receiveTransfer', { transferPassword });
  expect([received.snapshot, await get('listRecent')]).toEqual([PROJECT, []]);
  await expectExportable(received);
});
