/*
 * Runs the strategies on short texts with a fake name model that knows only the words a test gives
 * it, so what else is found comes from the rules. The tests share one global model service and the
 * NER_DIRECT setting, so a test has to install its model before it reads. Findings are compared by
 * their original text, and in places by position, source or confidence. Two groups call the letter
 * rules and the label search directly and need no model.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { NerProgressUpdate } from '../ner/ner-direct.ts';
import { setNerService } from '../ner/ner-service.ts';
import type { NerClient, NerSpan } from '../ner/protocol.ts';
import { findLabeledNames } from '../rule-mode/strategies/labeled-names.ts';
import { BaseStrategy, type StrategyContext } from './base-strategy.ts';
import { ContractStrategy } from './contract-strategy.ts';
import { GeneralStrategy } from './general-strategy.ts';
import { LegalDocumentStrategy } from './legal-document-strategy.ts';
import { OfficialLetterStrategy } from './official-letter-strategy.ts';

// Both settings outlive a test. A leftover NER_DIRECT of 0 would send the next test through the
// rules without the model.
afterEach(() => {
  setNerService(undefined);
  vi.unstubAllEnvs();
});

/** Knows these words and nothing else. */
function useModel(words: [NerSpan['type'], string, number?][], { ready = true } = {}) {
  // The caller gets this very array, so it keeps growing as texts are read, and its length tells
  // how many readings took place.
  const asked: string[] = [];
  const read = (text: string): NerSpan[] => {
    asked.push(text);
    return words.flatMap(([type, word, score = 0.95]) => {
      // Only the first place of a word in each text is reported, so a test that needs a name twice
      // has to list it in some other way.
      const start = text.indexOf(word);
      return start < 0 ? [] : [{ type, start, end: start + word.length, score }];
    });
  };
  // Both ways of asking go through the same function, so a reading is counted whichever one the
  // code under test uses.
  const client: NerClient = {
    init: async () => ready,
    isReady: () => ready,
    waitForReady: async () => ready,
    predict: async (text) => ({ entities: read(text), version: 'test' }),
    predictFull: async (text) => read(text),
  };
  setNerService(client);
  return asked;
}

const originals = (matches: PIIMatch[]) => matches.map(({ original }) => original);
const sources = (matches: PIIMatch[]) => matches.map(({ meta }) => meta.source);

/**
 * The empty original is enough here because the types a and b are compared by place and confidence
 * alone.
 */
function match(type: string, start: number, end: number, confidence: number): PIIMatch {
  return { type, original: '', masked: '', position: { start, end }, confidence, meta: {} };
}

test('of two findings in one place the first stays, unless the same type is found with more certainty', () => {
  const strategy = new BaseStrategy();
  const kept = (...matches: PIIMatch[]) =>
    strategy
      .deduplicateMatches(matches)
      .map(({ type, position, confidence }) => [type, position.start, confidence]);
  // With equal confidence nothing is replaced, so the order of the input decides.
  expect(kept(match('a', 0, 4, 0.8), match('a', 0, 4, 0.8))).toEqual([['a', 0, 0.8]]);
  expect(kept(match('a', 0, 4, 0.8), match('a', 0, 4, 0.9))).toEqual([['a', 0, 0.9]]);
  // All 3 characters of b lie within a, a share of 1, so they are one finding. Greater confidence
  // does not help b, since only the same type takes over a place.
  expect(kept(match('a', 0, 10, 0.8), match('b', 2, 5, 0.9))).toEqual([['a', 0, 0.8]]);
  // The input is sorted by start first. Then b shares 2 of its 10 characters with a, which is 0.2
  // and below the limit of 0.7, so both stay.
  expect(kept(match('b', 2, 12, 0.9), match('a', 0, 4, 0.8))).toEqual([
    ['a', 0, 0.8],
    ['b', 2, 0.9],
  ]);
  // A nickname found by rule withstands a more confident match in its place, because the source in
  // its meta would be lost with it.
  const nickname = { ...match('name_cn', 0, 5, 0.9), meta: { source: 'nickname' as const } };
  expect(kept(nickname, match('name_cn', 0, 5, 0.95))).toEqual([['name_cn', 0, 0.9]]);
});

