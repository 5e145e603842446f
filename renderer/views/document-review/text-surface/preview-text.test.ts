import { expect, it } from 'vitest';
import { type PreviewSettings, previewTextOf } from './preview-text.ts';

const STARS: PreviewSettings = {
  documentText: '',
  replacesByText: false,
  enablePseudonymization: false,
  pseudonymStyle: 'custom',
  exportMaskingMode: 'partial',
  isNamePart: () => false,
  lookupPseudonym: () => '【甲】',
  resolveReviewAmountDisplayText: () => '约一万元',
};
const ON = { enablePseudonymization: true };

it.each<[string, Partial<PreviewSettings>, string, boolean]>([
  ['name_cn', {}, '𠮷*', false],
  ['name_cn', { isNamePart: (key) => key === '𠮷三' }, '**', false],
  ['name_cn', { exportMaskingMode: 'full' }, '**', false],
  ['name_cn', ON, '【甲】', true],
  ['name_cn', { ...ON, pseudonymStyle: 'selective', lookupPseudonym: () => '' }, '**', false],
  ['contract_amount', { exportMaskingMode: 'full' }, '约一万元', false],
  ['contract_amount', ON, '【甲】', true],
  ['contract_amount', { ...ON, lookupPseudonym: ({ text }) => text }, '约一万元', false],
])('shows a %s under %o as %s', (type, settings, text, pseudonym) => {
  const entity = { id: 'a', type, text: '𠮷三', masked: '𠮷*', startOffset: 0, endOffset: 3, meta: {} };
  expect(previewTextOf(entity, { ...STARS, ...settings })).toEqual({ text, pseudonym });
});
