import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { detectEnglishPersonalData } from './english-personal-data.ts';
import { enhanceWithTransferReceiptRules } from './transfer-receipts.ts';

describe('enhanceWithTransferReceiptRules', () => {
  const summary = (matches: PIIMatch[]) => matches.map(({ type, original }) => `${type} ${original}`);

  it('reads payers and their ids out of text that runs together', () => {
    const text =
      '转账电子凭证付款方姓名微信号zhangsan88张三收款方li***si李四交易时间2024-05-01 12:30:00王五，__wang5__';
    const found = enhanceWithTransferReceiptRules(text, []);
    expect(summary(found)).toEqual([
      'wechat_id zhangsan88',
      'name_cn 张三',
      'wechat_id li***si',
      'name_cn 李四',
      'name_cn 王五',
      'wechat_id __wang5__',
    ]);
    for (const { original, position } of found) {
      expect(text.slice(position.start, position.end)).toBe(original);
    }
  });

  it('leaves other texts and labels alone', () => {
    const known: PIIMatch[] = [];
    expect(enhanceWithTransferReceiptRules('微信号abcde12张三收款方', known)).toBe(known);
    const receipt = '支付记录付款方abcde12张三收款方';
    expect(enhanceWithTransferReceiptRules(receipt, known)).toBe(known);
    expect(enhanceWithTransferReceiptRules(receipt, known, { hint: 'screenshot' })).toHaveLength(2);
    expect(enhanceWithTransferReceiptRules('微信号支付付款方abcde12时间明细收款方', known)).toEqual([]);
  });

  it('does not add an id twice', () => {
    const text = '微信号支付付款方abcde12张三收款方';
    const [id] = enhanceWithTransferReceiptRules(text, []);
    expect(summary(enhanceWithTransferReceiptRules(text, [id]))).toEqual([
      'wechat_id abcde12',
      'name_cn 张三',
    ]);
  });
});

it('finds English identifiers and leaves dates, Chinese numbers and other documents alone', () => {
  const cases: [text: string, ...found: string[]][] = [
    ['EIN: 12-3456789.', 'ein 12-3456789'],
    ['Tel. 212.555.0123', 'landline 212.555.0123'],
    ['ratio 212.555.0123'],
    ['Office (212) 555-0123, (100) 200-3000', 'landline (212) 555-0123'],
    ['212-555-0123 212-555-0124 [电话]', 'landline 212-555-0123', 'landline 212-555-0124'],
    ['212-555-0123 212-555-0124'],
    ['call +44 20 7946 0958 ext. 12', 'mobile +44 20 7946 0958'],
    ['+33 1 42 68 00 00', 'mobile +33 1 42 68 00 00'],
    ['13800138000'],
    ['13800138000 60'],
    ['20230811 3,000.00 11,592.14 243300133'],
    ['8号楼301 0553-3916628，8号楼301 13800138000，2 8539520000'],
    ['201207-201512 42 2,874.00'],
    ['+86 13800138000', 'mobile +86 13800138000'],
    ['signed 20240501'],
    ['Passport No: E12345678', 'passport E12345678'],
    ['my passport number is 123456789, SSN 123-45-6789', 'passport 123456789', 'id_card 123-45-6789'],
    ['National Identification No. 1234 5678 9012 extra', 'id_card 1234 5678 9012'],
    ['National ID: 123456 789abc', 'id_card 123456'],
    ['ID card:\nAB123456\n2024-05-06', 'id_card AB123456'],
    ['ID card: AB123456\t35', 'id_card AB123456'],
    ['Invoice ID No. AB123456'],
    ['identity card 19900307'],
  ];
  for (const [text, ...expected] of cases) {
    const found = detectEnglishPersonalData(text);
    expect(
      found.map(({ type, original }) => `${type} ${original}`),
      text,
    ).toEqual(expected);
    for (const { original, position } of found) {
      expect(text.slice(position.start, position.end)).toBe(original);
    }
  }
});
