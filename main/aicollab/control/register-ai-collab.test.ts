import { once } from 'node:events';
import { copyFile, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AiCollabRequests } from '#bridge/contract/ai-collab.ts';
import type { McpConnectorRequests } from '#bridge/contract/mcp-connectors.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { AuthSessions } from '#main/service/auth/auth-sessions.ts';
import type { DesktopWindow } from '#platform/types.ts';
import { CALLER, GRANTED } from '#tests/helpers/ai-jobs.ts';
import { createTestKeys } from '#tests/helpers/keys.ts';
import { registerAiCollab } from './register-ai-collab.ts';

type Requests = AiCollabRequests & McpConnectorRequests;

const handlers = vi.hoisted(() => new Map<string, (page: unknown, request?: unknown) => unknown>());
const user = vi.hoisted(() => ({ clipboard: '', folder: '', choice: 0 }));
vi.mock('#main/base/channels.ts', () => ({
  handle: handlers.set.bind(handlers),
  sendToPage: (page: { received: unknown[] }, channel: string, payload: unknown) =>
    page.received.push([channel, payload]),
}));
vi.mock('#platform/dialogs.ts', () => ({
  showOpenDialog: async () => ({ filePaths: user.folder ? [user.folder] : [] }),
  showMessageBox: async () => user.choice,
}));
vi.mock('#platform/clipboard.ts', () => ({
  writeClipboardText: async (text: string) => {
    user.clipboard = text;
  },
  // As Windows gives it back.
  readClipboardText: async () => user.clipboard.replaceAll('\n', '\r\n'),
}));

function fakeWindow() {
  const raised: string[] = [];
  const closed: (() => void)[] = [];
  const received: [string, { jobId: string }][] = [];
  const window = {
    isMinimized: true,
    isVisible: true,
    restore: () => raised.push('restore'),
    show: () => raised.push('show'),
    focus: () => raised.push('focus'),
    on: (_: string, listener: () => void) => closed.push(listener),
  } as unknown as DesktopWindow;
  const page = { id: 7, window, received };
  Object.assign(window, { page });
  const close = () => {
    for (const listener of closed) listener();
  };
  return { window, page, raised, received, close };
}

async function openDoor() {
  const { keys, folder } = await createTestKeys();
  setUserDataPath(folder);
  vi.stubEnv('MORVEK_APP_ROOT', folder);
  const adapter = join(folder, 'apps', 'morvek-mcp', 'dist', 'server.js');
  await mkdir(dirname(adapter), { recursive: true });
  await writeFile(adapter, '');
  const sessions = new AuthSessions();
  const door = registerAiCollab({
    keys,
    sessions,
    readApprovedTokens: async () => [],
    readOriginals: async () => ({}),
    captureSourceSnapshot: async () => undefined,
    getConfigurationCatalog: async () => ({ profiles: [], ruleSets: [] }),
    ocrStatus: () => ({ state: 'ready' }),
  });
  onTestFinished(async () => {
    await door.stop();
    vi.unstubAllEnvs();
  });
  const main = fakeWindow();
  door.bindWindow(main.window);
  const ask = async <Channel extends keyof Requests>(
    channel: Channel,
    request?: Parameters<Requests[Channel]>[0],
    page: unknown = main.page,
  ) => (await handlers.get(channel)!(page, request)) as ReturnType<Requests[Channel]>;
  return { door, main, ask, sessions, folder, root: join(folder, 'ai-collab') };
}

/** As the adapter does it. */
async function callGateway(root: string, method: string, params: object) {
  const address = JSON.parse(await readFile(join(root, 'runtime', 'gateway-v1.json'), 'utf8'));
  const connection = connect(address.pipeName);
  await once(connection, 'connect');
  const { sessionSecret } = address;
  connection.write(`${JSON.stringify({ id: '1', sessionSecret, caller: CALLER, method, params })}\n`);
  const [line] = await once(createInterface({ input: connection }), 'line');
  connection.destroy();
  return JSON.parse(line);
}

