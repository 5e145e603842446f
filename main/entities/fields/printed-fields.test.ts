import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { behindLabel, withPrintedFields } from './printed-fields.ts';

/** Written as type|text, each found at its first place. */
function matchesIn(text: string, found: readonly string[]): PIIMatch[] {
  return found.map((entry) => {
    const [type, original] = entry.split('|');
    return matchAt(type, original, text.indexOf(original));
  });
}

it.each<[string, string, string[], string[]]>([
  [
    'a number that is read in pieces, and no telephone in it',
    '营业执照\n证照编号1 0000000202101020003\n名称青禾商行',
    ['landline|2021010200'],
    ['cert_no|1 0000000202101020003'],
  ],
  [
    'a number far behind its label, without a search of its own from each blank',
    `证照编号${' '.repeat(20_000)}10000000202101020003`,
    [],
    ['cert_no|10000000202101020003'],
  ],
  ['the number of a certificate of land', '不动产权第\n2031457\n号', [], ['cert_no|2031457']],
  [
    'nothing inside its whole number',
    '云（2031）青禾区不动产权第\n2031457号',
    ['cert_no|云（2031）青禾区不动产权第\n2031457号'],
    ['cert_no|云（2031）青禾区不动产权第\n2031457号'],
  ],
  [
    'the shop of an order, but no other page that a line opens',
    '青禾小馆（海桐广场）>\n优惠券（未使用）>\n青禾饭（大份）\n已选（三件）\n配送费',
    [],
    ['org_name|青禾小馆（海桐广场）'],
  ],
  ['the number of a certificate', '登记证书\nNo.0\n7654321 过', [], ['cert_no|0\n7654321']],
  ['the number of a prize', '三等奖\nNO.: 20250317\n07.25.2025', [], ['cert_no|20250317']],
  [
    'whoever holds a licence, and its number, behind labels that are misread',
    '食品经营\n司证编号270081530942 法定代责人（负责人》韭桐正\n发证机构 青州市',
    [],
    ['cert_no|270081530942', 'name_cn|韭桐正'],
  ],
  [
    'the sums of a receipt, also apart from their headings, and the one in misread words',
    '青州市通用机打发票\n单价\n2.60\n元每公里\n1.00\n折扣\n218.00\n合计（大写）：伍百未拾叁\n大写金额必须填写',
    ['org_name|伍百未拾'],
    ['contract_amount|伍百未拾叁', 'contract_amount|2.60', 'contract_amount|218.00'],
  ],
  ['no number of a page', '合同\n12.10\n付款', [], []],
  ['no number of an invoice', '普通发票\nNo 07654321', [], []],
  [
    'whoever holds a licence, also by what is left of his name',
    '营业执照\n法定代表人李\n经营者\n王青禾\n投资人 无',
    [],
    ['name_cn|李', 'name_cn|王青禾'],
  ],
  [
    'the sums of a column, the price before them and the same sum elsewhere',
    '452.75\n418.60\n61. 4\n1.00\n数量\n418.60\n23.70',
    ['contract_amount|418.60'],
    [
      'contract_amount|418.60',
      'contract_amount|452.75',
      'contract_amount|61. 4',
      'contract_amount|1.00',
      'contract_amount|418.60',
      'contract_amount|23.70',
    ],
  ],
  ['no serial numbers', '1\n2\n3\n金额', ['contract_amount|1', 'contract_amount|2', 'contract_amount|3'], []],
  [
    'the digits of a sum in the boxes of a voucher',
    '1\n2\n3\n0\n0',
    ['contract_amount|1', 'contract_amount|2'],
    ['contract_amount|1', 'contract_amount|2'],
  ],
  [
    'the telephone that an address has run into',
    '地址、电话：青禾路12号A座6030755-81234567',
    ['address|青禾路12号A座603'],
    ['address|青禾路12号A座603', 'landline|0755-81234567'],
  ],
])('finds %s', (_case, text, found, expected) => {
  const matches = withPrintedFields(text, matchesIn(text, found));
  expect(matches.map(({ type, original }) => `${type}|${original}`)).toEqual(expected);
  for (const { original, position } of matches)
    expect(text.slice(position.start, position.end)).toBe(original);
});

it('ends a label before the name that has run into it', () => {
  const text = '营业执照\n名称青禾商行';
  const [match] = matchesIn(text, ['org_name|名称青禾商行']);
  expect(behindLabel(text, match)).toMatchObject({ original: '青禾商行', position: { start: 7, end: 11 } });
});
