import { expect, it } from 'vitest';
import { stableFingerprint } from './stable-fingerprint.ts';

it('is the same for the same record, however its fields are ordered', () => {
  const match = { type: 'name_cn', meta: { page: 2, box: { x: 1, y: 2 } }, spans: [1, 2] };
  const reordered = { spans: [1, 2], meta: { box: { y: 2, x: 1 }, page: 2 }, type: 'name_cn' };
  expect(stableFingerprint(reordered)).toBe(stableFingerprint(match));
  expect(stableFingerprint({ ...match, spans: [2, 1] })).not.toBe(stableFingerprint(match));
  expect(stableFingerprint({ ...match, meta: { page: 3 } })).not.toBe(stableFingerprint(match));
});

// Confirmed reviews are stored with their fingerprints, so these must never change.
it.each([
  [undefined, '811c9dc5:9e3779b9:0'],
  [[], '741638a5:68efd6f9:2'],
  [{ b: '甲😀', 10: true, 9: null }, 'f9185d0d:86d8ecf1:30'],
  [
    { at: new Date(0), left: undefined, list: [undefined, Number.NaN, -0.5, '\ud83d', '"\n'] },
    '7105a5f1:434ac1d5:73',
  ],
])('gives %j the fingerprint %s', (value, fingerprint) => {
  expect(stableFingerprint(value)).toBe(fingerprint);
});
