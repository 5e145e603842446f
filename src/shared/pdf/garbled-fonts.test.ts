import { expect, test } from 'vitest';
import { compactText } from './compact-text.ts';
import { findGarbledFonts } from './garbled-fonts.ts';
import type { TextRun } from './text-runs.ts';

test.each([
  ['原告欧阳建国诉被告司徒浩然，证人覃玉梅', false],
  ['中華民國九十年度重訴字第號民事判決，原告陳建國', false],
  ['證人 Müller 與 Ιωάννης，見證人：田中さくら', false],
  ['翀翯犇', false],
  ['ئەسەت مەھەممەت ﺋﻪﺳﻪت', false],
  ['\uf0b7\uf0a7\uf06c', false],
  ['\u0003\u00ad1,000.50', false],
  // Glyph numbers in place of characters, of a small font and of a large one.
  ['\u0001\u0002\u0004', true],
  ['\u1b58\u2c9a', true],
  ['\ue001\ue002\ue003\ue004\ue005\ue006', true],
  // Each the next one in the code.
  ['厠呋欨阴廻图诊衬呋叹従浪焷', true],
])('%j comes from a garbled font: %s', (text, isGarbled) => {
  const runs = [...text].map((character) => ({ fontId: 'f1', text: compactText(character) }) as TextRun);
  expect(findGarbledFonts(runs).has('f1')).toBe(isGarbled);
});

test('the parts of a split font are judged together, unless one of them writes on its own', () => {
  const partOf = (character: string): string => ('綦瀚栾翀'.includes(character) ? 'rare' : 'common');
  const runsOf = (text: string, fontOf = partOf) =>
    [...text].map((character) => ({ fontId: fontOf(character), text: character }) as TextRun);
  const sound = runsOf('原告綦瀚诉被告栾翀一案，綦瀚与栾翀均已到庭，綦瀚称借款属实');
  expect([...findGarbledFonts(sound)]).toEqual(['rare']);
  expect([...findGarbledFonts(sound, () => 'SimSun')]).toEqual([]);
  const lying = runsOf('厠呋欨阴廻图诊衬呋叹従浪焷', () => 'lying');
  expect([...findGarbledFonts([...sound, ...lying, ...sound], () => 'SimSun')]).toEqual(['lying']);
});
