import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { applyAddressLabelAnchors } from './address-anchors.ts';

test('addresses are widened to their whole length and found behind their labels', () => {
  const text = '住址：北京市朝阳区某某路1号，送达地址：广东省深圳市某某街2号。';
  const partial = matchAt('address', '朝阳区某某路', text.indexOf('朝阳区'));
  const found = applyAddressLabelAnchors([partial], text);
  expect(textsOf(found)).toEqual(['北京市朝阳区某某路1号', '广东省深圳市某某街2号']);
  expect(found[1].meta.source).toBe('address_label_anchor');
  expect(applyAddressLabelAnchors([partial], '')).toEqual([partial]);
});

test('the exact address of a cell outlives a longer one around it, and nothing is lost with that', () => {
  const text = '深圳市南山区某某路1号甲栋';
  const cell = { region: 'table', tableId: 0, rowIndex: 0, colIndex: 0, cellTextStart: 0, cellTextEnd: 4 };
  const whole = matchAt('address', text, 0);
  const exact = matchAt('address', '某某路1号', 6, cell);
  const beside = matchAt('address', '深圳市南山区', 0, cell);
  expect(textsOf(applyAddressLabelAnchors([beside, whole, exact], text))).toEqual([
    '深圳市南山区',
    '某某路1号',
  ]);
});

test('an address ends with its place', () => {
  const address = '青州市海州区平房乡云岭村';
  const found = applyAddressLabelAnchors([matchAt('address', address, 1)], `在${address}居住`);
  expect(textsOf(found)).toEqual([address]);
});
