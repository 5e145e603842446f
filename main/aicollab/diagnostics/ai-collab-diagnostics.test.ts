/*
 * Runs the diagnostics journal against a real temporary folder and reads back what it leaves
 * there: lines in the journal files and zip bundles for failures. Each test opens one or more
 * journals on the same user data folder, records events and compares the files. Awaiting a record
 * is enough before reading, because it resolves after the journal and the bundle have been dealt
 * with. Where age or intervals matter, the tests move the clock or the files' modification times
 * instead of waiting.
 */
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { AiCollabDiagnostics, type DiagnosticsOptions } from './ai-collab-diagnostics.ts';

const SESSION = '0123456789abcdef0123456789abcdef';
const jobId = (digit: string) => `mvj_${digit.repeat(32)}`;
const uuid = (digit: string) => `${digit.repeat(8)}-1111-4222-8333-944445555666`;
const SUMMARY = '问题摘要.txt';

let userData: string;
let bundles: string;
let journals: string;

beforeEach(() => {
  // Only the root is created. The folders below it are made by the first record, so listing them
  // earlier would throw.
  userData = mkdtempSync(join(tmpdir(), 'diagnostics-'));
  bundles = join(userData, 'diagnostics', 'ai-collab');
  journals = join(bundles, '_events');
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(userData, { recursive: true, force: true });
});

/**
 * Each call makes a writer with a random id and so a journal file of its own, even in the same
 * folder.
 */
function openJournal(options: Partial<DiagnosticsOptions> = {}) {
  return new AiCollabDiagnostics(userData, {
    side: 'morvek',
    appVersion: '1.4.0',
    development: false,
    ...options,
  });
}

/**
 * Leaves out the `_events` folder and lock files, which lie beside the bundles.
 */
function bundleNames(): string[] {
  return readdirSync(bundles).filter((name) => name.endsWith('.zip'));
}

function readBundle(name = bundleNames()[0]): Record<string, string> {
  const files = Object.entries(unzipSync(readFileSync(join(bundles, name))));
  return Object.fromEntries(files.map(([file, bytes]) => [file, strFromU8(bytes)]));
}

/**
 * Joins the files of all writers. Trimming drops the final newline, which would otherwise count as
 * an empty line.
 */
function journalLines(): string[] {
  return readdirSync(journals).flatMap((name) =>
    readFileSync(join(journals, name), 'utf8').trim().split('\n'),
  );
}

it('lets no text, name, path or secret into the journal or a bundle', async () => {
  const SECRETS = ['张三', '借款合同', 'li-home', 'hunter2', 'f00d'.repeat(16), '13800138000'];
  const secret = SECRETS.join('/');
  // The secret sits in every part of the error, its code, cause and stack included. Of the stack,
  // the file name and position `server.js:1:2` are expected to survive.
  const error = Object.assign(new Error(secret, { cause: secret }), { code: secret, path: secret });
  error.stack = `Error: ${secret}\n    at ${secret} (/${secret}/server.js:1:2)\n    at /${secret}.js:3:4`;
  const everywhere: Record<string, unknown> = { sessionId: SESSION, error, frames: SECRETS };
  for (const name of ['stage', 'adapter', 'jobId', 'method', 'state', 'traceId', 'code', 'durationMs']) {
    everywhere[name] = secret;
  }
  // Puts the secret in as a key too, since copying unknown keys would leak as much as copying
  // values.
  const nested = { goals: SECRETS, format: secret, valid: secret, [secret]: true, sourcePaths: [secret] };
  const details = { ...nested, artifact: nested, rounds: [nested], statistics: nested, reviewIntent: nested };
  const journal = openJournal({ appVersion: secret, buildId: secret });
  await journal.record({ ...everywhere, details, client: { modelName: secret, clientVersion: secret } });
  // Reading this event throws. `record` swallows that and drops the event, so three calls leave
  // two lines.
  await journal.record({
    get details() {
      throw error;
    },
  });
  await journal.record({ sessionId: SESSION, details: SECRETS, error: secret });

  const written = [...journalLines(), ...Object.values(readBundle()), ...bundleNames()].join('\n');
  expect(journalLines()).toHaveLength(2);
  expect(written).toContain('server.js:1:2');
  // Compares the list of leaked texts with an empty one, so that a failure names what got through.
  expect(SECRETS.filter((text) => written.includes(text))).toEqual([]);
});

