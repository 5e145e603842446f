import type { MustRedactRule } from './findings.ts';

/** 第7654321号和7654322号, 第7654323、7654324号 */
const NUMBERS =
  /第\s?\d{5,9}[A-Z]?(?:\s?号?\s?[、，,和及与]\s?第?\s?\d{5,9}[A-Z]?(?=\s?[号、，,和及与])){0,40}\s?号/g;
/** Of a patent, a certificate or a bill the text says so right before the number. */
const OF_OTHER = /(?:[证照票案单据函书]|专利|编号|字)\s?$/;
const BEFORE = 120;
const AFTER = 40;

export const findTradeMarks: MustRedactRule = (text, findings) => {
  if (!text.includes('商标')) return;
  for (const { 0: numbers, index } of text.matchAll(NUMBERS)) {
    const end = index + numbers.length;
    const before = text.slice(Math.max(0, index - BEFORE), index);
    if (OF_OTHER.test(before) || !(before + text.slice(end, end + AFTER)).includes('商标')) continue;
    for (const { 0: original, index: offset } of numbers.matchAll(/\d{5,9}[A-Z]?/g)) {
      const start = index + offset;
      if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
      const finding = { rule: 'cert_no_trade_mark', ruleId: 'cert_no', type: 'cert_no' };
      findings.add({ ...finding, original, start, confidence: 0.9 });
    }
  }
};
