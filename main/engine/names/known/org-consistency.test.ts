import { describe, expect, test } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { backfillOrgBracketAbbreviations } from './org-abbreviations.ts';
import { propagateOrgConsistency } from './org-consistency.ts';

const NAME = '北京甲乙科技有限公司';

function org(
  text: string,
  original: string,
  from = 0,
  meta: PIIMatchMeta = { source: 'ner_direct' },
): PIIMatch {
  const start = text.indexOf(original, from);
  const position = { start, end: start + original.length };
  return { type: 'org_name', original, masked: '', position, confidence: 0.9, meta };
}

function added(matches: PIIMatch[], from: number) {
  return matches.slice(from).map(({ original, position }) => `${original}@${position.start}-${position.end}`);
}

describe('confirmed names', () => {
  const text = `${NAME}与他人签约。付款人${NAME}。北京甲乙科技\n有限公司收款。`;

  test('are found again, also over a line end, but not over a page end', () => {
    expect(added(propagateOrgConsistency([org(text, NAME)], text, 'contract'), 1)).toEqual([
      `${NAME}@19-29`,
      `${NAME}@30-41`,
    ]);
    const pageStarts = [text.indexOf('\n') + 1];
    expect(
      added(propagateOrgConsistency([org(text, NAME)], text, 'contract', { pageStarts }), 1),
    ).toHaveLength(1);
    const canPropagateSpan = () => false;
    expect(
      added(propagateOrgConsistency([org(text, NAME)], text, 'contract', { canPropagateSpan }), 1),
    ).toHaveLength(1);
  });

  test('are left alone in a judgment unless the caller asks for it', () => {
    const judgment = `某法院民事判决书${text}`;
    expect(propagateOrgConsistency([org(judgment, NAME)], judgment, 'other')).toHaveLength(1);
    const asked = propagateOrgConsistency([org(judgment, NAME)], judgment, 'judgment', {
      allowJudgment: true,
    });
    expect(asked).toHaveLength(3);
  });

  test('flag their seed for the export, but never a finding of the user', () => {
    const [found] = propagateOrgConsistency([org(text, NAME)], text, 'contract');
    expect(found?.meta.orgPropagationContextGuard).toBe(true);
    const [manual] = propagateOrgConsistency([org(text, NAME, 0, { source: 'manual' })], text, 'contract');
    expect(manual?.meta).toEqual({ source: 'manual' });
  });

  test('running again adds nothing', () => {
    const once = propagateOrgConsistency([org(text, NAME)], text, 'contract');
    expect(propagateOrgConsistency([...once], text, 'contract')).toHaveLength(once.length);
  });
});

test('short forms in brackets behind the full name are found everywhere', () => {
  const text = `${NAME}（甲乙）与他人签约，甲乙付款。`;
  expect(added(backfillOrgBracketAbbreviations([org(text, NAME)], text), 1)).toEqual([
    '甲乙@11-13',
    '甲乙@20-22',
  ]);
  const placed = `${NAME}（北京）与他人签约，在北京付款。`;
  expect(backfillOrgBracketAbbreviations([org(placed, NAME)], placed)).toHaveLength(1);
  const introduced = `${NAME}（以下简称“甲乙”）与他人签约，甲乙付款。`;
  expect(backfillOrgBracketAbbreviations([org(introduced, NAME)], introduced)).toHaveLength(1);
});
