/*
 * Runs a real gateway on a real pipe or socket and talks to it as an assistant would, one line of
 * JSON at a time. `openGateway` starts one whose operations are all the same function and hands
 * out the journal, the verified callers and the set of configured adapters, which a test may
 * change while the gateway runs. `connectTo` opens a client on its path. Both register their own
 * cleaning up with the running test, so they have to be called from within one. The last two tests
 * work on the socket folder and the discovery file without a gateway.
 */
import { once } from 'node:events';
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { connect, type Socket } from 'node:net';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { GATEWAY_METHODS } from '#shared/aicollab/tool-names.ts';
import { CodedError } from '#shared/errors.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import type { DiagnosticEvent } from '../diagnostics/diagnostic-event.ts';
import { AiCollabError } from '../jobs/job-error.ts';
import { discoveryPath, removeDiscovery, writeDiscovery } from './discovery-file.ts';
import type { GatewayOperations } from './dispatch.ts';
import { LocalAiGateway } from './local-ai-gateway.ts';
import { newPipePath } from './pipe-path.ts';

/**
 * The length matters to the first test: dropping the first digit and adding a 6 keeps 64
 * characters and so gets as far as the comparison of bytes, while 63 characters already fail on
 * length.
 */
const SECRET = '5'.repeat(64);
const CALLER = { adapterId: 'qwenwork', displayName: '千问办公', sessionId: 'a'.repeat(32) };
const REQUEST = { id: '1', sessionSecret: SECRET, caller: CALLER, method: 'get_review_status', params: {} };

async function openGateway(operation: GatewayOperations['get_review_status'] = async () => ({ jobId: 'x' })) {
  const { path, release } = await newPipePath();
  const journal: DiagnosticEvent[] = [];
  const verified: unknown[] = [];
  const configured = new Set(['qwenwork']);
  const methods = GATEWAY_METHODS.filter((method) => method !== 'gateway_ping');
  const gateway = new LocalAiGateway({
    pipePath: path,
    sessionSecret: SECRET,
    operations: Object.fromEntries(methods.map((name) => [name, operation])) as GatewayOperations,
    isUiReady: () => true,
    // Looked up at each request, so clearing or filling the set takes effect on a connection that
    // is already open.
    isConfigured: async ({ adapterId }) => configured.has(adapterId),
    onVerifiedCall: async (caller) => verified.push(caller),
    onFailure: () => undefined,
    diagnostics: { record: async (event) => void journal.push(event) },
  });
  await gateway.start();
  // The gateway stops before the folder that holds its socket is removed.
  onTestFinished(async () => {
    await gateway.stop();
    await release();
  });
  return { gateway, path, journal, verified, configured };
}

async function connectTo(path: string) {
  const connection: Socket = connect(path);
  onTestFinished(() => void connection.destroy());
  await once(connection, 'connect');
  const lines = createInterface({ input: connection })[Symbol.asyncIterator]();
  // Takes the next line, whichever request it answers. `ask` is therefore only right while no
  // other request is pending on the same connection.
  const next = async () => JSON.parse((await lines.next()).value);
  const ask = (request: unknown) => {
    // A string goes out as it is, so that a test can send broken JSON.
    connection.write(`${typeof request === 'string' ? request : JSON.stringify(request)}\n`);
    return next();
  };
  return { connection, next, ask };
}

test('a stranger gets nothing and leaves no trace', async () => {
  const { path, journal, verified } = await openGateway();
  const { ask } = await connectTo(path);
  const caller = (changes: object) => ({ ...REQUEST, caller: { ...CALLER, ...changes } });
  // The third member is the id expected in the answer: 'invalid' wherever the request had no
  // string to give back. The secret within an array would equal the right one if it were turned
  // into text, and 'constructor' is a name that plain objects inherit.
  for (const [request, code, id = '1'] of [
    ['{"id":', 'INVALID_JSON', 'invalid'],
    ['[]', 'UNAUTHORIZED', 'invalid'],
    ['null', 'UNAUTHORIZED', 'invalid'],
    [{ ...REQUEST, id: 7, sessionSecret: undefined }, 'UNAUTHORIZED', 'invalid'],
    [{ ...REQUEST, sessionSecret: `${SECRET.slice(1)}6` }, 'UNAUTHORIZED'],
    [{ ...REQUEST, sessionSecret: SECRET.slice(1) }, 'UNAUTHORIZED'],
    [{ ...REQUEST, sessionSecret: [SECRET] }, 'UNAUTHORIZED'],
    [caller({ displayName: 'WorkBuddy' }), 'INVALID_CALLER'],
    [caller({ adapterId: 'constructor' }), 'INVALID_CALLER'],
    [caller({ sessionId: 'A'.repeat(32) }), 'INVALID_CALLER'],
    [{ ...REQUEST, caller: null }, 'INVALID_CALLER'],
  ] as const) {
    expect(await ask(request)).toMatchObject({ id, ok: false, error: { code } });
  }
  expect([...journal, ...verified]).toEqual([]);
});

