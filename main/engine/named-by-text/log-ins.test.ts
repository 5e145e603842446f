/*
 * Checks which bracketed words behind a person's name pass as log-ins, and with how much
 * confidence.
 */
import { expect, test } from 'vitest';
import { matchIn } from '#tests/helpers/placed-match.ts';
import { findLogIns } from './log-ins.ts';

// Only those of which the text surely speaks are looked for at other places.
test.each([
  ['林晓舟(linx88)主讲', ['linx88 everywhere']],
  ['林晓舟（larkfield）主讲，场地由larkfield提供', ['larkfield everywhere']],
  ['林晓舟(larkfield)到场，用larkfield', ['larkfield']],
  ['林晓舟(pending)，林晓舟(approved)', []],
  [
    '林晓舟(left)，林晓舟(java)，林晓舟(guitar)，林晓舟(plaintiff)，林晓舟(keynote)，keynote介绍，林晓舟(see below)，linx88',
    [],
  ],
])('the log-ins in %s', (text, found) => {
  const matches = findLogIns(text, [matchIn(text, '林晓舟')]);
  // 0.8 lies between the two confidences: 0.88 for linx88 with its digits or larkfield behind 由,
  // 0.78 otherwise.
  expect(
    matches.map(({ original, confidence }) => original + (confidence > 0.8 ? ' everywhere' : '')),
  ).toEqual(found);
});