test.each([
  ['罚款 1,200 370211197211083019', ['contract_amount 1,200', 'id_card 370211197211083019']],
  [
    '金额：C15 242，C30 299元，EUR12 500元，Y15 000元',
    [
      'contract_amount 242',
      'contract_amount 299元',
      'contract_amount EUR12 500元',
      'contract_amount 15 000元',
    ],
  ],
  [
    '姓名 账号 身份证号码 工资\n李四 6217857300012345676 452226195510013015 3,200',
    ['name_cn 李四', 'bank_card 6217857300012345676', 'id_card 452226195510013015', 'contract_amount 3,200'],
  ],
  [
    '送达地址：胶南市珠海街道东楼路33号（收件人李四，电话0532-86712345）',
    ['address 胶南市珠海街道东楼路33号', 'name_cn 李四', 'landline 0532-86712345'],
  ],
  ['系平安区李四海鲜店经营者', ['org_name 平安区李四海鲜店', 'name_cn 李四']],
  ['开庭地点：第三法庭 审判长：李四', ['address 第三法庭', 'name_cn 李四']],
])('no finding takes one of another type along: %s', async (text, findings) => {
  // 李四 also stands inside the name of the shop, and there both findings have to survive.
  useModel([
    ['name_cn', '李四', 0.99],
    ['org_name', '平安区李四海鲜店', 0.99],
  ]);
  const matches = await new BaseStrategy().processAsync(text);
  expect(matches.map(({ type, original }) => `${type} ${original}`)).toEqual(findings);
});

test('rules and model add up, and a listener sees each finding of the rules once before the end', async () => {
  // The 500 filler characters keep 5000元, which ends at 524, out of the first update.
  const text = `张三的电话13812345678，${'甲'.repeat(500)}货款5000元，李四`;
  useModel([
    ['name_cn', '张三'],
    ['name_cn', '李四'],
  ]);
  const updates: NerProgressUpdate[] = [];
  const matches = await new LegalDocumentStrategy().processAsync(text, {
    onNerProgress: (update) => void updates.push(update),
  });
  expect(originals(matches)).toEqual(['张三', '13812345678', '5000元', '李四']);
  // The last update repeats the whole result and is left out. Comparing sorted lists, not sets,
  // would show a finding that was sent twice.
  const sent = updates.slice(0, -1).flatMap((update) => originals(update.matches));
  expect(sent.toSorted()).toEqual(originals(matches).toSorted());
  // Within an update the rules' findings come before the model's, so the number precedes the name
  // that stands in front of it.
  expect(originals(updates[0].matches)).toEqual(['13812345678', '张三']);
  expect(updates.at(-1)).toEqual({ matches, processedTextEnd: text.length, totalTextLength: text.length });
});

test('a short text is read a second time wherever its scan differs, a long one or a table where words do', async () => {
  const asked = useModel([['name_cn', '张三丰']]);
  const strategy = new ContractStrategy();
  // Five characters 90 times make 450, as long as the plain text below, so only the wide marks can
  // cause another reading.
  const plain = '甲，（乙）'.repeat(90);
  const readings = async (text: string, context?: StrategyContext) => {
    // Emptied in place, since the model goes on writing to this same array.
    asked.length = 0;
    await strategy.processAsync(text, context);
    return asked.length;
  };
  expect(await readings('甲'.repeat(450))).toBe(1);
  expect(await readings(plain)).toBe(2);
  // 450 characters times 385 pages make 173,250, above the limit of 40,000 for a second reading.
  expect(await readings(plain, { totalPages: 385 })).toBe(1);
  expect(await readings(plain, { isTable: true })).toBe(1);
  // Each of these has a blank or invisible character inside a phrase, or a wide letter. That
  // changes words and not just marks, so even a table is read again.
  for (const changed of ['华信 （集团）公司', 'Ａ座', '中山路 8号', '张\u200b三'])
    expect(await readings(changed, { isTable: true }), changed).toBe(2);
  // The model knows the name without blanks, so only the scan can show it. The finding is then
  // carried back to the text, blanks included.
  const text = `${plain}张 三 丰签字`;
  const matches = await strategy.processAsync(text);
  expect(originals(matches)).toEqual(['张 三 丰']);
  const stopped = strategy.processAsync(text, { cancelSignal: AbortSignal.abort() });
  await expect(stopped).rejects.toMatchObject({ message: '识别已取消', code: 'TASK_CANCELLED' });
});

