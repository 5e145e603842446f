import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { withBeginnings } from './address-beginnings.ts';

const HOUSE = '霁川组12号';

test.each([
  ['住江苏省镇江市青溪区云岭镇青河村委会下辖', '江苏省镇江市青溪区云岭镇青河村委会下辖霁川组12号'],
  ['住江苏省镇江市青溪区云岭镇\n青河村所辖的', '江苏省镇江市青溪区云岭镇\n青河村所辖的霁川组12号'],
  ['从北京市海淀区搬到江苏省镇江市境内的', '江苏省镇江市境内的霁川组12号'],
  ['江苏省 镇江市 ', '江苏省 镇江市 霁川组12号'],
  ['现住云岭县青河村下辖', '云岭县青河村下辖霁川组12号'],
  // What stands there belongs to something else, or tells nothing.
  ['江苏省镇江市\n\n', HOUSE],
  ['江苏省镇江市人民法院', HOUSE],
  ['现住本县下辖', HOUSE],
  ['在门口的超市', HOUSE],
])('behind %j an address begins where its province or county does', (before, address) => {
  const text = `${before}${HOUSE}。`;
  const found = [matchAt('address', HOUSE, before.length)];
  expect(textsOf(withBeginnings(text, found, () => true))).toEqual([address]);
  if (address.includes('\n')) expect(withBeginnings(text, found, () => false)).toEqual(found);
});

test('an address begins behind the one before it', () => {
  const text = '江苏省镇江市青溪区云岭镇青河村下辖霁川组12号';
  const found = ['江苏省镇江市', HOUSE].map((read) => matchAt('address', read, text.indexOf(read)));
  expect(textsOf(withBeginnings(text, found, () => true))).toEqual([
    '江苏省镇江市',
    '青溪区云岭镇青河村下辖霁川组12号',
  ]);
});
