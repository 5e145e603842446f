import { expect, test } from 'vitest';
import { nameMatch } from '#main/engine/names/matches.ts';
import { withSignedNames } from './signed-names.ts';

test.each([
  ['保证人（全体签名）：林晓舟、沈岚、口木子文', ['口木子文']],
  ['签字：林晓舟 3子又 沈岚', ['3子又']],
  // Two units of text for one character
  ['签名：𠮷野、口木子文', ['口木子文']],
  ['签名：林晓舟 X木子 日期：2025年3月5日', ['X木子']],
  ['签名：林晓舟 2025年3月5日', []],
  ['签字：林晓舟 总经理 见证人 备注', []],
  ['签名：林晓舟 与会人员：木子又', []],
  ['签字：林晓舟 不同意 已核实 一式两份 财务部 代签 质检员 未建国', ['未建国']],
  ['签字：林晓舟 未建国同意', ['未建国同意']],
  // Nobody was found there: it may be an explanation.
  ['签名：请用黑色墨水', []],
  ['签名：林晓舟\n承办单位 口木子文', []],
])('beside a signature in %s, %j are names too', (text, expected) => {
  const known = ['林晓舟', '沈岚', '𠮷野'].flatMap((name) => {
    const start = text.indexOf(name);
    return start < 0 ? [] : nameMatch(text, { start, end: start + name.length }, 0.9, 'ner_direct');
  });
  const added = withSignedNames(text, known).slice(known.length);
  expect(added.map(({ original }) => original)).toEqual(expected);
  for (const { original, position } of added) expect(text.slice(position.start, position.end)).toBe(original);
});
