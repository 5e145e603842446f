import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withOneType } from './one-type.ts';

const found = (type: string, original: string, confidence: number): PIIMatch => ({
  type,
  original,
  masked: '**',
  position: { start: 0, end: original.length },
  confidence,
  meta: { source: 'ner_direct', ner: { supported: true, type, score: confidence } },
});

test('a name has the type of its surest finding, and remembers the other one', () => {
  const matches = [
    found('org_name', '阳光', 0.9),
    found('name_cn', '阳光', 0.8),
    found('name_cn', '李明', 0.8),
  ];
  expect(withOneType(matches).map(({ type, meta }) => [type, meta.alsoType])).toEqual([
    ['org_name', 'name_cn'],
    ['org_name', 'name_cn'],
    ['name_cn', undefined],
  ]);
});