test('where only marks differ, the second reading adds names and changes none', async () => {
  // What ends in a narrow mark stands in the scan only.
  useModel([
    ['org_name', '红桃六OEM'],
    ['org_name', '红桃六OEM事业部,'],
    ['name_cn', '李四,'],
  ]);
  // The first reading gives 红桃六OEM. The scan adds the longer name, which overlaps it and is
  // dropped, and 李四, which overlaps nothing and stays.
  const text = '由红桃六OEM事业部，与李四，签收';
  expect(originals(await new BaseStrategy().processAsync(text))).toEqual(['红桃六OEM', '李四']);
});

test('the scan, which has no blanks, tells no gender for a part of the name', async () => {
  useModel([
    ['name_cn', '沈洁女'],
    ['name_cn', '王亚男'],
  ]);
  // In the scan both names run on to the last character. The cut is made on the text itself, where
  // 女 stands apart from 沈洁 but 男 is spaced like the rest of its name.
  const text = '原告：沈洁 女 41岁，签名：王 亚 男 2024年3月5日';
  expect(originals(await new BaseStrategy().processAsync(text))).toEqual(['沈洁', '王 亚 男']);
});

test('a traditional text is read in the characters of rules and model, and answered in its own', async () => {
  const asked = useModel([['name_cn', '郑国权']]);
  const updates: NerProgressUpdate[] = [];
  const matches = await new BaseStrategy().processAsync('原告鄭國權，⾝份證號碼K1234567，賠償⼆萬元', {
    onNerProgress: (update) => void updates.push(update),
  });
  // The first reading gets the simplified text with its wide commas still in place, as it is not
  // the scan.
  expect(asked[0]).toBe('原告郑国权，身份证号码K1234567，赔偿二万元');
  expect(originals(matches)).toEqual(['鄭國權', 'K1234567', '⼆萬元']);
  expect(originals(updates[0].matches)).toContain('鄭國權');
});

test('landlines of Taiwan are known by their script', async () => {
  useModel([]);
  // Even behind the traditional words, 02-2031-0512 and the number after 品號 are not taken for
  // landlines.
  const numbers = '(03)512-3456，02-2712-3456，0800-123-456，02-2031-0512，品號 03-4567-890';
  const found = async (text: string) => originals(await new BaseStrategy().processAsync(text + numbers));
  expect(await found('這個社區的聯絡電話：')).toEqual(['(03)512-3456', '02-2712-3456', '0800-123-456']);
  expect(await found('部件：')).toEqual([]);
});

test('without the model a text fails, unless the rules are to do without it', async () => {
  useModel([], { ready: false });
  const letter = '签发人：李明，电话13812345678';
  const strategies = [new LegalDocumentStrategy(), new OfficialLetterStrategy(), new GeneralStrategy()];
  for (const strategy of [new BaseStrategy(), ...strategies])
    await expect(strategy.processAsync(letter)).rejects.toThrow('NER 直出初始化失败');
  // The same objects that have just failed must now succeed, so the setting has to count at the
  // time of the call, not of construction.
  vi.stubEnv('NER_DIRECT', '0');
  for (const strategy of strategies)
    expect(originals(await strategy.processAsync(letter))).toEqual(['李明', '13812345678']);
});

