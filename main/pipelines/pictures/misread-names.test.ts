/*
 * Every case puts a known name on the first line and other text below it, then states which
 * look-alikes must be found there.
 */
import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withMisreadNames } from './misread-names.ts';

it.each([
  ['org_name', '云禾人力', '云木人力\n', ['云木人力']],
  ['org_name', '云禾人力', '云禾人方 监制', ['云禾人方']],
  ['name_cn', '王晓明', '方禾 王晓朋', ['王晓朋']],
  ['name_cn', '钟客服', '找客服\n', []],
  // Inside other words, and words of the language
  ['org_name', '云禾人力', '关于云木人力的通知', []],
  ['org_name', '星河银行', '星河项目\n星河银河', []],
])('of %s %s finds in %j %j', (type, original, rest, added) => {
  const position = { start: 0, end: original.length };
  const known: PIIMatch = { type, original, masked: '*', position, confidence: 1, meta: {} };
  // The known match comes back first, so `slice(1)` leaves just the added ones.
  const found = withMisreadNames([known], `${original}\n${rest}`).slice(1);
  expect(found.map((match) => match.original)).toEqual(added);
  expect(found.every((match) => match.type === type)).toBe(true);
});
