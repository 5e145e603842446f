/*
 * Runs the registry against real files in a temporary folder, so what it stores, copies and starts
 * can be checked on disk. Every test gets its registry from setUp, which by default reports a
 * ready service and a machine on which no client is found; a test overrides just the options that
 * it is about. Components come into being by writing files below the resources folder, and leaving
 * one out brings about the matching refusal. Several tests go through a series of refusals first
 * and then supply what was lacking, so the order of their steps matters.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import type { AiCollabServiceState } from '#shared/aicollab/connectors.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { type ConnectorRegistryOptions, McpConnectorRegistry } from './connector-registry.ts';

const READY: AiCollabServiceState = { state: 'ready', allowed: true, message: '已就绪' };
/**
 * Four bytes are enough to count as a JPEG here, as only the first three are compared.
 */
const JPEG = Buffer.of(0xff, 0xd8, 0xff, 0xe0);
const PNG = Buffer.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);

/**
 * Makes the parent folders too, and hands the path back so that a call can stand where the path is
 * needed. Mode 0o755 matters for the shell script that plays a client further down; without it
 * that script could not be started.
 */
function put(path: string, content: string | Buffer = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, { mode: 0o755 });
  return path;
}

/**
 * The overrides are spread last and replace whole entries: a test that passes `machine` must give
 * all four of its fields. With platform linux the search for clients ends at once, so a client
 * counts as installed only if a test supplies a finder for it.
 */
async function setUp(options: Partial<ConnectorRegistryOptions> = {}) {
  const folder = await temporaryFolder();
  const registry = new McpConnectorRegistry({
    userDataPath: join(folder, 'data'),
    documentsPath: () => join(folder, 'documents'),
    appPath: '/opt/tavrin',
    resourcesPath: join(folder, 'resources'),
    isInstalled: true,
    serviceState: () => READY,
    machine: { platform: 'linux', env: {}, driveRoots: [], registryTool: '' },
    ...options,
  });
  const file = join(folder, 'data/ai-collab/mcp-connectors.json');
  // Without content the file holds its own name, which lets a test tell later which source a
  // copied file came from.
  const resource = (name: string, content?: string | Buffer) =>
    put(join(folder, 'resources', name), content ?? name);
  return { folder, registry, file, resource };
}

test('of a stored file whatever can’t be used is replaced by its default', async () => {
  const { folder, registry, file } = await setUp();
  const defaults = {
    schemaVersion: 1,
    selected: [],
    verifiedAt: {},
    sanitizedOutputDir: join(folder, 'documents/Tavrin/脱敏文件'),
    restoredOutputDir: join(folder, 'documents/Tavrin/还原文件'),
    shareRestorePassword: false,
  };
  expect(await registry.readSettings()).toEqual(defaults);
  // JSON that breaks off is treated like a file that isn't there: defaults, and no error.
  put(file, '{"selected":');
  expect(await registry.readSettings()).toEqual(defaults);
  const time = '2026-01-02T03:04:05.678Z';
  // Each field is judged by itself. The unknown id and the second 'zuv' go, leaving ['zuv'];
  // 'soon' is no time and 'other' no client, so one time stays; `a/../b` is normalised to `b`; the
  // relative folder gives way to the default. The stored true for sharing the password is read as
  // false.
  put(
    file,
    JSON.stringify({
      selected: ['zuv', 'other', 'zuv'],
      verifiedAt: { zuv: time, qwenwork: 'soon', other: time },
      sanitizedOutputDir: `${folder}/a/../b`,
      restoredOutputDir: 'relative',
      shareRestorePassword: true,
    }),
  );
  const sanitizedOutputDir = join(folder, 'b');
  const read = { ...defaults, selected: ['zuv'], verifiedAt: { zuv: time }, sanitizedOutputDir };
  expect(await registry.readSettings()).toEqual(read);
});

