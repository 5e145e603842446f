import { expect, it } from 'vitest';
import { isPrintedForm } from './printed-forms.ts';

const isPrinted = (original: string, behind = '') =>
  isPrintedForm(
    {
      type: 'org_name',
      original,
      masked: '*',
      confidence: 0.9,
      position: { start: 0, end: original.length },
      meta: {},
    },
    original + behind,
  );

it.each([
  ['型一人有限责任公司', '（自然人独资）'],
  ['国冢企业信角', '信惠公示系统网址'],
  ['部门批准后方可开展经营活动', ''],
  ['2015-01-06至2035-01-05', ''],
  ['PC\nPC\nPC\nPC', ''],
  ['微信扫码支付', ''],
  ['中国铁路祝您旅途愉快', ''],
  ['谢谢惠顾', ''],
  ['青州市出租汽车专用发票国家税务总局', ''],
  ['华女 营业', '执\n丸照'],
  ['Oeooeoeeooeo', ''],
  ['University', ')：青州大学'],
  ['1底单#\n2回单\n）蓝\n（', ''],
  ['交款人统一社会', '信用代码：'],
])('knows %j as print of the form', (name, behind) => {
  expect(isPrinted(name, behind)).toBe(true);
});

it.each([
  '青禾客运祝您旅途愉快',
  '青禾信用信息有限公司',
  '国家青禾集团',
  '青禾支付',
  '类型数码有限公司',
  '晶晶商行',
  '青禾发票服务部',
  '青禾营业部',
  '企业信息公司',
  'Nordhaven University',
  'Wavelengthlabs',
])('leaves the firm %s', (name) => {
  expect(isPrinted(name, '公示')).toBe(false);
});
