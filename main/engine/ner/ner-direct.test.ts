import { afterEach, expect, test } from 'vitest';
import { createAbortError } from '#shared/abort-error.ts';
import { type NerProgressUpdate, runNerDirectPass } from './ner-direct.ts';
import { setNerService } from './ner-service.ts';
import type { NerClient, NerSpan } from './protocol.ts';
import { completeWrappedNames, startReadingWrappedNames } from './wrapped-names.ts';

afterEach(() => setNerService(undefined));

/** Answers every place of the given words, like a model that knows exactly these. */
function useModel(
  words: Partial<Record<NerSpan['type'], string[]>>,
  options: { failing?: Error; ready?: boolean; score?: number } = {},
) {
  const windows: string[] = [];
  const client: NerClient = {
    init: async () => options.ready !== false,
    isReady: () => options.ready !== false,
    waitForReady: async () => true,
    predictFull: async () => [],
    async predict(text) {
      windows.push(text);
      if (options.failing && windows.length > 1) throw options.failing;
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

test('no name takes the next field of a form along', async () => {
  useModel({ name_cn: ['郝建国   校对', '郗文\n备注：', '蔡\n电话'] });
  const matches = await runNerDirectPass(
    '批准：郝建国   校对：沙\n收货人：郗文\n备注：无\n送货人：蔡\n电话：无',
  );
  expect(matches.map(({ original }) => original)).toEqual(['郝建国', '郗文']);
  useModel({ org_name: ['称青禾商贸有限公司', '岚峰集团研究院\n类型有限责任'] });
  const licences = await runNerDirectPass('名\n称青禾商贸有限公司\n名称岚峰集团研究院\n类型有限责任公司');
  expect(licences.map(({ original }) => original)).toEqual(['青禾商贸有限公司', '岚峰集团研究院']);
  useModel({ org_name: ['NIL\n学院', '云雀社\n\n学校', '青州大学\n\n海州大学', '青禾商贸有限\n\n公司'] });
  const lines = await runNerDirectPass(
    '级别：NIL\n学院信息\n云雀社\n\n学校\n\n青州大学\n\n海州大学\n\n青禾商贸有限\n\n公司',
  );
  expect(lines.map(({ original }) => original)).toEqual([
    '云雀社',
    '青州大学',
    '海州大学',
    '青禾商贸有限\n\n公司',
  ]);
});

test('spans are cleaned, widened and freed of noise', async () => {
  useModel({
    name_cn: ['【张三】', '三', '12-3', '微信', ' 李四\n'],
    org_name: ['董事会', '华信公司'],
    address: ['广东省深圳市南山区某路1号'],
  });
  const text = '【张三】和 李四\n在广东省深圳市南山区某路1号，12-3，微信，董事会与华信公司';
  const matches = await runNerDirectPass(text);
  expect(matches.map(({ original }) => original)).toEqual([
    '张三',
    '李四',
    '华信公司',
    '广东省深圳市南山区某路1号',
  ]);
  for (const { original, position } of matches) {
    expect(text.slice(position.start, position.end)).toBe(original);
  }
  expect(matches.map(({ masked }) => masked)).toEqual(['张*', '李*', '***', '***']);
});

test('the last lines of a judgment from Taiwan hold no other names than its judges', async () => {
  useModel({ name_cn: ['华　民', '法　官　林孟皇', '法　官'] }, { score: 0.998 });
  const matches = await runNerDirectPass('中　华　民　国　112　年\n审判长法　官　林孟皇');
  expect(matches.map(({ original }) => original)).toEqual(['林孟皇']);
});

test.each([
  ['双方郑重声明。', 0],
  ['由郑重签收。原告（反诉被告）：郑重。郑重诉称', 3],
  ['郑重签收。聘任郑重先生', 2],
  ['保证人：李明、郑重', 1],
  ['郑重写了借条，四月份郑重还了两万', 2],
  ['郑重告诉我们要守约，郑重问题不必讨论', 0],
])('an ordinary word names a person once the text introduces one: %s', async (text, count) => {
  useModel({ name_cn: ['郑重'] }, { score: 0.96 });
  expect(await runNerDirectPass(text)).toHaveLength(count);
});

test('a likely name in Latin letters is kept when it is written like a full name', async () => {
  useModel({ name_cn: ['Michael Tan ', 'best regards', 'Invoice'] });
  const matches = await runNerDirectPass('收件人：Michael Tan mtan@example.com，Invoice，best regards');
  expect(matches.map(({ original }) => original)).toEqual(['Michael Tan']);
  useModel({ org_name: ['Nordhaven'] });
  expect(await runNerDirectPass('Nordhaven已付款')).toHaveLength(1);
  useModel({ org_name: ['Excel'] }, { score: 0.8 });
  expect(await runNerDirectPass('用Excel统计')).toEqual([]);
  useModel({ org_name: ['Nginx'], name_cn: ['迟迟'] });
  expect(await runNerDirectPass('用Nginx转发，被告迟迟不还')).toEqual([]);
});

test.each([
  ['3M中国有限公司', 'M中国有限公司', '被告3M中国有限公司'],
  ['Al Noor Hardware', 'Al Noor H', '收货人Al Noor Hardware已付款'],
  ['湘江早晨', '湘江早晨股权', '以湘江早晨股权抵债'],
  ['市财政局', '登录市财政局', '请登录市财政局网站'],
  ['青禾贸易有限公司', '中华人民共和国 青禾贸易有限公司', '中华人民共和国 青禾贸易有限公司'],
  ['青禾贸易有限公司', '青禾贸易有限公司 海州关', '青禾贸易有限公司 海州关 2025'],
  ['青禾贸易有限公司 海州分公司', '青禾贸易有限公司 海州分公司', '青禾贸易有限公司 海州分公司'],
  ['青禾财险', '请拨打青禾财险', '请拨打青禾财险客服热线'],
  ['青禾贸易有限公司', '4 青禾贸易有限公司', '2020/4 青禾贸易有限公司 会计'],
  ['3 只猫食品有限公司', '3 只猫食品有限公司', '由3 只猫食品有限公司赔偿'],
  ['58 青禾贸易有限公司', '58 青禾贸易有限公司', '由58 青禾贸易有限公司'],
  ['青禾贸易有限公司', '青禾贸易有限公司三个分公司', '下设青禾贸易有限公司三个分公司'],
  ['王某10', '王某1', '证人王某10、李明'],
  ['王某', '王某3', '付给王某300元'],
])('%s is found where the model marks %s', async (name, marked, text) => {
  useModel({ [marked.startsWith('王') ? 'name_cn' : 'org_name']: [marked] }, { score: 0.99 });
  expect((await runNerDirectPass(text)).map(({ original }) => original)).toEqual([name]);
});

test('what names nobody is no finding, however sure the model is', async () => {
  useModel({ org_name: ['公司', '有限公司', 'Base]', '集团'], name_cn: ['{{r'] }, { score: 0.999 });
  expect(await runNerDirectPass('公司与集团，有限公司，{{r}}，setText(Base])')).toEqual([]);
});

test('two characters name a company where the model is likely right, or sees them twice', async () => {
  useModel({ org_name: ['阳光'] }, { score: 0.55 });
  expect(await runNerDirectPass('阳光充足')).toEqual([]);
  expect(await runNerDirectPass('阳光供货，阳光催款')).toHaveLength(2);
  useModel({ org_name: ['阳光'] }, { score: 0.7 });
  expect(await runNerDirectPass('尚欠阳光货款')).toHaveLength(1);
});

test('a name in the overlap of two windows stands twice in the result and once in the progress', async () => {
  const windows = useModel({ name_cn: ['张三'] });
  const text = `${'甲'.repeat(420)}张三${'乙'.repeat(29)}`;
  const updates: NerProgressUpdate[] = [];
  const matches = await runNerDirectPass(text, (update) => {
    updates.push(update);
    throw new Error('a broken listener');
  });
  expect(windows.map((window) => window.length)).toEqual([450, 51]);
  expect(matches.map(({ position }) => position.start)).toEqual([420, 420]);
  expect(updates.map((update) => [update.matches.length, update.processedTextEnd])).toEqual([
    [1, 450],
    [0, 451],
  ]);
});

test('a missing model and a failed window fail the pass, a cancellation passes through', async () => {
  useModel({}, { ready: false });
  await expect(runNerDirectPass('')).rejects.toThrow('NER 直出初始化失败');
  useModel({});
  await expect(runNerDirectPass('')).resolves.toEqual([]);
  const long = '甲'.repeat(900);
  useModel({}, { failing: new Error('device lost') });
  await expect(runNerDirectPass(long)).rejects.toThrow('NER 直出分块推理失败（offset=400）：device lost');
  useModel({}, { failing: createAbortError() });
  await expect(runNerDirectPass(long)).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
  useModel({});
  const cancel = () => {
    throw createAbortError();
  };
  await expect(runNerDirectPass(long, cancel)).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
});

test.each([
  ['司\n徒浩然', '证人司\n徒浩然到庭', '司\n徒浩然'],
  ['徒浩然', '证人司\n徒浩然到庭', '司\n徒浩然'],
  ['张\n建国', '证人张\n建国到庭', '张\n建国'],
  ['马明', '某某有限公司\n马明', '马明'],
  ['令狐\n冲', '法定代表人：令狐\n冲', '令狐\n冲'],
  ['尉迟', '代理人：尉迟\n景行，律师', '尉迟\n景行'],
])('a surname that the end of a short line cuts off stays with its name: %j', async (marked, text, name) => {
  useModel({ name_cn: [marked] });
  expect((await runNerDirectPass(text)).map(({ original }) => original)).toEqual([name]);
});

test.each([
  ['公诉机关指控的事实清楚，经传唤荆楚\n阳到派出所接受询问', ['荆楚\n阳']],
  ['荆楚\n阳建平', ['荆楚']],
])('a name that goes on behind the end of a full line is read whole: %j', async (text, names) => {
  useModel({ name_cn: ['荆楚阳?'] });
  const wrapped = await startReadingWrappedNames(text);
  const found = await completeWrappedNames(text, await runNerDirectPass(text), wrapped);
  expect(found.map(({ original }) => original)).toEqual(names);
});