test('a folder is made and saved; a refused change saves nothing and holds up no other', async () => {
  const { folder, registry, file } = await setUp();
  const before = await registry.getAutomationSettings();
  const occupied = put(join(folder, 'occupied'));
  // Each update stands with the text of its refusal. The path of 1025 characters is refused just
  // like a relative one. ENOTDIR comes from the file system, because a plain file lies where a
  // parent folder would have to be. The last two show that the folders may neither coincide nor
  // have the restored one inside the sanitized one.
  const refused: [unknown, string | RegExp][] = [
    [null, '自动化设置无效'],
    [{ sanitizedOutputDir: 'relative' }, '请选择有效的本机绝对文件夹路径'],
    [{ restoredOutputDir: `/${'a'.repeat(1024)}` }, '请选择有效的本机绝对文件夹路径'],
    [{ shareRestorePassword: true }, '保密密码只能在Tavrin本机输入，不能交给 AI 助手'],
    [{ restoredOutputDir: join(occupied, 'below') }, /ENOTDIR/],
    // What the assistant may read must not hold what was restored.
    [{ restoredOutputDir: join(before.sanitizedOutputDir, '还原') }, '不能与脱敏文件目录相同'],
    [{ sanitizedOutputDir: before.restoredOutputDir }, '不能与脱敏文件目录相同'],
  ];
  // None of these is awaited yet, so all seven are under way when the accepted change is asked
  // for. That shows that a rejected turn lets the next one run.
  const changes = refused.map(([update, text]) =>
    expect(registry.updateAutomationSettings(update)).rejects.toThrow(text),
  );
  const restoredOutputDir = join(folder, 'restored');
  const accepted = registry.updateAutomationSettings({ restoredOutputDir });
  // This read takes its turn behind the accepted change and therefore already sees the new folder,
  // although the change itself has not been awaited.
  expect(await registry.getAutomationSettings()).toEqual({ ...before, restoredOutputDir });
  await Promise.all([...changes, accepted]);
  // Only the folder named in the update is made; the other default folder is not created along
  // with it.
  expect([restoredOutputDir, before.sanitizedOutputDir].map(existsSync)).toEqual([true, false]);
  expect(readFileSync(file, 'utf8')).toMatch(/^\{\n {2}"schemaVersion": 1,.*\}\n$/s);
});

test('the snapshot tells how far each client is, and none goes on while the service is down', async () => {
  // The registry gets a function that reads this variable, so assigning to it later changes the
  // state for a registry that already exists.
  let service = READY;
  const { registry } = await setUp({
    serviceState: () => service,
    finders: { zuv: async () => '/zuv/harness.exe', qwenwork: () => Promise.reject(new Error()) },
  });
  // Marking as verified also selects, which puts workbuddy ahead of qwenwork in the stored order.
  // The snapshot lists clients in the fixed order of the ids instead, hence the two different
  // orders expected below.
  await registry.markVerified('workbuddy');
  const { connectors } = await registry.markSetupPrepared('qwenwork');
  // The finder of qwenwork rejects, which counts as not installed, yet its setup can still be
  // copied. For zuv it is the other way round: found on the machine, but not selected, so the user
  // still has something to do.
  expect(connectors).toMatchObject([
    { id: 'qwenwork', selected: true, installed: false, state: 'ready', canCopySetup: true },
    { id: 'workbuddy', selected: true, state: 'verified', detail: expect.stringContaining('最近成功调用：') },
    { id: 'zuv', selected: false, installed: true, canOpen: true, state: 'action_required' },
  ]);
  expect(await registry.getConfiguredConnectors()).toEqual(['workbuddy', 'qwenwork']);
  expect(await registry.getSelectedConnector()).toBe('workbuddy');
  await expect(registry.markSetupPrepared('other')).rejects.toThrow('未知 AI 助手');

  service = { state: 'starting', allowed: false, code: 'MCP_STARTING', message: '正在启动…' };
  const down = await registry.getSnapshot();
  expect(down).toMatchObject({ allowed: false, accessCode: 'MCP_STARTING', runtimeState: 'starting' });
  // The state becomes 'error' even for the client that was verified before, since the service
  // comes ahead of what is stored.
  expect(down.connectors.every((entry) => entry.state === 'error' && !entry.canCopySetup)).toBe(true);
  await expect(registry.getSetupText('qwenwork')).rejects.toThrow(service.message);
  await expect(registry.prepareZuvPlugin()).rejects.toThrow(service.message);
});

test('the configuration starts the adapter as that client, and names what is missing', async () => {
  const { folder, registry, resource } = await setUp();
  // The runtime is checked before the adapter, so the first message is about the runtime although
  // neither file exists yet.
  await expect(registry.getSetupText('qwenwork')).rejects.toThrow('AI 协作运行组件缺失，请修复安装');
  const command = resource('mcp-runtime/node');
  await expect(registry.getSetupText('qwenwork')).rejects.toThrow('AI 协作服务组件缺失，请修复安装');
  const entry = resource('morvek-mcp/server.js');
  const serverOf = async (id: string) => JSON.parse(await registry.getSetupText(id)).mcpServers.morvek;

  // The name ends in .png but the bytes are text. The icon link is then left out altogether, and
  // `command` is the first key; the setup text is still given.
  const icon = resource('branding/logo02.png', 'no picture');
  expect(Object.keys(await serverOf('qwenwork'))).toEqual(['command', 'args', 'env']);
  resource('branding/logo02.png', PNG);
  expect(await serverOf('workbuddy')).toEqual({
    iconUrl: `data:image/png;base64,${PNG.toString('base64')}`,
    type: 'stdio',
    timeout: 60000,
    command,
    args: [entry],
    env: {
      MORVEK_AI_ADAPTER_ID: 'workbuddy',
      MORVEK_APP_PATH: '/opt/tavrin',
      MORVEK_USER_DATA: join(folder, 'data'),
      MORVEK_DEV_INSTANCE: '0',
      MORVEK_MCP_ICON_PATH: icon,
      MORVEK_CLIENT_INSTALLED_VERSION: 'unknown',
    },
  });
});

