/*
 * Puts questions to a `NerWorker` directly, with no process or port between, and checks the
 * functions that turn text into tokens and scores into spans. Before each test the packaged models
 * are copied into a temporary directory and the environment is pointed there, so a test may touch
 * or add model files freely. The first test reads with the real model; the others that need a
 * worker pass a fake session in its place, which counts runs or interferes during one.
 */
import { copyFileSync, cpSync, mkdirSync, mkdtempSync, rmSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getUserDataPath, setUserDataPath } from '#main/base/paths.ts';
import { sortModules } from './module-snapshot.ts';
import { NerResultCache } from './ner-result-cache.ts';
import { NerWorker } from './ner-worker.ts';
import { loadOnnxRuntime, type ModelSession, openOnnxSession } from './onnx-session.ts';
import type { NerMethod, NerSpan } from './protocol.ts';
import { decodeSpans, encodePiece, parseVocabulary } from './token-labels.ts';

/**
 * Hangs on the working directory, so the tests have to be started where `support/models` lies.
 */
const PACKAGED = join(process.cwd(), 'support', 'models');
const usual = getUserDataPath();
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'ner-worker-'));
  setUserDataPath(root);
  vi.stubEnv('ONNX_FORCE_CPU', '1');
  vi.stubEnv('MORVEK_APP_ROOT', root);
  // A '1' here makes `init` skip the health check, and the worker's fallback sets it, so every
  // test begins without it.
  vi.stubEnv('NER_CN_DISABLE_V3', undefined);
  mkdirSync(join(root, 'support', 'models'), { recursive: true });
  cpSync(PACKAGED, join(root, 'support', 'models'), {
    recursive: true,
    filter: (path) => !path.includes('visual'),
  });
});
afterEach(() => {
  vi.unstubAllEnvs();
  setUserDataPath(usual);
  rmSync(root, { recursive: true });
});

/**
 * Every request can carry the id '1', because a reply comes back as the result of its own call and
 * is not matched by id.
 */
async function startWorker(openSession: typeof openOnnxSession = openOnnxSession) {
  const worker = new NerWorker('cpu', { runtime: await loadOnnxRuntime(), openSession });
  const ask = (method: string, ...args: unknown[]) =>
    worker.answer({ type: 'request', id: '1', method: method as NerMethod, args });
  return { worker, ask };
}

/** Finds `spans` many names in any text. */
function fakeSession(spans: number, onRun: () => void = () => undefined): ModelSession {
  // Scores lie seven to a token, and token 0 is the frame. With `spans` 2, the scores at 8 and 15
  // become 9, so tokens 1 and 2 choose label 1. Writes beyond the end of a short text are dropped
  // by the typed array.
  return {
    async run(tokenIds) {
      onRun();
      const logits = new Float32Array(tokenIds.length * 7);
      for (let token = 1; token <= spans; token += 1) logits[token * 7 + 1] = 9;
      return logits;
    },
    release: async () => undefined,
  };
}

test('offsets are those of the whole text, whatever it is made of', async () => {
  const { ask } = await startWorker();
  await ask('init');
  const sentence = '原告王建国与被告李志强系夫妻关系。';
  // Two code units for one character, half a surrogate pair, an invisible character, and two
  // fillings too long for one piece of at most 510 characters, so that the names behind them need
  // a shift.
  const fillings = ['\u{20000}', '\ud800', '\u200b', 'x'.repeat(1000), '甲\n'.repeat(600)];
  for (const filling of fillings) {
    const text = filling + sentence;
    const { result } = await ask('predictFull', text);
    const found = (result as NerSpan[]).map(({ start, end }) => text.slice(start, end));
    expect(found, filling.slice(0, 2)).toEqual(expect.arrayContaining(['王建国', '李志强']));
  }
  // The worker turns `undefined` into the empty text, so it is no error.
  for (const text of ['', '的', undefined]) {
    expect(await ask('predictFull', text)).toMatchObject({ ok: true, result: [] });
  }
  const around = await ask('predict', sentence, [{ start: 2, end: 5 }]);
  expect(around.result).toMatchObject({ version: 'ner:cn-v3-int8' });
});