it('gathers what both programs know of a batch from its first failure on', async () => {
  // Only `Date` is faked; the file operations go on running in real time.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-07-31T08:00:00Z') });
  const application = openJournal();
  const adapter = openJournal({ side: 'connector', appVersion: '2.0.0' });
  const common = { adapter: 'qwenwork', sessionId: SESSION };
  const batch = { ...common, jobId: jobId('a') };
  const first = { ...common, jobId: jobId('b'), parentJobId: jobId('a') };
  const second = { ...common, jobId: jobId('c'), parentJobId: jobId('a') };
  // Moves the clock on by one second before each event, so the nth event bears second n: the
  // failure, told sixth, is stamped 08:00:06. An outcome in the event overrides the default.
  const tell = async (journal: AiCollabDiagnostics, event: object) => {
    vi.setSystemTime(Date.now() + 1000);
    await journal.record({ outcome: 'succeeded', ...event });
  };
  // Names no job, but shares its trace id with the next event, which names the batch. It is
  // expected among the batch's events.
  await tell(adapter, {
    ...common,
    traceId: uuid('1'),
    stage: 'tool',
    tool: 'start_morvek_redaction',
    client: { clientVersion: '3.1', clientVersionSource: 'client_handshake', modelName: 'qwen3-max' },
    details: {
      sourcePaths: ['甲.docx', '乙.pdf'],
      task_summary: { goals: ['summary', 'timeline'], outputKinds: ['comments'], outputFormat: 'docx' },
      taskMode: 'ai_process',
    },
  });
  await tell(application, { ...batch, traceId: uuid('1'), stage: 'gateway', method: 'start_secure_review' });
  await tell(application, {
    ...first,
    stage: 'task_state',
    state: 'sanitized_artifact_ready',
    details: { sourceFormat: '.docx', mappingPath: '', authorization: { allowRestorePath: true } },
  });
  // Two events that must stay out of the batch's bundle: a failure of an unrelated job, which gets
  // a bundle of its own, and the same job id under another session.
  await tell(application, { ...common, jobId: jobId('d'), outcome: 'failed', code: 'EIO' });
  await tell(application, { ...common, sessionId: SESSION.replace('0', '1'), jobId: jobId('b') });
  // Read while the unrelated job's bundle is the only one, so the batch's can be told apart by
  // elimination later.
  const [other] = bundleNames();
  await tell(application, { ...second, stage: 'recognition', outcome: 'failed', code: 'OCR_UNAVAILABLE' });
  // A success is enough to rewrite the bundle once it exists, which is why the summary ends with
  // the completed state at 08:00:07.
  await tell(application, { ...batch, stage: 'task_state', state: 'completed' });

  const names = bundleNames();
  expect(names).toHaveLength(2);
  const bundle = readBundle(names.find((name) => name !== other));
  expect(Object.keys(bundle)).toEqual([SUMMARY, '协作过程.jsonl', '环境信息.json']);
  const id = /^AI协作失败_20260731_([0-9a-f]{12})\.zip$/.exec(names.find((name) => name !== other)!)?.[1];
  expect(bundle[SUMMARY].split('\r\n').slice(0, -3)).toEqual([
    'AI 协作失败诊断',
    `排查编号：${id}`,
    '客户端：千问办公',
    '客户端版本：3.1（来源：client_handshake）',
    '安装包版本：unknown（仅代表安装信息，不证明当前运行版本）',
    '连接器版本：unknown；协议：unknown',
    '模型：qwen3-max；版本：unknown；来源：unknown',
    'AI 声明的任务目标：摘要、时间线',
    '请求模式：ai_process；实际任务模式：未进入任务或未知；视角：未提供',
    '还原授权：已包含；假名表可用：否',
    'OCR 启动健康检查：未知',
    '输入：2 份；格式：docx',
    '成果要求：comments；格式：docx',
    '文件 1：docx；最近状态 sanitized_artifact_ready',
    '文件 2：未知格式；最近状态 见事件记录',
    '最近失败：2026-07-31T08:00:06.000Z；阶段：recognition；错误码：OCR_UNAVAILABLE',
    '最近记录：2026-07-31T08:00:07.000Z；状态：completed',
    '事件数量：5；历史可能截断：仅保留限额内近期记录',
  ]);
  // Seven events were told, less the two that belong elsewhere.
  expect(bundle['协作过程.jsonl'].match(/"eventId"/g)).toHaveLength(5);
  expect(JSON.parse(bundle['环境信息.json'])).toMatchObject({
    schemaVersion: 1,
    diagnosticId: id,
    historyTruncated: false,
    environments: [{ appVersion: '2.0.0' }, { appVersion: '1.4.0' }],
    client: { clientVersion: '3.1', modelName: 'qwen3-max' },
    modelAvailability: 'reported_not_independently_verified',
  });
});

it('writes an answer to a repeated poll once in 30 seconds, and each failure', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const journal = openJournal();
  const poll = { stage: 'gateway', method: 'wait_review_delivery', jobId: jobId('a'), outcome: 'waiting' };
  const writes = async (event: object) => {
    // Before the first record the user data folder is empty and there is no journal to list.
    const before = readdirSync(userData).length > 0 ? journalLines().length : 0;
    await journal.record(event);
    return journalLines().length > before;
  };
  expect(await writes(poll)).toBe(true);
  vi.setSystemTime(Date.now() + 10_000);
  expect(await writes(poll)).toBe(false);
  // A changed detail makes it a new answer, although the method and job are the same and only 10
  // seconds have passed.
  expect(await writes({ ...poll, details: { entityCount: 1 } })).toBe(true);
  expect(await writes({ ...poll, method: 'continue_review' })).toBe(true);
  expect(await writes({ ...poll, outcome: 'failed' })).toBe(true);
  expect(await writes({ ...poll, outcome: 'failed' })).toBe(true);
  // 10 and 20 seconds make exactly 30 since the poll was first written, which is enough for it to
  // be written again.
  vi.setSystemTime(Date.now() + 20_000);
  expect(await writes(poll)).toBe(true);
});

