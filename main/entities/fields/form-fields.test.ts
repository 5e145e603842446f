/*
 * Runs detectFormPatternMatches on short texts and compares what it returns. The first tests cover
 * the words that make a text a form or a payment record, and the values read behind labels or from
 * payment texts. The later ones pass in matches that are already known and check which finding
 * survives where two compete for a place. One test only guards the running time.
 */
import { describe, expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { detectFormPatternMatches, isFormLikeText, isPaymentOrInsuranceText } from './form-fields.ts';

/**
 * Three form words, enough to make a form of whatever is put behind them. The line break lets each
 * case start on a line of its own.
 */
const FORM = '姓名 性别 民族\n';

function found(text: string, matches?: PIIMatch[]): string[] {
  return detectFormPatternMatches(text, matches).map(({ type, original }) => `${type} ${original}`);
}

test('a form has three of its words, a payment record one', () => {
  expect(['姓名 性别', '姓名 银行账号'].map(isFormLikeText)).toEqual([false, true]);
  expect(['姓名', '零钱通'].map(isPaymentOrInsuranceText)).toEqual([false, true]);
  // An address over four lines: it stays while the text is no form and is dropped once it is one.
  const address = { type: 'address', original: '甲\n乙\n丙\n丁', position: { start: 0, end: 7 } } as PIIMatch;
  expect(found('姓名 性别', [address])).toHaveLength(1);
  expect(found(FORM, [address])).toEqual([]);
});

describe('values behind labels', () => {
  test.each([
    ['联系电话：13812345678（本人）', ['phone 13812345678']],
    ['联系电话：座机 0755-12345678', ['phone 0755-12345678']],
    ['资金账号：1234567890123', []],
    ['银行账号：6222021234567890123）转账共计3', ['bank_card 6222021234567890123']],
    ['身份证号：110101199003070011 汉族', ['id_card 110101199003070011']],
    ['传真：86712345 邮编', ['phone 86712345']],
    ['部门 工资\n2023 财务部 3200', []],
    ['工资\n3200', ['contract_amount 3200']],
    ['银行账号：622202l234O678', ['bank_card 622202l234O678']],
    ['账号：13812345678', []],
    ['身份证号码为：11010119900307001X', ['id_card 11010119900307001X']],
    ['其他证件号码：11010119900307001X', []],
    ['联系人：张明', []],
    ['合同金额：\n伍万元整；', ['contract_amount 伍万元整']],
    ['合同金额：另议', []],
    ['税号：91440300MA5F00001X', ['uscc 91440300MA5F00001X']],
  ])('%s gives %j', (text, values) => {
    // FORM makes every case a form, so an empty list means that the value was refused, not the
    // text.
    expect(found(FORM + text)).toEqual(values);
  });

  test('a value keeps its place and says its label', () => {
    const text = `${FORM}身份证号码： 11010119900307001X`;
    const [match] = detectFormPatternMatches(text);
    expect(match).toMatchObject({ confidence: 0.95, meta: { label: '身份证号码： ' } });
    // Positions count from the start of the whole text, with the end exclusive. FORM has 9
    // characters and the label 7, so the number runs from 16 to 34.
    expect(text.slice(match!.position.start, match!.position.end)).toBe(match!.original);
  });
});

test.each([
  ['收款方：青禾便利店', ['青禾便利店 0.78']],
  ['付款，拉卡拉支付', ['拉卡拉支付 0.75']],
  ['付款，青禾商行货款支付', ['青禾商行货款支付 0.75']],
  ['付款，通过微信支付，工程款按进度支付，竣工验收后支付，分期支付，乙方指定银行', []],
  ['付款：某某便利店', []],
  ['请求裁决被申请人支付拖欠的工资，各站数据上传给监控中心', []],
  ['付款 第三章 合同履约与技术服务............12', []],
  ['无锡恒川电子有限公司支付订单预付款', ['无锡恒川电子有限公司 0.92']],
  ['付款，小裘周三去不动产中心，我们到青禾便利店', ['青禾便利店 0.78']],
  ['收款方（深圳市青禾机械有限公司', ['深圳市青禾机械有限公司 0.92']],
  ['付款 今收到青禾机械有限公司货款', ['青禾机械有限公司 0.92']],
  ['账单 青禾星河信息科技...', ['青禾星河信息科技... 0.85']],
  ['社保电脑号：612345678\n', ['612345678 0.95']],
  ['参保人姓名：张小明 ', ['张小明 0.92']],
  ['缴费明细 30112233/\n青禾星河科技有限公司', ['青禾星河科技有限公司 0.92']],
])('the payment or insurance text %s gives %j', (text, findings) => {
  // Nothing is put in front here, so each text has to qualify by its own words. Confidence is
  // compared as well, since it differs by the kind of evidence: 0.92 for a full company name, 0.78
  // for 青禾便利店.
  const matches = detectFormPatternMatches(text);
  expect(matches.map(({ original, confidence }) => `${original} ${confidence}`)).toEqual(findings);
});

test('one match of a kind stays at each place', () => {
  const text = `${FORM}联系电话：13812345678`;
  const known = (type: string, confidence: number, length = 11) => {
    const start = text.indexOf('138');
    const position = { start, end: start + length };
    return { type, original: text.slice(start, position.end), confidence, position, meta: {} } as PIIMatch;
  };
  // mobile and phone compete as one kind. At an equal 0.95 the form's own finding wins, and 0.96
  // beats it. A known match of only 7 characters loses even with confidence 1, while other is a
  // different kind and stays beside the phone.
  const kinds = (...matches: PIIMatch[]) =>
    detectFormPatternMatches(text, matches).map(({ type, confidence }) => `${type} ${confidence}`);
  expect(kinds(known('mobile', 0.95))).toEqual(['phone 0.95']);
  expect(kinds(known('mobile', 0.96))).toEqual(['mobile 0.96']);
  expect(kinds(known('mobile', 1, 7), known('other', 0.5))).toEqual(['other 0.5', 'phone 0.95']);
});

// There is no expect: a pattern that backtracks too much fails by the test's time limit. The lead
// has form words and a payment word, and each run is repeated to about 20,000 characters.
test('long runs of what it looks for do not hang it', () => {
  for (const run of ['姓 ', '青', '12345678 ', '账号：', '姓名 性别 民族 付款 ', '12345678/青']) {
    detectFormPatternMatches(`姓名 性别 民族 付款 ${run.repeat(Math.ceil(20_000 / run.length))}`);
  }
});

test('a clause that ends like a merchant does not take the place of the company in it', () => {
  const text = '支付成功，付款方式：零钱。欧阳建国与杭州明远贸易有限公司签订合同';
  const original = '杭州明远贸易有限公司';
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  const company = { type: 'org_name', original, masked: '', position, confidence: 1, meta: {} };
  const namesIn = (matches: PIIMatch[]) =>
    detectFormPatternMatches(text, matches).map((match) => match.original);
  // Without a known company the whole clause is taken for the merchant, person included. Passing
  // the company in must bring back the shorter name.
  expect(namesIn([])).toContain(`欧阳建国与${original}`);
  expect(namesIn([company])).toContain(original);
});

test('two firms that the model has found stay two, unless a third stands between them', () => {
  const namesIn = (text: string, ...names: string[]) =>
    textsOf(
      detectFormPatternMatches(
        text,
        names.map((name) => matchIn(text, name, { ner: { type: 'org_name', score: 0.99 } }, 'org_name')),
      ),
    );
  const [steel, cloth] = ['华砺（上海）钢铁有限公司', '宁波海川纺织有限公司'];
  expect(namesIn(`付款，${steel}与${cloth}有业务往来`, steel, cloth)).toEqual([steel, cloth]);
  const three = `${steel}与绍兴云岭商行与${cloth}`;
  expect(namesIn(`付款，${three}有业务往来`, steel, cloth)).toEqual([three]);
});

// The leads come in pairs that look alike. 公司下属子公司 only describes, but 石岭子公司 belongs to a name; 乙方
// is a role, but 张小方 is not. A rule that looks only at the ending 子公司 or 方 would break one of each
// pair.
test.each([
  ['信托产品系公司第二大股东', '青禾贸易有限公司'],
  ['公司下属子公司', '青禾贸易有限公司'],
  ['石岭子公司', '石岭子公司青禾贸易有限公司'],
  ['青州', '青州青禾贸易有限公司'],
  ['东方', '东方青禾贸易有限公司'],
  ['收款人为', '青禾贸易有限公司'],
  ['付款人为', '青禾贸易有限公司'],
  ['交易对方', '青禾贸易有限公司'],
  ['乙方', '青禾贸易有限公司'],
  ['张小方', '张小方青禾贸易有限公司'],
  ['退还', '青禾贸易有限公司'],
])(
  'a merchant that begins with %s gives way to the known name behind it if it only adds words',
  (lead, name) => {
    const text = `余额。${lead}青禾贸易有限公司出资`;
    const known = matchIn(text, '青禾贸易有限公司', { ner: { type: 'org_name', score: 0.99 } }, 'org_name');
    expect(textsOf(detectFormPatternMatches(text, [known]))).toEqual([name]);
  },
);
