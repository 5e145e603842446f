/*
 * Masks small Markdown texts and compares them with the expected text and reports. The rows of the
 * table lean on different clues: neighbours, turn, skipped table bars, the label of a link and the
 * merging of texts that overlap. The second test covers what stays unmasked, with its reason and
 * count of places, and an overlap that goes through only once it is approved.
 */
import { expect, test } from 'vitest';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { applyReviewedState } from './applied-state.ts';

/**
 * The id doubles as occurrenceOrder, so the ids decide who is served first, whatever the order of
 * the list.
 */
const operationOf = (
  id: number,
  original: string,
  masked: string,
  more: Partial<ReviewedOperation> = {},
) => ({
  operationId: `${id}`,
  original,
  masked,
  occurrenceOrder: id,
  ...more,
});

test.each<[what: string, markdown: string, masked: string, operations: ReviewedOperation[]]>([
  [
    'by its neighbours',
    '甲张三乙张三丙',
    '甲张三乙\\*丙',
    [operationOf(0, '张三', '*', { contextBefore: '乙' })],
  ],
  ['in turn', '张三和张三', '某和他', [operationOf(1, '张三', '他'), operationOf(0, '张三', '某')]],
  ['across cells', '| 张 | 三 |', '| 某 |  |', [operationOf(0, '张三', '某')]],
  ['in a link', '[a@b.cn](mailto:a@b.cn)', '某', [operationOf(0, 'a@b.cn', '某')]],
  [
    'with what it overlaps',
    '北京张三律所',
    '甲乙所',
    [
      operationOf(0, '张三律', '乙', { sourceStart: 2, sourceEnd: 5 }),
      operationOf(1, '北京张三', '甲', { sourceStart: 0, sourceEnd: 4 }),
    ],
  ],
])('a text is masked %s', (_, markdown, masked, operations) => {
  expect(applyReviewedState(markdown, operations)).toMatchObject({
    markdown: masked,
    missing: [],
    ambiguous: [],
  });
});

test('a text without a certain place stays and is reported', () => {
  const spans = [{ pageNumber: 1, start: 0, end: 5 }];
  const named = [
    operationOf(0, '张三', '某', { pageNumber: 2 }),
    operationOf(1, '李四', '某', { pageNumber: 1 }),
  ];
  expect(applyReviewedState('张三和张三', named, '', spans)).toMatchObject({
    markdown: '张三和张三',
    missing: [
      { operationId: '0', reason: '候选 Markdown 缺少第 2 页的内部范围', candidateCount: 0 },
      { operationId: '1', reason: '候选 Markdown 中未找到唯一原值' },
    ],
  });
  // One operation, two places, and no neighbours, page or offset to tell them apart.
  const { ambiguous } = applyReviewedState('张三和张三', [operationOf(0, '张三', '某')]);
  expect(ambiguous).toMatchObject([{ operationId: '0', candidateCount: 2 }]);

  // They stood apart, and only one place is left for both.
  const apart = [
    operationOf(0, '张三', '某', { sourceStart: 0, sourceEnd: 2 }),
    operationOf(1, '张三丰', '他', { sourceStart: 5, sourceEnd: 8 }),
  ];
  // In the source, 0–2 and 5–8 don't touch. Here the texts land on 0–2 and 0–3, so the later one
  // is refused.
  expect(applyReviewedState('张三丰', apart).conflicts).toMatchObject([{ operationId: '1' }]);
  const approved = [{ operationIds: ['0', '1'] }];
  expect(applyReviewedState('张三丰', apart, '', [], approved)).toMatchObject({
    markdown: '某他',
    conflicts: [],
  });
});