it('waits for the bundle’s lock, but not for one whose holder has ended', async () => {
  const journal = openJournal();
  const failure = { sessionId: SESSION, outcome: 'failed' };
  await journal.record(failure);
  const bundle = join(bundles, bundleNames()[0]);
  rmSync(bundle);
  // A fresh lock means somebody may be writing. The event still reaches the journal, but the
  // bundle is given up and `record` resolves all the same.
  writeFileSync(`${bundle}.lock`, '');
  await journal.record(failure);
  expect(bundleNames()).toEqual([]);

  // At 61 seconds of age the lock counts as left behind, and the next record takes it over.
  const longAgo = Date.now() / 1000 - 61;
  utimesSync(`${bundle}.lock`, longAgo, longAgo);
  await journal.record(failure);
  // The lock is gone again afterwards. The bundle counts three events because it is gathered from
  // the journal, where the one recorded under the foreign lock was kept.
  expect(readdirSync(bundles).sort()).toEqual([bundleNames()[0], '_events'].sort());
  expect(readBundle()[SUMMARY]).toContain('事件数量：3');
  if (process.platform !== 'win32') expect(statSync(bundle).mode & 0o777).toBe(0o600);
});

it.skipIf(process.platform === 'win32')('never writes through a link', async () => {
  const elsewhere = mkdtempSync(join(userData, 'elsewhere-'));
  const failure = { sessionId: SESSION, outcome: 'failed' };
  mkdirSync(bundles, { recursive: true });
  // First the whole journal folder is a link: the event is dropped, and nothing appears at the
  // link's target.
  symlinkSync(elsewhere, journals);
  const journal = openJournal();
  await journal.record(failure);
  expect(readdirSync(elsewhere)).toEqual([]);

  // Removes the link, not its target, so that the next record can create a real folder.
  rmSync(journals);
  await journal.record(failure);
  const target = join(elsewhere, 'target');
  writeFileSync(target, '');
  const path = join(journals, readdirSync(journals)[0]);
  rmSync(path);
  // Now the journal file itself is the link. The same writer goes back to the same path on the
  // same day and must refuse to append.
  symlinkSync(target, path);
  await journal.record(failure);
  expect(readFileSync(target, 'utf8')).toBe('');
});

it('keeps the end of a long journal, and deletes the oldest files', async () => {
  const journal = openJournal({ maxBytes: 400_000 });
  await journal.record({ outcome: 'started' });
  const path = join(journals, readdirSync(journals)[0]);
  // 300 long lines with empty ones between come to about 600,000 bytes, more than the whole limit.
  writeFileSync(path, `${'x'.repeat(2000)}\n\n`.repeat(300));
  const old = join(journals, '2026-01-01_0123456789abcdef.jsonl');
  const young = join(bundles, 'AI协作失败_20260101_0123456789ab.zip');
  const foreign = join(bundles, '笔记.zip');
  for (const file of [old, young, foreign]) writeFileSync(file, 'x'.repeat(120_000));
  const hour = 3600;
  // Both names bear the same date, so the modification time decides which file is older.
  utimesSync(old, Date.now() / 1000 - 2 * hour, Date.now() / 1000 - 2 * hour);
  utimesSync(young, Date.now() / 1000 - hour, Date.now() / 1000 - hour);

  await journal.record({ outcome: 'started' });
  const lines = readFileSync(path, 'utf8').split('\n');
  // 128 of the old lines, the new one, and the empty string after the last newline. The empty
  // lines between are gone.
  expect(lines).toHaveLength(128 + 1 + 1);
  expect(lines.at(-2)).toContain('"started"');
  // The shortened journal takes about 256,000 bytes, and each 120,000-byte file adds to that. With
  // both the sum is some 496,000, over the limit of 400,000; without the older one it is about
  // 376,000, so the younger stays. The foreign file isn't counted, or the younger would have to go
  // too.
  expect(
    [old, young, foreign].map((file) => lstatSync(file, { throwIfNoEntry: false }) !== undefined),
  ).toEqual([false, true, true]);

  // 31 days is past the default retention of 30, so the bundle goes although the size limit is
  // kept. The foreign zip stays whatever its age or size.
  const month = Date.now() / 1000 - 31 * 24 * hour;
  utimesSync(young, month, month);
  await journal.record({ outcome: 'started' });
  expect(bundleNames()).toEqual(['笔记.zip']);
});
