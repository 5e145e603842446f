import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withHeadedFirms } from './headed-firms.ts';

function marked(text: string, matches: readonly PIIMatch[] = []): string {
  const found = withHeadedFirms(text, matches).sort((a, b) => b.position.start - a.position.start);
  return found.reduce(
    (rest, { position: { start, end } }) =>
      `${rest.slice(0, start)}[${text.slice(start, end)}]${rest.slice(end)}`,
    text,
  );
}

test.each([
  '[远山同行]\n\n[远山同行]是一家培训机构。与[远山同行]合作',
  '关于[砺岚]\n[砺岚]专注于财税。向[砺岚]付款',
  // What stands between firms is one as well.
  '[砺岚]\n[砺岚]专注于财税。\n[领先行动]\n[领先行动]有许多客户，以领先行动获胜。\n[禾舟]\n[禾舟]成立于2001年。\n[岚禾]\n[岚禾]是一家公司。',
  '智慧养老\n智慧养老致力于改善生活',
  '乙方\n乙方是一家培训机构',
  '交货时间\n交货时间以订单为准',
])('firms stand as headings: %s', (text) => {
  expect(marked(text.replace(/[[\]]/g, ''))).toBe(text);
});

test('a guess that cuts such a name gives way to it', () => {
  const text = '砺岚\n砺岚专注于财税，由砺岚覆盖税务';
  const meta = { source: 'ner_direct' } as const;
  const guesses = [matchAt('org_name', '岚专', 4, meta), matchAt('org_name', '砺岚覆盖', 12, meta)];
  expect(marked(text, guesses)).toBe('[砺岚]\n[砺岚]专注于财税，由[砺岚]覆盖税务');
});
