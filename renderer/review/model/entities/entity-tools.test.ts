import { expect, test } from 'vitest';
import { entityAt } from '#tests/helpers/review-entities.ts';
import { isSameAuditText } from './audit-text.ts';
import { entityTypeTextKey, reviewEntitiesSignature } from './entity-index.ts';
import { indexEntitiesByPageAndText, markOccurrencesDeleted } from './entity-positions.ts';
import {
  applyOcrTextCorrection,
  getEffectiveEntityText,
  getOcrTextCorrection,
  isOcrDerivedEntity,
  isSameRecognizedEntity,
} from './ocr-correction.ts';

test('the signature of a list changes with a deletion and with the order', () => {
  const list = [entityAt('a', '张三', 0), entityAt('b', '张三', 5)];
  const changed = [list[0], { ...list[1], deleted: true }];
  const signatures = [list, structuredClone(list), changed, list.toReversed()].map((one) =>
    reviewEntitiesSignature('甲', one),
  );
  expect(signatures.map((signature) => signatures.indexOf(signature))).toEqual([0, 0, 2, 3]);
});

test('a deleted occurrence leaves the index but for its id', () => {
  const list = [entityAt('a', '张三', 0, { pageNumber: 1 }), entityAt('b', '张三', 5, { pageNumber: 1 })];
  const { entities, changedIndices } = markOccurrencesDeleted(list, [1, 1, -1, 0.5, 2]);
  expect([changedIndices, list[1].deleted]).toEqual([[1], undefined]);
  const index = indexEntitiesByPageAndText(entities);
  expect([
    index.activeIndices,
    index.byId.get('b'),
    index.byPage.get(1),
    index.byTypeText.get(entityTypeTextKey('name_cn', '张三')),
  ]).toEqual([[0], [1], [0], [0]]);
});

test('a correction changes text, type and mask, and remembers the first reading', () => {
  const read = entityAt('a', '张兰', 3, { original: '张兰', masked: '张*' });
  const request = {
    recognizedText: '张兰',
    correctedText: '张三',
    targetType: 'org_name',
    source: 'manual-draw',
  } as const;
  expect(applyOcrTextCorrection(read, { ...request, correctedText: ' ' })).toBe(read);
  const twice = applyOcrTextCorrection(applyOcrTextCorrection(read, request), {
    ...request,
    correctedText: '6222',
    targetType: 'bank_card',
  });
  expect(twice).toMatchObject({ masked: '****', confirmed: true, startOffset: 3, endOffset: 5 });
  expect(getOcrTextCorrection(twice)).toMatchObject({ originalType: 'name_cn', correctedType: 'bank_card' });
  expect([getEffectiveEntityText(read), getEffectiveEntityText(twice)]).toEqual(['张兰', '6222']);
  expect([
    isSameRecognizedEntity(twice, '张 兰', 'bank_account'),
    isSameAuditText(twice, '6222', 'bank_card'),
  ]).toEqual([true, true]);
  expect([
    isOcrDerivedEntity(read),
    isOcrDerivedEntity(twice),
    isOcrDerivedEntity(twice, { pdfType: 'text' }),
  ]).toEqual([false, true, false]);
});