test('an assistant that the user has not set up gets no answer, and then only to what the gateway offers', async () => {
  const { path, configured, verified, journal } = await openGateway();
  const { ask } = await connectTo(path);
  configured.clear();
  const ping = { ...REQUEST, method: 'gateway_ping' };
  expect(await ask(ping)).toMatchObject({ error: { code: 'MCP_CONNECTOR_NOT_CONFIGURED' } });
  configured.add('qwenwork');
  expect(await ask(ping)).toMatchObject({ ok: true, result: { ready: true, pid: process.pid } });
  // Looked up directly among the operations, 'constructor' would find an inherited function, and
  // the array would turn into the name of a real method.
  for (const method of ['constructor', 'listPendingForRenderer', ['gateway_ping'], undefined]) {
    expect(await ask({ ...REQUEST, method })).toMatchObject({ error: { code: 'METHOD_NOT_ALLOWED' } });
  }
  // Neither the pings nor the refused calls so far count as verified.
  expect(verified).toEqual([]);
  expect(await ask({ ...REQUEST, id: 7 })).toEqual({ id: 'invalid', ok: true, result: { jobId: 'x' } });
  expect(verified).toEqual([CALLER]);
  // The gateway waits for the verified call and the journal before it writes its reply, so both
  // can be read as soon as `ask` returns.
  expect(journal.at(-1)).toMatchObject({ outcome: 'succeeded', adapter: 'qwenwork', jobId: 'x' });
  expect(JSON.stringify(journal)).not.toContain(SECRET);
});

test.each([
  [new AiCollabError('EMPTY_FILE', '文档为空文件'), 'EMPTY_FILE', '文档为空文件'],
  [new CodedError('ENOENT', '/home/张三/合同.docx'), 'INTERNAL_ERROR', '安全网关暂时无法完成请求'],
  [
    new CodedError('AI_JOB_INDEX_RECOVERY_REQUIRED', '/home/张三'),
    'AI_JOB_INDEX_RECOVERY_REQUIRED',
    '协作任务记录暂时无法读取，请联系支持处理；已有成果文件会保留。不要反复轮询',
  ],
])('of a failure leaves what was written for the assistant: %s', async (error, code, message) => {
  const { path, journal } = await openGateway(async () => {
    throw error;
  });
  const { ask } = await connectTo(path);
  expect(await ask(REQUEST)).toEqual({ id: '1', ok: false, error: { code, message } });
  // The journal is given the response, not the error: the second row is recorded as
  // INTERNAL_ERROR, without ENOENT or the path.
  expect(journal.at(-1)).toMatchObject({ outcome: 'failed', code });
});

test('a request is a line of at most 64 KiB, however it arrives', async () => {
  const { path } = await openGateway(async (_, params) => params);
  const { connection, next } = await connectTo(path);
  // The bytes of a request with empty params, its line break included. The Chinese character takes
  // 3 more in UTF-8, so `lineOf(n)` fills up with n - frame - 3 letters and comes to exactly n
  // bytes.
  const frame = Buffer.byteLength(`${JSON.stringify({ ...REQUEST, params: '' })}\n`);
  const lineOf = (bytes: number) =>
    Buffer.from(`${JSON.stringify({ ...REQUEST, params: `合${'x'.repeat(bytes - frame - 3)}` })}\n`);
  const line = lineOf(64 * 1024);
  // Cut within the character, whose bytes must come together again.
  const cut = line.indexOf('合') + 1;
  connection.write(line.subarray(0, cut));
  // Gives the first part time to arrive as a chunk of its own; otherwise both writes could be read
  // as one.
  await sleep(20);
  connection.write(line.subarray(cut));
  expect((await next()).result).toMatch(/^合x+$/);

  // One byte more and the connection is closed without an answer. The second client never sends a
  // line break, so the limit must also hold for a line that is still incomplete.
  connection.write(lineOf(64 * 1024 + 1));
  await once(connection, 'close');
  const other = await connectTo(path);
  other.connection.write('x'.repeat(64 * 1024 + 1));
  await once(other.connection, 'close');
});

