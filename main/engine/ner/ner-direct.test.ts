/*
 * Checks the direct pass from text to matches, with a scripted client in place of the model. Each
 * test installs its client through useModel, which also records the windows asked for, and then
 * compares the originals, positions or errors that come out. The texts are built to the character,
 * because many cases depend on where a window of 450 begins, every 400 characters. The later tests
 * add the second reading of names that a line end cuts in two.
 */
import { afterEach, expect, test } from 'vitest';
import { createAbortError } from '#shared/abort-error.ts';
import { type NerProgressUpdate, runNerDirectPass } from './ner-direct.ts';
import { setNerService } from './ner-service.ts';
import type { NerClient, NerSpan } from './protocol.ts';
import { completeWrappedNames, startReadingWrappedNames } from './wrapped-names.ts';

// The service is shared by the whole module, so a client left behind would answer in the next
// test.
afterEach(() => setNerService(undefined));

/** Answers every place of the given words, like a model that knows exactly these. */
function useModel(
  words: Partial<Record<NerSpan['type'], string[]>>,
  options: { failing?: Error; ready?: boolean; score?: number } = {},
) {
  // Returned as the same array that predict fills, so a test can look at it after the pass.
  const windows: string[] = [];
  const client: NerClient = {
    init: async () => options.ready !== false,
    isReady: () => options.ready !== false,
    waitForReady: async () => true,
    predictFull: async () => [],
    async predict(text) {
      windows.push(text);
      // The first window is always answered; the failure comes with the second, which begins at
      // 400.
      if (options.failing && windows.length > 1) throw options.failing;
      // The words are patterns, not plain text: ^ ties a finding to the beginning of a window, and
      // optional parts let it grow.
      const entities = Object.entries(words).flatMap(([type, list]) =>
        list.flatMap((word) =>
          [...text.matchAll(new RegExp(word, 'g'))].map(({ 0: found, index }) => ({
            type: type as NerSpan['type'],
            start: index,
            end: index + found.length,
            score: options.score ?? 0.9,
          })),
        ),
      );
      return { entities, version: 'test' };
    },
  };
  setNerService(client);
  return windows;
}

// The score of 0.999 shows that certainty doesn't rescue a finding without a name in it.
test('what holds no name is no finding, however sure the model is', async () => {
  useModel({ org_name: ['公司', '集团', 'Base]'], name_cn: ['{{r', '12-3', '华　民　国'] }, { score: 0.999 });
  const text = '公司与集团，{{r}}，setText(Base])，12-3，中　华　民　国　112　年';
  expect(await runNerDirectPass(text)).toEqual([]);
});

test.each([
  ['原告（反诉被告）：郑重，男', true],
  ['聘任郑重先生', true],
  ['双方郑重声明', false],
])('whether %s introduces a person who is called by a word: %s', async (text, isIntroduced) => {
  useModel({ name_cn: ['郑重'] });
  const [match] = await runNerDirectPass(text);
  // The key is absent where the person isn't introduced, so undefined has to count as false.
  expect(match.meta.ner?.introduced === true).toBe(isIntroduced);
});

// The marks are too short, too long or carry punctuation; the expected name is what remains after
// the bounds are corrected.
test.each([
  ['Al Noor Hardware', 'Al Noor H', '收货人Al Noor Hardware已付款'],
  ['王医生', '王', '去找王医生'],
  ['廖副镇长', '廖', '镇里廖副镇长来了'],
  ['小裘', '裘', '跟单员小裘说'],
  ['证人佘', '佘', '证人佘的证言'],
  ['张三', ' 【张三】，', '由 【张三】，签收'],
  ['Michael Tan', 'Michael', '收件人：Michael Tan mtan@example.com'],
  ['Anny', '和Anny', '邀请本人和Anny进行会议'],
  ['阿芝服装店', '阿芝服装店）', '（以下简称阿芝服装店）'],
])('%s is found where the model marks %s', async (name, marked, text) => {
  useModel({ [name.includes('Hardware') ? 'org_name' : 'name_cn']: [marked] }, { score: 0.99 });
  expect((await runNerDirectPass(text)).map(({ original }) => original)).toEqual([name]);
});

test.each(['Au-Yeung Ka-Wai', 'AU-YEUNG KA-WAI', '__MARTIN__', 'Schmidt2031-09-21'])(
  'the model reads %s on the last line',
  async (line) => {
    const windows = useModel({});
    await runNerDirectPass(`签字：\n${line}\nHT-20310507\n2031-09-21`);
    // The number and the date at the end hold no word, so these lines are cut off before the model
    // is asked.
    expect(windows).toEqual([`签字：\n${line}`]);
  },
);

test('a name in the overlap of two windows stands twice in the result and once in the progress', async () => {
  const windows = useModel({ name_cn: ['张三'] });
  // 451 characters, one more than a window holds. The second window covers 400–451, and the name
  // at 420–422 lies in both.
  const text = `${'甲'.repeat(420)}张三${'乙'.repeat(29)}`;
  const updates: NerProgressUpdate[] = [];
  const matches = await runNerDirectPass(text, (update) => {
    updates.push(update);
    // Only a cancellation may stop the pass from here; this error must leave both updates and the
    // result intact.
    throw new Error('a broken listener');
  });
  expect(windows.map((window) => window.length)).toEqual([450, 51]);
  expect(matches.map(({ position }) => position.start)).toEqual([420, 420]);
  expect(updates.map((update) => [update.matches.length, update.processedTextEnd])).toEqual([
    [1, 450],
    [0, 451],
  ]);
});

