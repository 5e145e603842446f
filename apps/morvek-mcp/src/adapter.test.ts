// The adapter as an installation has it, started by an assistant's program, against the application's own gateway.
import { mkdtempSync, rmSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { componentPaths } from '#main/aicollab/connectors/component-paths.ts';
import { thisMachine } from '#main/aicollab/connectors/outside-clients.ts';
import { preparePluginFolder } from '#main/aicollab/connectors/plugin-folder.ts';
import { discoveryPath, removeDiscovery, writeDiscovery } from '#main/aicollab/gateway/discovery-file.ts';
import type { GatewayOperations } from '#main/aicollab/gateway/dispatch.ts';
import { LocalAiGateway } from '#main/aicollab/gateway/local-ai-gateway.ts';
import { newPipePath } from '#main/aicollab/gateway/pipe-path.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { validateStartArgs } from '#main/aicollab/service/start/start-arguments.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { MCP_TOOL_NAMES } from '#shared/aicollab/tool-names.ts';
import type { Fields } from '#shared/unknown-values.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { buildAiComponents } from '#tools/ai-components.mjs';

/**
 * One folder serves the whole file: the components are built into it once, before a test runs, and
 * it goes when the last test is over.
 */
const resourcesPath = mkdtempSync(join(tmpdir(), 'tavrin-adapter-'));
afterAll(() => rmSync(resourcesPath, { recursive: true, force: true }));
// The await at the top level holds the tests back until the build is done, as startAssistant takes
// the runtime, the script and the icon from the paths under this folder.
await buildAiComponents(resourcesPath);

/**
 * Each id repeats a digit of its own, so that a job id sent where an artifact or slot id belongs
 * shows in the comparisons of requests.
 */
const JOB = `mvj_${'1'.repeat(32)}`;
const ARTIFACT = `mva_${'2'.repeat(32)}`;
const SLOT = `mvs_${'3'.repeat(32)}`;
const ROUND = 'mvr_0001';

/**
 * What a test wants answered, by gateway method. A handler gets the parameters alone; the caller
 * is kept in `requests`.
 */
type Operations = Partial<Record<keyof GatewayOperations, (params: Fields) => unknown>>;

/** The gateway of one start of the application. */
async function startApplication(userDataPath: string, operations: Operations = {}) {
  const pipe = await newPipePath();
  // The secret is the digest of the pipe's path, so a start on another pipe has another secret
  // too.
  const address = { pipeName: pipe.path, sessionSecret: sha256(pipe.path) };
  const requests: { method: string; params: Fields; caller: AiCollabCaller }[] = [];
  // A request is noted before its handler runs, so that one which throws or never answers still
  // counts. The test of a restart depends on this.
  const answer = (method: string) => async (caller: AiCollabCaller, params: unknown) => {
    requests.push({ method, caller, params: params as Fields });
    // A method that the test left out answers undefined instead of failing.
    return operations[method as keyof Operations]?.(params as Fields);
  };
  // The proxy makes a handler for whatever method name is looked up, so that a test names only the
  // operations it cares about.
  const gateway = new LocalAiGateway({
    pipePath: pipe.path,
    sessionSecret: address.sessionSecret,
    operations: new Proxy({} as GatewayOperations, { get: (_, method) => answer(String(method)) }),
    isUiReady: () => true,
    isConfigured: async () => true,
    onVerifiedCall: async () => undefined,
    onFailure: () => undefined,
    diagnostics: { record: async () => undefined },
  });
  // The gateway listens before its address is written, else an adapter could read the address and
  // find no pipe behind it.
  await gateway.start();
  const discovery = discoveryPath(join(userDataPath, 'ai-collab'));
  await writeDiscovery(discovery, address);
  // The test of a restart calls this itself, and it runs once more when that test finishes, so
  // each step has to bear a second run.
  const quit = async () => {
    await gateway.stop();
    await removeDiscovery(discovery, address);
    await pipe.release();
  };
  onTestFinished(quit);
  return { requests, quit };
}

/**
 * Starts the built adapter as a process of its own and speaks MCP with it over its standard input
 * and output. `env` is spread last, so a test can replace a default such as the adapter's id.
 */
async function startAssistant(userDataPath: string, env: Record<string, string> = {}) {
  const { runtime, adapterEntry, icon } = componentPaths(
    { resourcesPath, userDataPath, appPath: '', isInstalled: true },
    thisMachine(),
  );
  // The version given here is expected again in the journal, as `clientVersion`.
  const client = new Client({ name: 'assistant', version: '2.10.1' });
  await client.connect(
    new StdioClientTransport({
      command: runtime,
      args: [adapterEntry],
      env: {
        MORVEK_AI_ADAPTER_ID: 'workbuddy',
        MORVEK_USER_DATA: userDataPath,
        MORVEK_MCP_ICON_PATH: icon,
        ...env,
      },
    }),
  );
  onTestFinished(() => client.close());
  // Answers and refusals alike come as JSON in the first text part. A refused call therefore
  // doesn't throw here; the tests read its `code`.
  const call = async (name: string, args: Fields = {}): Promise<Fields> => {
    const { content } = await client.callTool({ name, arguments: args });
    return JSON.parse((content as { text: string }[])[0]!.text);
  };
  return { client, call };
}

/** A released document, as the application hands it over. */
async function releasedDocument(folder: string) {
  const exchangePath = join(folder, 'a.md');
  await writeFile(exchangePath, '甲方：【姓名001】');
  // The digest is that of the text just written. checkArtifact hashes the file again and refuses
  // it when the two differ.
  return { artifactId: ARTIFACT, format: 'md', sha256: sha256('甲方：【姓名001】'), exchangePath };
}

test('takes a document from the request to the accepted result', async () => {
  const folder = await temporaryFolder();
  const slotPath = join(folder, 'result.md');
  // Each wait takes the next view. The first has no `userMessage`, so its news is the empty text,
  // the same as for a job never asked about, and `retry` keeps waitFor going. The second has no
  // `wait`, which ends the loop.
  const views = [
    { status: 'waiting_for_session_authorization', wait: { timedOut: true, retry: true } },
    { status: 'sanitized_artifact_ready', userMessage: '已完成', instructions: '请转述', nextAction: 'x' },
  ];
  const { requests } = await startApplication(folder, {
    start_secure_review: () => ({ jobId: JOB, status: 'waiting_for_session_authorization' }),
    wait_review_delivery: () => ({ jobId: JOB, updatedAt: '1', ...views.shift() }),
    get_sanitized_artifact: () => releasedDocument(folder),
    allocate_result_slot: () => ({ jobId: JOB, roundId: ROUND, slotId: SLOT, slotPath }),
    // With this status check_restore_completion has to answer by itself: the list of requests
    // below has no wait_restore_completion.
    get_review_status: () => ({ workflow: 'secure_review', status: 'analyzing_by_ai' }),
    submit_pseudonymized_result: () => ({ status: 'restoring' }),
  });
  const { client, call } = await startAssistant(folder);
  expect(client.getServerVersion()).toMatchObject({ title: 'Tavrin', icons: [{ mimeType: 'image/jpeg' }] });
  // Arrays are compared in order, so the sequence of the tools counts as well as their names.
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual([...MCP_TOOL_NAMES]);

  // The journal is searched for this file name at the end, and for that of the result.
  const source = join(folder, '张三.docx');
  const pseudonym_rules = [{ entity_type: 'name_cn', prefix: '客户_' }];
  const started = await call('start_morvek_redaction', {
    source_path: source,
    advanced: { entity_types: ['name_cn'], pseudonym_rules },
    file_settings: [{ source_path: source, document_type: 'contract', advanced: { pseudonym_rules } }],
    task_summary: { goals: ['summary'], model_name: 'qwen3-max' },
  });
  expect(started).toMatchObject({
    jobId: JOB,
    instructions: expect.stringContaining('check_document_delivery'),
  });

  // The first answer brings nothing new, so that the adapter itself asks again.
  const delivered = await call('check_document_delivery', { jobId: JOB });
  // The application put `jobId`, `updatedAt` and `status` first. The adapter has to move up what
  // the assistant should read before anything else; JSON.parse keeps that order.
  expect(Object.keys(delivered).slice(0, 3)).toEqual(['userMessage', 'instructions', 'nextAction']);

  const received = await call('receive_sanitized_document', { job_id: JOB, output_format: 'md' });
  expect(received).toMatchObject({ slotPath, sanitizedArtifact: { exchangePath: join(folder, 'a.md') } });
  // No format this time, yet the second allocation below is expected to ask for `md` again.
  await call('receive_sanitized_document', { job_id: JOB });
  // There is nothing to wait for yet.
  expect(await call('check_restore_completion', { job_id: JOB })).toMatchObject({
    instructions: expect.stringContaining('尚未提交成果'),
  });

  // Nothing is written at this path. The adapter passes it on without needing the file.
  const result_path = join(folder, '审查意见.md');
  // These ids work because receive_sanitized_document was called before in the same conversation.
  // Without that the same ids are refused, as a later test shows.
  const slot = { job_id: JOB, round_id: ROUND, slot_id: SLOT };
  expect(await call('submit_workspace_result', { ...slot, result_path })).toEqual({ status: 'restoring' });

  // Every request in its order, so one too many fails as well. The first wait asks for 45 seconds,
  // the most for one poll, and has no `afterUpdatedAt` as nothing was told yet; the second carries
  // the `1` of the first answer. Numbers that depend on the clock are left open.
  expect(requests.map(({ method, params }) => [method, params])).toEqual([
    [
      'start_secure_review',
      expect.objectContaining({
        purpose: 'general_analysis',
        sourcePath: source,
        executionMode: 'automatic',
      }),
    ],
    ['wait_review_delivery', { jobId: JOB, waitSeconds: 45 }],
    ['wait_review_delivery', { jobId: JOB, afterUpdatedAt: '1', waitSeconds: expect.any(Number) }],
    ['get_sanitized_artifact', { jobId: JOB }],
    ['allocate_result_slot', { jobId: JOB, artifactId: ARTIFACT, outputFormat: 'md' }],
    ['get_sanitized_artifact', { jobId: JOB }],
    ['allocate_result_slot', { jobId: JOB, artifactId: ARTIFACT, outputFormat: 'md' }],
    ['get_review_status', { jobId: JOB }],
    [
      'submit_pseudonymized_result',
      {
        jobId: JOB,
        roundId: ROUND,
        slotId: SLOT,
        resultPath: result_path,
        receivedAt: expect.any(Number),
      },
    ],
  ]);
  // objectContaining lets additional or malformed fields by, so the application's own check has to
  // accept the whole of what the adapter made of the arguments.
  expect(validateStartArgs(requests[0]!.params)).toBe(true);
  // One distinct text means that every request of the conversation named the same caller in all
  // its fields.
  expect(new Set(requests.map(({ caller }) => JSON.stringify(caller))).size).toBe(1);

  // The adapter's process writes its journal without making a tool wait for it, so the process is
  // closed before the file is read.
  await client.close();
  const events = join(folder, 'diagnostics', 'ai-collab', '_events');
  const journal = await readFile(join(events, (await readdir(events))[0]!), 'utf8');
  // File names may not get into the journal. Of the source only its format, `docx`, is kept.
  expect(journal).not.toMatch(/张三|审查意见/);
  expect(JSON.parse(journal.split('\n')[0]!)).toMatchObject({
    side: 'connector',
    tool: 'start_morvek_redaction',
    outcome: 'started',
    client: {
      clientVersion: '2.10.1',
      protocolVersion: expect.stringMatching(/^\d{4}-/),
      modelName: 'qwen3-max',
    },
    details: { goals: ['summary'], inputFormats: ['docx'] },
  });
});

// States in which waiting would lead nowhere. Each row has the end of the test's name, the fields
// of the view and what the instructions must contain.
test.each([
  [
    'a batch of which nothing was returned',
    { documents: [], status: 'sanitized_artifact_ready' },
    /自己的 jobId/,
  ],
  ['a restore that is over', { status: 'round_completed' }, /continue_current_document_review/],
  ['a job without anything to restore', { status: 'completed' }, /没有等待中的还原/],
])('nobody waits on for %s', async (_, view, next) => {
  const folder = await temporaryFolder();
  const answer = () => ({ workflow: 'secure_review', ...view });
  // Both methods give the same view, so the outcome doesn't hang on which of them the adapter
  // asks. Without `wait.retry` a wait returns after one answer.
  await startApplication(folder, { get_review_status: answer, wait_restore_completion: answer });
  const { call } = await startAssistant(folder);
  expect((await call('check_restore_completion', { job_id: JOB })).instructions).toMatch(next);
});

// First come calls that the adapter refuses by itself, then a refusal by the application, a
// document whose digest is wrong, and an adapter id that doesn't fit.
test('lets neither a password, nor contents, nor a changed file pass', async () => {
  const folder = await temporaryFolder();
  const refuse = () => {
    throw new AiCollabError('JOB_NOT_AVAILABLE', '任务不存在');
  };
  const { requests } = await startApplication(folder, {
    // The file stays as it was written, but the digest announced is that of another text. To the
    // adapter this looks the same as a file changed after its release.
    get_sanitized_artifact: async () => ({ ...(await releasedDocument(folder)), sha256: sha256('别的') }),
    resume_secure_review: refuse,
  });
  const { call } = await startAssistant(folder);
  const slot = { job_id: JOB, round_id: ROUND, slot_id: SLOT };
  // About 308 characters a path make some 31,000 in all, which is below 65,536. But each of the
  // 300 repeated characters takes three bytes in UTF-8, so the request has over 90,000 bytes: the
  // limit has to be counted in bytes.
  const long = Array.from({ length: 100 }, (_, index) => `/${'长'.repeat(300)}${index}.docx`);
  // The application has to run for the row with the long paths, since the length is checked only
  // once an address was read. `toString` is there because every plain object inherits that name,
  // so a careless lookup would find a tool.
  for (const [tool, args, code, message] of [
    [
      'submit_reviewed_document',
      { ...slot, restorePassword: '' },
      'INVALID_ARGUMENTS',
      '还原密码只可在Tavrin本机输入',
    ],
    ['start_morvek_redaction', { advanced: { 密码: '1' } }, 'INVALID_ARGUMENTS', /密码/],
    [
      'start_morvek_redaction',
      { content: '甲方：张三' },
      'INVALID_TOOL_ARGUMENTS',
      /content.*不得传入文件内容/,
    ],
    [
      'start_morvek_redaction',
      { source_path: '合同.docx' },
      'INVALID_TOOL_ARGUMENTS',
      /source_path.*绝对路径/,
    ],
    [
      'start_morvek_redaction',
      { task_mode: 'all' },
      'INVALID_TOOL_ARGUMENTS',
      /task_mode.*ai_process_restore/,
    ],
    ['start_morvek_redaction', { source_paths: long }, 'INVALID_TOOL_ARGUMENTS', /过长/],
    ['check_document_delivery', { wait_seconds: [] }, 'INVALID_TOOL_ARGUMENTS', /job_id/],
    [
      'submit_workspace_result',
      { ...slot, result_path: '/a.md' },
      'SLOT_NOT_AVAILABLE',
      /receive_sanitized_document/,
    ],
    ['toString', {}, 'INVALID_TOOL_ARGUMENTS', /工具/],
  ] as const) {
    const answer = await call(tool, args);
    expect(answer.code).toBe(code);
    // The hint may stand in either field. A missing one joins as empty text.
    expect([answer.message, answer.instructions].join('')).toMatch(message);
  }
  // None of the nine calls got as far as the application.
  expect(requests).toEqual([]);

  // Code and text are the application's own, unchanged; the adapter adds only the instructions.
  expect(await call('resume_morvek_task')).toEqual({
    code: 'JOB_NOT_AVAILABLE',
    message: '任务不存在',
    instructions: expect.stringContaining('resume_morvek_task'),
  });
  const changed = await call('receive_sanitized_document', { job_id: JOB });
  // toEqual allows no further field, so neither the path of the document nor a slot is handed out
  // with the refusal.
  expect(changed).toEqual({ code: 'HASH_MISMATCH', message: '假名交换件已变化，请重新交付' });

  const foreign = await startAssistant(folder, { MORVEK_AI_ADAPTER_ID: 'other' });
  expect(await foreign.call('get_morvek_capabilities')).toMatchObject({ code: 'CONNECTOR_MISMATCH' });
});

test('says so when the application is closed, and goes on when it is there again', async () => {
  const folder = await temporaryFolder();
  // The assistant comes first, so there is no address to read. The client tries again every 250 ms
  // and gives up after a second.
  const { call } = await startAssistant(folder);
  const closed = { code: 'CLIENT_NOT_RUNNING', message: expect.stringContaining('打开Tavrin') };
  expect(await call('check_document_delivery', { job_id: JOB })).toEqual(closed);
  // This tool doesn't fail when the application is closed, but reports it within its answer.
  expect(await call('get_morvek_capabilities')).toMatchObject({ application: { running: false, ...closed } });

  // The handler never settles, so the request is still open when the application quits.
  const first = await startApplication(folder, { wait_review_delivery: () => new Promise(() => undefined) });
  expect(await call('get_morvek_capabilities')).toMatchObject({
    application: { running: true, ready: true },
  });
  const waiting = call('check_document_delivery', { job_id: JOB });
  // Quitting before the request has arrived could leave it unreachable instead of lost, and the
  // adapter would then try for one second, not for twenty.
  await expect.poll(() => first.requests.length).toBe(1);
  await first.quit();
  const second = await startApplication(folder, { wait_review_delivery: () => ({ status: 'completed' }) });
  // The call made before the restart gets the answer of the second start: the adapter read the new
  // address and sent the request again.
  expect(await waiting).toEqual({ status: 'completed' });
  expect(second.requests[0]!.caller).toEqual(first.requests[0]!.caller);
});

test('works as a plug-in that the application has prepared', async () => {
  const userDataPath = await temporaryFolder();
  const installation = { resourcesPath, userDataPath, appPath: '/opt/tavrin', isInstalled: true };
  const plugin = await preparePluginFolder(
    installation,
    componentPaths(installation, thisMachine()),
    '1.2.0',
  );
  const { requests } = await startApplication(userDataPath, {
    get_configuration_catalog: () => ({ profiles: [] }),
  });
  // The path is known only at run time, and an absolute path has to be a file URL to be imported
  // on Windows too.
  const { activate } = await import(/* @vite-ignore */ pathToFileURL(join(plugin, 'index.js')).href);
  const { tools, deactivate } = activate({ userDataPath });
  const tool = tools.find(({ name }: { name: string }) => name === 'list_morvek_saved_settings');
  // Here the adapter runs within this process, and the result comes as an object, not as JSON
  // text.
  expect(await tool.execute({})).toEqual({ isError: false, result: { profiles: [] } });
  // activate was given only the data folder, so the adapter's id and name must come from the
  // prepared plug-in.
  expect(requests[0]!.caller).toMatchObject({ adapterId: 'zuv', displayName: 'DeepSeek Harness' });
  await deactivate();
});