test('a repeated question is answered from memory until the model file changes', async () => {
  let runs = 0;
  const { ask } = await startWorker(async () => fakeSession(1, () => runs++));
  await ask('init');
  // The health check in `init` has run the session as well.
  runs = 0;
  const long = '甲'.repeat(1000);
  await Promise.all([ask('predictFull', long), ask('predictFull', long)]);
  // One reading of the 1000 characters takes three runs. Two questions at once that did not share
  // it would make six.
  expect(runs).toBe(3);
  const later = new Date(Date.now() + 60_000);
  // Only the times of the file change, not its content. The text is read again without a new
  // `init`, 3 + 3 = 6.
  utimesSync(join(root, 'support', 'models', 'ner-cn-v3', 'model_int8pc.onnx'), later, later);
  await ask('predictFull', long);
  expect(runs).toBe(6);
});

test('a model that is exchanged while it reads gives no answer', async () => {
  const model = join(root, 'support', 'models', 'ner-cn-v3', 'model_int8pc.onnx');
  // Does nothing during `init`, whose health check must pass. The session looks the variable up at
  // each run, so the later assignment takes effect.
  let exchange: () => void = () => undefined;
  const { ask } = await startWorker(async () => fakeSession(1, () => exchange()));
  await ask('init');
  exchange = () => utimesSync(model, new Date(0), new Date(0));
  expect(await ask('predict', '甲乙')).toMatchObject({
    ok: false,
    error: { name: 'AbortError', message: 'NER runtime changed while inference was running' },
  });
});

test('a model that finds nothing is not ready; a baseline model takes its place when there is one', async () => {
  const opened: string[] = [];
  const open = async ({ modelPath }: { modelPath: string }) => {
    opened.push(modelPath);
    // Only the baseline finds something, so the health check of the first model counts zero spans.
    return fakeSession(modelPath.includes('ner_base_bert') ? 1 : 0);
  };
  const alone = await startWorker(open);
  // With no baseline to turn to, the worker gives up before it sets `NER_CN_DISABLE_V3`; the
  // second worker below therefore starts with the first model again.
  expect(await alone.ask('init')).toMatchObject({
    ok: false,
    error: { message: 'NER cpu worker initialization failed' },
    readiness: { ready: false },
  });
  expect(await alone.ask('predict', '甲')).toMatchObject({
    error: { message: 'NER cpu worker is not initialized' },
  });
  const models = join(root, 'support', 'models');
  copyFileSync(join(models, 'ner-cn-v3', 'config.json'), join(models, 'ner_base_bert', 'config.json'));
  // Any file will do as the model, since the fake session never opens it. `copyFileSync` makes no
  // directories, so `ner_base_bert` has to come with the packaged models.
  copyFileSync(join(models, 'ner-cn-v3', 'config.json'), join(models, 'ner_base_bert', 'model.onnx'));
  const withBaseline = await startWorker(open);
  expect(await withBaseline.ask('init')).toMatchObject({ ok: true, readiness: { ready: true } });
  expect(opened.at(-1)).toContain('ner_base_bert');
});

