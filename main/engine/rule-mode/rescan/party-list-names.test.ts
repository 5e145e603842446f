import { describe, expect, test } from 'vitest';
import { extractPartyListNames, isPartyRoleLine, isSuspectSplitName } from './party-list-names.ts';
import { cleanPartyNameFragment } from './party-name-cleaning.ts';

const namesIn = (text: string) => extractPartyListNames(text).map(({ names }) => names.join(' '));

describe('extractPartyListNames', () => {
  test.each([
    ['原告：张明，男，1980年出生。\n被告：李华，女，1981年出生。', ['张明', '李华']],
    ['原告张明，男，45岁，住某某市。', ['张明']],
    ['委托诉讼代理人：王小明，星河律师事务所律师。委托诉讼代理人：李华，女，', ['李华 王小明']],
    ['法定代表人：欧阳明，总经理。', ['欧阳明']],
    ['原告住某某市。\n以上二被告，张明、李华，未到庭。', ['张明 李华']],
    ['原告：张明。\n', ['张明']],
    ['被告李和平、王强和赵小红\n', ['李和平 王强 赵小红']],
    ['被告：房屋、合同、发票', []],
    ['被告：合同、发票及张明', []],
    ['一、驳回原告的诉讼请求，张明。', []],
  ])('the party section %s names %j', (text, names) => {
    expect(namesIn(text)).toEqual(names);
  });

  test.each([
    ['经查。张明、李华与', ['张明 李华']],
    ['当晚，与张明、李华，饮酒', ['张明 李华']],
    ['“张明、王小明、李华共同殴打”', ['张明 王小明 李华']],
    ['货物、李华共同', []],
  ])('the narrative %s names %j', (text, names) => {
    expect(namesIn(text)).toEqual(names);
  });

  test('the court signs with its titles, spaced or not', () => {
    const text = '王小明到场\n审 判 长　王小明\n审 判 员　李 华\n二〇二四年一月一日\n书记员 赵强';
    const blocks = extractPartyListNames(text).filter(({ names, text: found }) => found === names[0]);
    expect(blocks.map(({ start, names }) => [start, ...names])).toEqual([
      [0, '王小明'],
      [expect.any(Number), '李华'],
      [expect.any(Number), '赵强'],
    ]);
  });

  test('long lists without an end do not hang it', () => {
    for (const run of ['张明、', '委托', '审 ', '，与张明', '原告：', '代理人（', '审判长 张']) {
      extractPartyListNames(run.repeat(Math.ceil(20_000 / run.length)));
    }
  });
});

test('a role word opens an entry, an item of the judgment does not', () => {
  const lines = ['（2024）某01民初12号原告张明', '住所同原告：张明', '一、驳回原告：张明', '张明诉称'];
  expect(lines.map(isPartyRoleLine)).toEqual([true, true, false, false]);
});

test('kinship, requests and the matter of the case are cut off a name', () => {
  const fragments = ['（原告之姐姐张明）', '张明离婚纠纷一案', '张明到庭参加诉讼并', '张明辩', ' '];
  expect(fragments.map(cleanPartyNameFragment)).toEqual(['张明', '张明', '张明', '张明', '']);
});

test.each([
  ['王小明', '', false],
  ['张王李赵', '', true],
  ['张王李赵', '书 记 员：张王李赵', false],
  ['张王李赵', '收款人（签字）：张王李赵，', false],
  ['张个人', '', true],
])('%s in "%s" is only a piece: %s', (name, context, isSuspect) => {
  expect(isSuspectSplitName(name, context)).toBe(isSuspect);
});