test('only the page of a bound window is served', async () => {
  const { ask, main, sessions, door } = await openDoor();
  await door.publish();
  const stranger = fakeWindow().page;
  for (const channel of handlers.keys() as Iterable<keyof Requests>) {
    const answer = await ask(channel, undefined, stranger);
    if (Array.isArray(answer)) expect(answer).toEqual([]);
    else if (answer)
      expect(answer).toMatchObject({ success: false, error: expect.stringMatching(/^仅主窗口/) });
  }
  // The user's own page gets a sentence for a request that lacks everything, and never a failed call.
  expect(await ask('ai-collab:open-task')).toEqual({
    success: false,
    error: '任务不存在',
    errorCode: 'JOB_NOT_AVAILABLE',
  });
  sessions.markWindowVerified(main.page.id);
  main.close();
  expect(sessions.isWindowVerified(main.page.id)).toBe(false);
  expect(await ask('mcp-connectors:get-status')).toBeUndefined();
});

test('an assistant that was set up asks, the user grants, and a document that cannot be taken in is asked for again', async () => {
  const { ask, main, door, folder, root } = await openDoor();
  expect(await ask('ai-collab:open-task', { jobId: '' })).toEqual({
    success: false,
    error: '正在检查 AI 协作组件…',
  });
  expect(await ask('ai-collab:list-pending')).toEqual([]);
  await door.publish();
  expect(await ask('mcp-connectors:get-status')).toMatchObject({ allowed: true, runtimeState: 'ready' });

  const sourcePath = join(folder, '合同.docx');
  const start = () => callGateway(root, 'start_secure_review', { purpose: 'contract_review', sourcePath });
  await writeFile(sourcePath, 'no Word document');
  expect(await start()).toMatchObject({ error: { code: 'MCP_CONNECTOR_NOT_CONFIGURED' } });
  expect(await ask('mcp-connectors:copy-setup', { id: 'workbuddy' })).toMatchObject({ success: true });
  expect(JSON.parse(user.clipboard)).toHaveProperty('mcpServers.morvek');
  const { jobId } = (await start()).result;

  expect(main.raised).toEqual(['restore', 'focus']);
  expect(main.received).toMatchObject([['ai-collab:open-job', { jobId }]]);
  expect(await ask('ai-collab:consume-open-job')).toMatchObject({ jobId });
  expect(await ask('ai-collab:consume-open-job')).toBeUndefined();
  const { connectors } = (await ask('mcp-connectors:get-status'))!;
  expect(connectors.find(({ id }) => id === 'workbuddy')?.state).toBe('verified');

  expect(await ask('ai-collab:authorize', { jobId, authorization: GRANTED })).toMatchObject({
    success: false,
  });
  expect(await ask('ai-collab:list-pending')).toMatchObject([
    { jobId, status: 'waiting_for_session_authorization' },
  ]);
  await copyFile('tests/documents/word/起诉状.docx', sourcePath);
  expect(await ask('ai-collab:authorize', { jobId, authorization: GRANTED })).toMatchObject({
    success: true,
    job: { jobId, status: 'waiting_for_human_review' },
  });

  await door.stop();
  expect(await readdir(join(root, 'runtime'))).toEqual([]);
  expect(await ask('ai-collab:cancel', { jobId })).toEqual({ success: false, error: 'AI 协作服务已停止。' });
});

test('unreadable records are set aside only when the user agrees', async () => {
  const { ask, door, root } = await openDoor();
  await mkdir(root, { recursive: true });
  await writeFile(join(root, 'jobs-v1.zid'), 'damaged');
  await door.publish();
  const needsRepair = { taskStorage: { code: 'AI_JOB_INDEX_RECOVERY_REQUIRED' } };
  expect(await ask('mcp-connectors:get-status')).toMatchObject(needsRepair);
  user.choice = 0;
  expect(await ask('ai-collab:repair-task-storage')).toEqual({ success: false, canceled: true });
  expect(await ask('mcp-connectors:get-status')).toMatchObject(needsRepair);
  user.choice = 1;
  expect(await ask('ai-collab:repair-task-storage')).toEqual({ success: true, job: [] });
  expect((await ask('mcp-connectors:get-status'))?.taskStorage).toBeUndefined();
});

test('a chosen folder becomes that of its kind', async () => {
  const { ask, folder } = await openDoor();
  user.folder = '';
  expect(await ask('mcp-connectors:choose-folder', { kind: 'restored' })).toEqual({
    success: false,
    canceled: true,
  });
  user.folder = join(folder, '还原');
  await ask('mcp-connectors:choose-folder', { kind: 'restored' });
  user.folder = join(folder, '脱敏');
  expect(await ask('mcp-connectors:choose-folder')).toMatchObject({
    settings: { restoredOutputDir: join(folder, '还原'), sanitizedOutputDir: join(folder, '脱敏') },
  });
});