test.each([
  ['某市人民政府关于印发方案的通知', 'official-header-org', '某市人民政府'],
  ['特此证明。华信有限公司行政人事部2024年03月01日', 'official-footer-org', '华信有限公司'],
  ['调取证据通知书某某银行城东支行：因办案需要', 'official-recipient-org', '某某银行城东支行'],
  ['兹证明王建国同志系我单位职工', 'official-cert-subject', '王建国'],
  ['制表人：李明审核：姓名12审核', 'official-staff-name', '李明 姓名12'],
  ['本院在侦查张伟涉嫌诈骗一案中，犯罪嫌疑人李刚（男）', 'official-case-person', '张伟 李刚'],
  ['机构12024年', 'official-placeholder-org', '机构1'],
])('%s', (text, source, expected) => {
  // Other rules may find something in the same text, so each row looks at one source only.
  const found = new OfficialLetterStrategy()
    .applyTypeSpecificRules(text)
    .filter(({ meta }) => meta.source === source);
  expect(originals(found).join(' ')).toBe(expected);
  for (const { original, position } of found) {
    expect(text.slice(position.start, position.end)).toBe(original);
  }
});

test('by rules a general text gives its labelled fields and the certain findings of the model', async () => {
  const text =
    '联系人：张三先生，工作单位：华信科技有限公司。王小二明和欧阳小明住在平安里1号，另有李四、赵六。';
  // The scores lie on both sides of the limit: 0.88 is accepted and 0.87 is not. A score that is
  // no number is not accepted either, and 王小二明 shows that 0.99 alone is not enough.
  const words: [NerSpan['type'], string, number?][] = [
    ['name_cn', '张三', 0.99],
    ['name_cn', '王小二明', 0.99],
    ['name_cn', '欧阳小明', 0.88],
    ['name_cn', '李四', 0.87],
    ['address', '平安里1号', 0.92],
    ['name_cn', '赵六', Number.NaN],
  ];
  vi.stubEnv('NER_DIRECT', '0');
  // What the text shows by itself comes on top, with the model or without it.
  const detect = async () => {
    const matches = await new GeneralStrategy().processAsync(text);
    return matches.filter(({ meta }) => meta?.source?.startsWith('general_'));
  };
  useModel(words);
  const matches = await detect();
  expect(originals(matches)).toEqual(['张三', '华信科技有限公司', '欧阳小明', '平安里1号']);
  expect(sources(matches)).toEqual([
    'general_explicit_name',
    'general_explicit_org',
    'general_ner_high',
    'general_ner_high',
  ]);
  // In this mode a model that is not ready causes no error, and the labelled fields remain.
  useModel(words, { ready: false });
  expect(originals(await detect())).toEqual(['张三', '华信科技有限公司']);
});

test('labelled names are found once, with or without something behind them', () => {
  // The label of 张伟 has no colon, and 原告 behind a label is a role, not a name. 王建国 has a year
  // directly behind it, which lowers the confidence from 0.9 to 0.88.
  const text = '签发人：李明，审批人: 王建国二〇二四年，签发人：原告，批准人张伟';
  const found = findLabeledNames(text, ['签发人', '审批人', '批准人'], {
    type: 'name_cn',
    confidence: 0.9,
    source: 'official-signer',
  });
  expect(found.map((match) => [match.original, match.position.start, match.confidence])).toEqual([
    ['李明', 4, 0.9],
    ['王建国二', 12, 0.88],
    ['张伟', text.length - 2, 0.9],
  ]);
});

test('texts that no one writes are read like any other', async () => {
  useModel([['name_cn', '张三']]);
  for (const strategy of [new BaseStrategy(), new OfficialLetterStrategy(), new GeneralStrategy()]) {
    // An empty text, a single character, halves of surrogate pairs and invisible characters.
    // Finding nothing is allowed, but a position that is off by one unit is not.
    for (const text of ['', '张', '\ud800张三\udc00', '张\u200b三\u200d']) {
      for (const { original, position } of await strategy.processAsync(text)) {
        expect(text.slice(position.start, position.end)).toBe(original);
      }
    }
  }
});

test('wide digits are read like others, also before another number', async () => {
  useModel([]);
  // The address goes on over the line break, which its original leaves out, while the next line
  // stays outside. The 200 after the blank must not join the phone number.
  const text =
    '欠款１２３４．５万元，电话１３８００１３８０００ 200，住址：建国路\n某某小区８号楼５０１室\n电话不详';
  const found = await new BaseStrategy().processAsync(text);
  expect(originals(found)).toEqual([
    '１２３４．５万元',
    '１３８００１３８０００',
    '建国路某某小区８号楼５０１室',
  ]);
});
