/*
 * Checks that the Word selection drops a name lying inside a longer finding but notes its text
 * there, unless that name is masked elsewhere.
 */
import { expect, test } from 'vitest';
import type { TextReviewDraft } from '#renderer/views/document-review/review-contract.ts';
import { entityAt } from '#tests/helpers/review-entities.ts';
import { WORD_EXPORT } from './text-kinds.ts';

test.each(['name_cn', 'other'])('a name goes along with the addition that covers it, a %s', (type) => {
  const text = '赵敏华女士到庭，李四未到，李四先生请假。';
  const byHand = { type, meta: { manual: true } };
  const entities = [
    entityAt('found', '赵敏华', 0),
    entityAt('added', '赵敏华女士', 0, byHand),
    entityAt('once', '李四', 8),
    entityAt('again', '李四', 13),
    entityAt('longer', '李四先生', 13, byHand),
  ];
  // Without pseudonyms `select` adds no unmarked places, so the three rows below are findings
  // alone; 李四 at 13 lies within 李四先生 and drops out.
  const draft = { entities, enablePseudonymization: false } as unknown as TextReviewDraft;
  const { masked } = WORD_EXPORT.select(entities, { text, markdown: null, pictures: [] }, draft);
  // What is masked at another place needs no help.
  expect(masked.map((entity) => [entity.text, entity.meta.coveredTexts])).toEqual([
    ['赵敏华女士', ['赵敏华']],
    ['李四', undefined],
    ['李四先生', undefined],
  ]);
});