test('labels become spans with the mean certainty of their characters', () => {
  const labels = ['O', 'B-PER', 'I-PER', 'S-name', 'I-name', 'B-ORG', 'E-ORG'];
  // The first character is two code units long, so character and offset part from there on.
  const offsets = [0, 2, 3, 4, 5, 6];
  const decode = (...sequence: string[]) => {
    // Two more rows for the framing tokens; left at zero, they are never decoded.
    const logits = new Float32Array((sequence.length + 2) * labels.length);
    for (const [index, label] of sequence.entries()) {
      logits[(index + 1) * labels.length + labels.indexOf(label)] = 50;
    }
    return decodeSpans(logits, offsets, labels, 10);
  };
  // The name covers tokens 1 to 3, from offset 0 to 4, and the shift of 10 makes that 10 to 14.
  expect(decode('B-PER', 'I-PER', 'I-PER', 'O', 'B-ORG')).toEqual([
    { start: 10, end: 14, type: 'name_cn', score: expect.closeTo(1) },
    { start: 15, end: 16, type: 'org_name', score: expect.closeTo(1) },
  ]);
  // An S- label stands alone and I-name cannot start a span; E-ORG continues nothing, so the firm
  // ends after one character.
  expect(decode('S-name', 'I-name', 'O', 'B-ORG', 'E-ORG').map(({ start, end }) => [start, end])).toEqual([
    [10, 12],
    [14, 15],
  ]);
});

test('as many characters are read as the configuration allows', () => {
  const vocabulary = parseVocabulary('[PAD]\r\n\n[UNK]\n[CLS]\n甲\n');
  const { tokenIds, offsets } = encodePiece('甲\u{20000}乙', vocabulary, 256);
  // The blank line takes no id, so 甲 is 3. [SEP] is missing and falls back to 102.
  expect([...tokenIds]).toEqual([2, 3, 1, 1, 102]);
  expect(offsets).toEqual([0, 1, 3, 4]);
  const bracketed = (text: string) =>
    encodePiece(text, parseVocabulary('[UNK]\n【\n】\n甲\nJ'), 256).tokenIds;
  expect(bracketed('[甲]')).toEqual(bracketed('【甲】'));
  // Brackets are widened only around a Chinese character or a small letter, and not around the
  // name of a chat face.
  expect(bracketed('[J]')).not.toEqual(bracketed('【J】'));
  expect(bracketed('[旺柴]')).not.toEqual(bracketed('【旺柴】'));
  const long = '甲'.repeat(450);
  // 254 characters and two framing tokens make 256. The other two limits both come to 512, where
  // all 450 fit.
  expect([256, 512, 5000].map((maxLen) => encodePiece(long, vocabulary, maxLen).tokenIds.length)).toEqual([
    256, 452, 452,
  ]);
});

test('the cache forgets the oldest texts, and texts older than five minutes', async () => {
  vi.useFakeTimers();
  try {
    const cache = new NerResultCache();
    let computed = 0;
    const ask = (key: string, characters = 10) =>
      cache.run(key, characters, async () => {
        computed += 1;
        return { entities: [], version: 'test' };
      });
    for (const key of '123456789') await ask(key);
    await ask('9');
    expect(computed).toBe(9);
    // Nine texts were one too many for the first to stay.
    await ask('1');
    expect(computed).toBe(10);
    vi.advanceTimersByTime(300_001);
    await ask('1');
    expect(computed).toBe(11);
    // The big text is the twelfth computation, and it drives out '1', which becomes the
    // thirteenth.
    await ask('big', 200_000);
    await ask('1');
    expect(computed).toBe(13);
  } finally {
    vi.useRealTimers();
  }
});

test('foreign libraries in the process are told from those of the system and our own', () => {
  const listed = [
    { n: 'VCRUNTIME140.dll', v: '14.0', p: 'C:\\Windows\\System32\\VCRUNTIME140.dll' },
    { n: 'hook.dll', v: '', p: 'D:\\Tools\\hook.dll' },
    { n: 'own.dll', p: 'C:\\App\\own.dll' },
  ];
  // An empty version is left out of the entry, and libraries under the second directory appear in
  // neither list.
  expect(sortModules(listed, ['C:\\Windows', 'C:\\App'])).toEqual({
    crtModules: [listed[0]],
    externalModules: [{ n: 'hook.dll', p: 'D:\\Tools\\hook.dll' }],
  });
});
