import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withWholeBeginnings } from './name-beginnings.ts';

/** The text with the findings before and after: 经营悠然[星禾托管中心] */
function widened(marked: string): string {
  let text = '';
  const matches: PIIMatch[] = [];
  for (const piece of marked.split(/(?=[[<])|(?<=[\]>])/)) {
    const original = piece.replace(/[[\]<>]/g, '');
    const position = { start: text.length, end: text.length + original.length };
    const type = piece.startsWith('[') ? 'org_name' : 'address';
    if (original !== piece) matches.push({ type, original, masked: '', position, confidence: 0.9, meta: {} });
    text += original;
  }
  let [result, at] = ['', 0];
  for (const { type, original, position } of withWholeBeginnings(text, matches)) {
    const name = type === 'org_name' ? `[${original}]` : `<${original}>`;
    result += text.slice(at, position.start) + name;
    at = position.end;
  }
  return result + text.slice(at);
}

test.each([
  [
    'an address that holds the whole name',
    '住<友谊路8号悠然广场2幢301室>。其系悠然<广场2幢>业主，<悠然><广场1层>为商场。',
    '住<友谊路8号悠然广场2幢301室>。其系<悠然广场2幢>业主，<悠然广场1层>为商场。',
  ],
  [
    'another place of the organisation',
    '[悠然星禾托管中心]开业。原告经营悠然[星禾托管中心]。',
    '[悠然星禾托管中心]开业。原告经营[悠然星禾托管中心]。',
  ],
  [
    'the same word at all its places',
    '汉族，悠然[星禾托管中心]负责人，经营悠然[星禾托管中心]，停止悠然[星禾托管中心]的活动。',
    '汉族，[悠然星禾托管中心]负责人，经营[悠然星禾托管中心]，停止[悠然星禾托管中心]的活动。',
  ],
])('a name gets its first word back from %s', (_, marked, result) => {
  expect(widened(marked)).toBe(result);
});

test.each([
  ['a role', '，被告[星禾托管中心]称，因被告[星禾托管中心]违约，判令被告[星禾托管中心]付款'],
  ['what it is', '，供应商[星禾托管中心]称，因供应商[星禾托管中心]违约，要求供应商[星禾托管中心]付款'],
  ['a word that only some places have', '，经营[星禾托管中心]，停止经营[星禾托管中心]，与[星禾托管中心]签约'],
  ['a word of the sentence', '住<友谊路8号悠然广场2幢301室>，步行到<广场2幢>'],
])('%s in front of a name stays outside', (_, marked) => {
  expect(widened(marked)).toBe(marked);
});
