import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { completeDocumentEntityOccurrences } from '../document-occurrences.ts';

function byModel(text: string, type: string, original: string, score: number): PIIMatch {
  const start = text.lastIndexOf(original);
  const position = { start, end: start + original.length };
  return {
    type,
    original,
    masked: '***',
    position,
    confidence: score,
    meta: { source: 'ner_direct', ner: { type, score } },
  };
}

function startsOf(name: string, text: string, matches: PIIMatch[]): number[] {
  const found = completeDocumentEntityOccurrences(text, matches).filter(({ original }) => original === name);
  return found.map(({ position }) => position.start).sort((a, b) => a - b);
}

test('a wrong neighbour does not block a name of which the model is sure elsewhere', () => {
  const text = '被告指使邵向岚私刻公司印章。证人邵向岚到庭。';
  const matches = [byModel(text, 'org_name', '岚私刻公司', 0.8), byModel(text, 'name_cn', '邵向岚', 0.99)];
  expect(startsOf('邵向岚', text, matches)).toEqual([4, 16]);
});

test('one unsure finding is not multiplied', () => {
  const text = '石料由被告运走，石料由原告验收';
  expect(startsOf('石料由', text, [byModel(text, 'name_cn', '石料由', 0.9)])).toEqual([8]);
});
