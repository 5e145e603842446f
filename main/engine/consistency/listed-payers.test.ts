import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { withPayers } from './listed-payers.ts';

const FOREIGN = 'Nora Veldon - $12\nEmil T Harwick - $40\nIda Solva Merano - $7';

test.each([
  [FOREIGN, ['Ida Solva Merano', '$12', '$7', 'Emil T Harwick', '$40']],
  // A second list beside such a one, or below a heading that says so
  [`小石榴：6元\n岑：30元\n蓝鲸：9元\n${FOREIGN}`, ['小石榴', '岑：', '蓝鲸', '6元', '30元', '9元']],
  [
    '捐赠名单\n\n小石榴：6元\n岑：30元\nmoondeer：75元',
    ['小石榴', '岑：', 'moondeer', '6元', '30元', '75元'],
  ],
  [
    '胖橘子：6元\n晴、半夏：30元\nUX柠檬：9元\n岑：4元\n3333：4元\nmoondeer：75元\nLotus - P7m：8元\n注：请捐助者告知姓名',
    ['胖橘子', '晴、半夏', 'UX柠檬', 'Lotus - P7m', '6元'],
  ],
  ['捐赠名单\n\n小石榴：6元\n沈岚、郑敏：30元\nmoondeer：75元', ['小石榴', '沈岚', '郑敏', '30元']],
  ['欠：\n小石榴：-500-300\n岑：200\n晓萍：-1500', ['小石榴', '500', '300', '岑：', '200', '晓萍', '1500']],
  ['随礼\n小石榴 500\n晓萍 200\n阿岑 600', ['小石榴', '500', '晓萍', '200', '阿岑', '600']],
  [
    '捐赠名单\n沈岚、老木匠、郑敏：30元\n合欢花：4元\n余小鱼儿：7元',
    ['沈岚、老木匠、郑敏', '合欢花', '余小鱼儿'],
  ],
  ['人数：12\n小石榴：9元\n沈岚：5元\n郑敏：6元\n阿岑：4元', ['小石榴', '阿岑']],
  ['奖金\n沈岚 500\n郑敏 300\n晓萍 200\n人数 12', ['沈岚', '郑敏', '晓萍', '500', '300', '200']],
  ['积分\n小石榴 +150\n沈岚 +230\n郑敏 +120', ['小石榴', '沈岚', '郑敏']],
  ['捐赠名单\n小石榴：9元\n岑：12\n半夏：7元\n胖橘子：30', ['小石榴', '岑：', '12', '半夏', '胖橘子', '30']],
  ['欠款\n沈岚 500\n郑敏 300\n老板 2300\n司机 450', ['2300', '450']],
  ['奖金\n一等奖 500\n二等奖 300\n三等奖 200', []],
  ['欠货\n轴承 500\n螺母 200\n垫圈 600\n\n小石榴 95\n阿岑 80\n胖橘子 75', []],
  ['捐赠物资\nN95口罩：5元\nA4纸：20元\n可乐：8元', []],
  ['捐款收入\n1月：5元\n2月：20元\n3月：8元', []],
  ['Donation\nTier 1 - $5\nTier 2 - $10\nGold - $20', []],
  ['捐赠物资\n口罩：5元\n大米：20元\n青柚：8元', []],
  ['价目表\n酸菜鱼：48元\n芋圆：5元\n可乐：5元', []],
  ['Caesar Salad - $9\nIced Latte - $5\nMary Rose Tea - $3', []],
])('in %j who gave something is found with his sum', (text, expected) => {
  const known = ['Nora Veldon', 'Emil', '沈岚', '郑敏', '晓萍'].flatMap((name) =>
    text.includes(name) ? matchIn(text, name) : [],
  );
  const found = textsOf(withPayers(text, known));
  expect(found).toEqual(expect.arrayContaining(expected));
  if (expected.length === 0) expect(found).toEqual([]);
});

test('beside people, what was paid for, the total and a menu are nobody', () => {
  const text =
    '酸菜鱼：48元\n芋圆：5元\n青柠汁：8元\n\n支出\n沈岚：500元\n郑敏：300元\n房租：900元\n合计：1700元\n青小禾：80元\n啤酒：90元\n陆远：20元\n昊：66元';
  const known = ['沈岚', '郑敏', '陆远'].map((name) => matchIn(text, name));
  const people = withPayers(text, known).filter(({ type }) => type === 'name_cn');
  expect(textsOf(people)).toEqual(['沈岚', '郑敏', '陆远', '青小禾', '昊：']);
});
