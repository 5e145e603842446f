import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { settleCrossings } from './crossing-matches.ts';

const TEXT = '名下的南通市人民路117号文苑1103室房屋，电话13800138000元';
const at = (type: string, original: string) => matchAt(type, original, TEXT.indexOf(original));

test.each([
  [
    'two parts of one address are one',
    [at('address', '名下的南通市人民路117号文苑'), at('address', '南通市人民路117号文苑1103室房屋')],
    ['address 名下的南通市人民路117号文苑1103室房屋'],
  ],
  [
    'a number stays whole, and what is left of an amount tells nothing',
    [at('mobile', '13800138000'), at('contract_amount', '8000元')],
    ['mobile 13800138000'],
  ],
  [
    'of another type the rest stays',
    [at('contract_amount', '1103室房屋，电话138'), at('mobile', '13800138000')],
    ['contract_amount 1103室房屋，电话', 'mobile 13800138000'],
  ],
  [
    'what stands within another finding is left alone',
    [at('address', '南通市人民路117号'), at('name_cn', '人民')],
    ['address 南通市人民路117号', 'name_cn 人民'],
  ],
])('%s', (_, matches, expected) => {
  expect(settleCrossings(matches, TEXT).map(({ type, original }) => `${type} ${original}`)).toEqual(expected);
});