/**
 * 52 characters, two more than the overlap, so no window before shows it whole.
 */
const LONG_NAME = '青禾'.repeat(26);

test.each([
  ['服部 of 客服部', '客', '服部', '^服部', 0.9, []],
  ['a name behind a mark', '，', '青禾', '^青禾', 0.9, ['青禾']],
  ['a name of which the model is sure', '付', '青禾', '^青禾', 0.98, ['青禾']],
  ['a name that the window before shows as well', '付', '青禾', '青禾', 0.9, ['青禾', '青禾']],
  ['a name that no window holds', '付', LONG_NAME, `^${LONG_NAME}`, 0.9, [LONG_NAME]],
])('at the beginning of a window, %s', async (_, before, behind, marked, score, names) => {
  useModel({ org_name: [marked] }, { score });
  // The name begins at exactly 400, where the second window starts. The character at 399 decides
  // whether a word seems to run across that border.
  const text = `${'，'.repeat(399)}${before}${behind}${'，'.repeat(50)}`;
  expect((await runNerDirectPass(text)).map(({ original }) => original)).toEqual(names);
});

test('a missing model and a failed window fail the pass, a cancellation passes through', async () => {
  useModel({}, { ready: false });
  // Even an empty text fails without the model, since an empty list would look like an honest
  // answer.
  await expect(runNerDirectPass('')).rejects.toThrow('NER 直出初始化失败');
  useModel({});
  await expect(runNerDirectPass('')).resolves.toEqual([]);
  // Three windows, from 0, 400 and 800, so the offset in the message is that of the second.
  const long = '甲'.repeat(900);
  useModel({}, { failing: new Error('device lost') });
  await expect(runNerDirectPass(long)).rejects.toThrow('NER 直出分块推理失败（offset=400）：device lost');
  useModel({}, { failing: createAbortError() });
  await expect(runNerDirectPass(long)).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
  useModel({});
  // Passed as the progress listener: the cancellation has to get through from there too.
  const cancel = () => {
    throw createAbortError();
  };
  await expect(runNerDirectPass(long, cancel)).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
});

// The line break stays part of the original. In the third case the line above ends in a company,
// and nothing of it may join the name.
test.each([
  ['司\n徒浩然', '证人司\n徒浩然到庭', '司\n徒浩然'],
  ['张\n建国', '证人张\n建国到庭', '张\n建国'],
  ['马明', '某某有限公司\n马明', '马明'],
  ['令狐\n冲', '法定代表人：令狐\n冲', '令狐\n冲'],
])('a surname that the end of a short line cuts off stays with its name: %j', async (marked, text, name) => {
  useModel({ name_cn: [marked] });
  expect((await runNerDirectPass(text)).map(({ original }) => original)).toEqual([name]);
});

test.each([
  ['公诉机关指控的事实清楚，经传唤荆楚\n阳到派出所接受询问', ['荆楚\n阳']],
  ['荆楚\n阳建平', ['荆楚']],
  ['双方就房屋漏水的赔偿达成协议，见证人为荆楚\n一、甲方撤回起诉，双方再无争议', ['荆楚']],
])('a name that goes on behind the end of a full line is read whole: %j', async (text, names) => {
  // The pattern takes 阳 only directly behind 荆楚. With the line break between them the direct pass
  // finds two characters, so the longer name has to come from the second reading.
  useModel({ name_cn: ['荆楚[阳一]?'] });
  const wrapped = await startReadingWrappedNames(text);
  const found = await completeWrappedNames(text, await runNerDirectPass(text), wrapped);
  expect(found.map(({ original }) => original)).toEqual(names);
});

test('it goes on over the end of a paragraph only where all lines of a page are paragraphs', async () => {
  useModel({ name_cn: ['荆楚阳?'] });
  const line = '公诉机关指控的事实清楚，经传唤荆楚';
  const read = async (...lines: string[]) => {
    const text = [...lines, line, '阳到派出所接受询问'].join('\n\n');
    const wrapped = await startReadingWrappedNames(text);
    const found = await completeWrappedNames(text, await runNerDirectPass(text), wrapped);
    return found.at(-1)?.original;
  };
  const cut = '双方就房屋漏水的赔偿，自愿达成如下';
  expect(await read(cut, cut, cut, cut)).toBe('荆楚\n\n阳');
  // Eight paragraphs end in a full stop here, so the blank line counts as a real end and the name
  // stays short.
  expect(await read(...Array(8).fill('双方就房屋漏水的赔偿，自愿达成协议。'), cut, cut)).toBe('荆楚');
  // Now the part behind the break is also a finding of its own, and it has to remain the last one.
  useModel({ name_cn: ['荆楚(?:阳到)?', '阳到'] });
  expect(await read(cut, cut, cut, cut)).toBe('阳到');
});
