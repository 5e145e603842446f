import { expect, test } from 'vitest';
import { withAmountFuzzContext } from './amount-context.ts';
import { amountDisplayOf, renderAmountByAction } from './render-amount.ts';

const STARS = '********';

test.each([
  ['人民币468万元', '约人民币500万元', '人民币100万～1000万元（区间）'],
  ['约8,600元', '约9,000元', '1,000～10,000元（区间）'],
  ['￥9，600.00', '约¥10,000', '¥1,000～10,000（区间）'],
  ['0.58元', '约0.6元', '0.1～1元（区间）'],
  ['0万元', '约0万元', '0～1元（区间）'],
  ['-25000元', '约-30000元', '-100,000～-10,000元（区间）'],
  ['壹佰万元整', '约壹佰万元', '100万～1000万元（区间）'],
  ['三亿五千万元', '约肆亿元', '1亿～10亿元（区间）'],
  ['一千零五元', '约壹仟元', '1,000～10,000元（区间）'],
  ['十五元', '约贰拾元', '10～100元（区间）'],
  ['伍佰元伍角', '约伍佰元', STARS],
  ['一零五元', STARS, STARS],
  ['1234', STARS, STARS],
  ['按合同另行约定', STARS, STARS],
])('%s becomes %s or %s', (text, rough, range) => {
  expect(renderAmountByAction(text, 'amount_fuzz')).toMatchObject({ text: rough, fallback: rough === STARS });
  expect(renderAmountByAction(text, 'amount_range')).toEqual({ text: range, fallback: range === STARS });
});

test.each(['不超过：100元', '50元至 100元', '100元至200元'])('the amount in %s is not rounded', (text) => {
  const start = text.indexOf('100元');
  const context = withAmountFuzzContext({}, text, start, start + 4);
  expect(renderAmountByAction('100元', 'amount_fuzz', context).text).toBe(STARS);
});

test("a column's unit and the profile's options count", () => {
  const display = amountDisplayOf({
    pseudonym: { amountDisplay: { significantDigits: 2, starChar: '#', starLength: 4 } },
  });
  expect(renderAmountByAction('1234', 'amount_fuzz', { unit: '万元' }, display).text).toBe('约1200');
  expect(renderAmountByAction('三亿五千万元', 'amount_fuzz', null, display)).toEqual({
    text: '约3.5亿元',
    fallback: false,
    unchanged: true,
  });
  expect(renderAmountByAction('5元', 'full_star', null, display)).toEqual({ text: '####', fallback: false });
});