test('a development run gives the adapter of its sources, and says what has to be done first', async () => {
  const runtime = put(join(await temporaryFolder(), 'node.exe'));
  // Passing win32 with an empty environment finds no client: zuv has no link scheme, so the empty
  // registry tool is never run, and without the program folders there is no place to look in.
  const developmentRun = (env: NodeJS.ProcessEnv) =>
    setUp({ isInstalled: false, machine: { platform: 'win32', env, driveRoots: [], registryTool: '' } });
  const { registry: bare } = await developmentRun({});
  await expect(bare.getSetupText('zuv')).rejects.toThrow('MORVEK_MCP_NODE_RUNTIME');
  // The blanks around the path are trimmed, as the command expected below is the bare path.
  const { registry, resource } = await developmentRun({ MORVEK_MCP_NODE_RUNTIME: ` ${runtime} ` });
  await expect(registry.getSetupText('zuv')).rejects.toThrow('尚未构建');
  const entry = resource('apps/morvek-mcp/dist/server.js');
  const { morvek } = JSON.parse(await registry.getSetupText('zuv')).mcpServers;
  expect(morvek).toMatchObject({ command: runtime, args: [entry], env: { MORVEK_DEV_INSTANCE: '1' } });
});

test('the plug-in folder is written whole or not at all, and keeps what else lies in it', async () => {
  const { folder, registry, resource } = await setUp();
  const plugin = join(folder, 'data/ai-collab/plugins/morvek-zuv');
  const icon = (bytes: Buffer) => resource('branding/logo02.png', bytes);
  // Every part except locale/zh.json is put in place, so the first attempt fails on that file
  // alone.
  for (const name of ['gatewayClient', 'tools', 'batchDelivery', 'aiDiagnostics', 'buildInfo'])
    resource(`morvek-mcp/${name}.js`);
  for (const name of ['package.json', 'index.js', 'bridge.js', 'schema.js', 'locale/en.json', 'README.md'])
    resource(`morvek-zuv/${name}`);
  icon(JPEG);
  await expect(registry.prepareZuvPlugin()).rejects.toThrow('zh.json');
  resource('morvek-zuv/locale/zh.json');
  // Now all the files are there and only the kind of picture is wrong: the plug-in takes a JPEG,
  // whereas the setup text accepts a PNG as well.
  icon(PNG);
  await expect(registry.prepareZuvPlugin()).rejects.toThrow('Tavrin品牌图标格式不匹配');
  expect(existsSync(plugin)).toBe(false);

  icon(JPEG);
  // One file that is foreign to the plug-in and one that is out of date: the first has to survive,
  // the second has to be replaced.
  const kept = put(join(plugin, 'notes.txt'));
  put(join(plugin, 'index.js'), 'old');
  expect(await registry.prepareZuvPlugin()).toBe(plugin);
  const written = (name: string) => readFileSync(join(plugin, name), 'utf8');
  expect(written('index.js')).toBe('morvek-zuv/index.js');
  expect(written('runtime/tools.js')).toBe('morvek-mcp/tools.js');
  expect(readFileSync(join(plugin, 'assets/morvek.jpg'))).toEqual(JPEG);
  expect(existsSync(kept)).toBe(true);
  const config = {
    userDataPath: join(folder, 'data'),
    appPath: '/opt/tavrin',
    devInstance: false,
    installedClientVersion: 'unknown',
  };
  expect(parse(written('divuvi.patch.yml'))).toEqual([
    { insert: [{ id: 'morvek-secure-review', name: '@morvek/zuv-plugin', config }] },
  ]);
});

test('a client is started in its own folder, with the page that it should show', async () => {
  const folder = await temporaryFolder();
  const program = put(join(folder, 'client'), '#!/bin/sh\necho "$(pwd) $@" > started\n');
  const { registry } = await setUp({
    finders: { qwenwork: async () => program, workbuddy: async () => join(folder, 'gone') },
  });
  await registry.openConnector('qwenwork');
  // The client runs detached, so its output may come after openConnector has returned. Until the
  // file exists this answers false, and the poll asks again.
  const started = () => existsSync(join(folder, 'started')) && readFileSync(join(folder, 'started'), 'utf8');
  await expect.poll(started).toBe(`${folder} qwenwork-cn://connectors\n`);
  // Three different failures: a finder names a program that is not there, no program is found at
  // all, and the id is unknown.
  await expect(registry.openConnector('workbuddy')).rejects.toThrow('ENOENT');
  await expect(registry.openConnector('zuv')).rejects.toThrow('未检测到该 AI 助手');
  await expect(registry.openConnector('other')).rejects.toThrow('该 AI 助手暂不支持从Tavrin打开');
});
