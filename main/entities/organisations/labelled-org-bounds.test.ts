import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { repairLabeledOrganizationBounds } from './labelled-org-bounds.ts';

function organisation(text: string, original: string, confidence = 0.9): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type: 'org_name', original, masked: '**', position, confidence, meta: { source: 'ner_direct' } };
}

test('an organisation grows to the value that its label delimits', () => {
  const text = '公司名称：　青禾（上海）科技有限公司，乙方：星河银行；工作单位：青禾公司的张明，男';
  const repaired = repairLabeledOrganizationBounds(text, [
    organisation(text, '科技有限公司'),
    organisation(text, '星河', 0.7),
    organisation(text, '青禾公司'),
  ]);
  expect(repaired.map(({ original, meta }) => [original, meta.source, meta.formattingFieldBounds])).toEqual([
    ['青禾（上海）科技有限公司', 'ner_direct', true],
    ['星河', 'ner_direct', undefined],
    ['青禾公司', 'ner_direct', undefined],
  ]);
  expect(text.slice(repaired[0].position.start, repaired[0].position.end)).toBe(repaired[0].original);
});

test('two parties behind one label stay two', () => {
  const text = '甲方：青禾科技有限公司和星河银行\n';
  const found = [organisation(text, '青禾科技有限公司'), organisation(text, '星河银行')];
  expect(repairLabeledOrganizationBounds(text, found)).toEqual(found);
  const one = '甲方：青禾和星河银行\n';
  const halves = [organisation(one, '青禾'), organisation(one, '星河银行')];
  expect(repairLabeledOrganizationBounds(one, halves).map(({ original }) => original)).toContain(
    '青禾和星河银行',
  );
});