test('a long poll holds up nobody, whether its caller waits for it or goes away', async () => {
  let endPoll: () => void = () => undefined;
  const poll = new Promise<void>((resolve) => {
    endPoll = resolve;
  });
  const { path, journal, gateway } = await openGateway(async (_, params) => {
    if (params === 'long') await poll;
    return params;
  });
  const staying = await connectTo(path);
  const leaving = await connectTo(path);
  const [long, short] = ['long', 'short'].map((params) => JSON.stringify({ ...REQUEST, id: params, params }));
  leaving.connection.write(`${long}\n`);
  // The empty line gets no answer: if it did, that answer would come before the one to 'short'.
  staying.connection.write(`${long}\n\n${short}\n`);
  expect(await staying.next()).toMatchObject({ id: 'short', ok: true });
  leaving.connection.destroy();
  const others = await Promise.all(Array.from({ length: 100 }, () => connectTo(path)));
  const answers = await Promise.all(
    others.map(({ ask }, id) => ask({ ...REQUEST, id: `${id}`, params: id })),
  );
  expect(answers.map(({ id, result }) => [id, result])).toEqual(others.map((_, id) => [`${id}`, id]));
  endPoll();
  expect(await staying.next()).toMatchObject({ id: 'long', ok: true });
  // Two, because the poll of the client that went away also runs to its end and is recorded; only
  // its reply is dropped.
  expect(
    journal.filter(({ requestId, outcome }) => requestId === 'long' && outcome === 'succeeded'),
  ).toHaveLength(2);

  // Listened for before `stop`, which destroys the connections; a listener added afterwards could
  // miss the event and wait forever.
  const closings = others.map(({ connection }) => once(connection, 'close'));
  await gateway.stop();
  await Promise.all(closings);
  await expect(connectTo(path)).rejects.toThrow();
});

test.runIf(process.platform !== 'win32')(
  'the socket is open to its user only, has a short path and is swept when its run was killed',
  async () => {
    const root = await temporaryFolder();
    // Never created on disk. Its 80 letters and the 42 of the socket's name already exceed the
    // limit of 100 bytes, so `newPipePath` has to turn to /tmp.
    const deep = join(root, 'x'.repeat(80));
    // Looks like the folder of a run whose process id is higher than systems hand out, so its
    // owner counts as dead and the first `newPipePath` sweeps it.
    await mkdir(join(root, 'tavrin-ai-999999999-abc'));
    const short = await newPipePath(root);
    onTestFinished(() => short.release());
    const fromDeep = await newPipePath(deep);
    onTestFinished(() => fromDeep.release());
    for (const { path } of [short, fromDeep]) {
      expect(Buffer.byteLength(path)).toBeLessThanOrEqual(100);
      expect((await stat(dirname(path))).mode & 0o777).toBe(0o700);
    }
    expect(await readdir(root)).not.toContain('tavrin-ai-999999999-abc');
    // Released again when the test finishes, which does no harm since removing a missing folder is
    // not an error.
    await short.release();
    expect(await readdir(root)).toEqual([]);
  },
);

test("the discovery file names this start, is its user's, and goes with it unless another start has written it", async () => {
  const path = discoveryPath(await temporaryFolder());
  const first = { pipeName: '/a', sessionSecret: SECRET };
  // Shares the pipe name with the first and differs in the secret alone, so the file is only kept
  // below if both are compared.
  const second = { ...first, sessionSecret: '6'.repeat(64) };
  await writeDiscovery(path, first);
  await writeDiscovery(path, second);
  expect(JSON.parse(await readFile(path, 'utf8'))).toMatchObject({
    schemaVersion: 1,
    pid: process.pid,
    ...second,
  });
  if (process.platform !== 'win32') expect((await stat(path)).mode & 0o777).toBe(0o600);
  await removeDiscovery(path, first);
  // The whole listing is compared, so a temporary file left over from the atomic replacement would
  // fail here too.
  expect(await readdir(dirname(path))).toEqual(['gateway-v1.json']);
  await removeDiscovery(path, second);
  expect(await readdir(dirname(path))).toEqual([]);
  // Unreadable JSON must not make the removal reject; the test passes if the next call simply
  // returns.
  await writeFile(path, 'damaged');
  await removeDiscovery(path, second);
});
