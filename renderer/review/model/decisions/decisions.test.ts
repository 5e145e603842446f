import { expect, test } from 'vitest';
import { doAtOnce } from '#shared/long-work.ts';
import { validateOccurrenceAnchorV2 } from '#shared/workspace/anchors.ts';
import type { ReviewDocumentDraft } from '#shared/workspace/drafts.ts';
import { isHiddenByType, isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import type { ReviewDecisionEvent } from '#shared/workspace/snapshot.ts';
import { entityAt } from '#tests/helpers/review-entities.ts';
import { changesBetween, withoutChanges } from './changes.ts';
import { appendReviewDecisionEvents } from './decision-events.ts';
import { buildOccurrenceAnchor, textHashOf } from './occurrence-anchor.ts';
import { hideEntityByType, unhideEntityByType } from './type-visibility.ts';

const documentOf = (entities: object[], kind = 'docx') => ({
  id: 'd',
  review: { kind, entities } as ReviewDocumentDraft,
});
const deleted = { deleted: true };
const added = { userAdded: true };

test.each(['docx', 'markdown'])(
  'the journal of a %s review notes each decision once, and its withdrawal',
  (kind) => {
    let events: ReviewDecisionEvent[] = [];
    const save = (...entities: object[]) => {
      const { length } = events;
      const earlier = JSON.parse(JSON.stringify(events));
      events = doAtOnce(appendReviewDecisionEvents('w', documentOf(entities, kind), earlier));
      return events.slice(length).map(({ action }) => action);
    };
    const decided = [
      entityAt('a', '张三', 0, deleted),
      entityAt('b', '张三', 5, deleted),
      entityAt('c', '李四', 9, added),
      entityAt('d', '李四', 9, deleted),
      hideEntityByType(entityAt('e', '王五', 15)),
      entityAt('f', '赵六', 20),
    ];
    expect(save(...decided)).toEqual(['excludeOccurrence', 'excludeOccurrence', 'addMissedEntity']);
    expect(save(...decided)).toEqual([]);
    expect(save(entityAt('a', '张三', 0), decided[1], { ...decided[2], ...deleted })).toEqual([
      'restoreEntity',
      'removeAddedEntity',
    ]);
    expect(new Set(events.map(({ id }) => id)).size).toBe(5);
    for (const event of events) validateOccurrenceAnchorV2(event.occurrenceAnchor);
  },
);

test('anchors keep the form that review files hold', () => {
  expect([textHashOf(''), textHashOf('ａ bc')]).toEqual(['ztntfp', '7aigaz']);
  expect(buildOccurrenceAnchor('pdf', {})).toMatchObject({
    pageNumber: 1,
    bboxes: [{ x: 0, width: 0, pageNumber: 1 }],
  });
});

test('a type that is shown again brings an added finding back as added', () => {
  const hidden = hideEntityByType(entityAt('a', '张三', 0, { hiddenByType: false }), true);
  const shown = unhideEntityByType(hidden);
  expect(
    [hidden, shown].map((entity) => [isHiddenByType(entity), isRejectedEntity(entity), entity.deleted]),
  ).toEqual([
    [true, true, true],
    [false, false, false],
  ]);
  expect(shown.meta).toEqual({ reviewState: { status: 'user-added', operationSource: 'user' } });
});

test('what changed in a list is taken back, but for what something else has decided since', () => {
  const before = [
    entityAt('a', '张三', 0),
    entityAt('b', '李四', 3),
    entityAt('c', '王五', 6),
    entityAt('d', '赵六', 9),
  ];
  const after = [
    before[0],
    { ...before[1], ...deleted },
    { ...before[2], type: 'org_name' },
    entityAt('e', '孙七', 12),
  ];
  const changes = changesBetween(before, after, ({ id }) => id);
  expect(changes.map((change) => (change.before ?? change.after)?.id)).toEqual(['b', 'c', 'e', 'd']);

  // A view that is opened again makes its records anew.
  const current = after.map((entity) => ({ ...entity }));
  expect(withoutChanges(current, changes).entities).toEqual(before);
  current[2].type = 'address';
  const { entities, undone } = withoutChanges(current, changes);
  expect([undone.length, entities.map(({ type }) => type)]).toEqual([
    3,
    ['name_cn', 'name_cn', 'address', 'name_cn'],
  ]);
});

test('what comes back stands where the recognition has moved it since', () => {
  const before = entityAt('a', '张三', 0);
  const after = { ...before, deleted: true };
  const moved = { ...after, startOffset: 40, endOffset: 42 };
  const { entities } = withoutChanges([moved], [{ before, after, at: 0 }]);
  expect(entities).toEqual([{ ...before, startOffset: 40, endOffset: 42 }]);

  // In Markdown only the scanned text has changed.
  const scannedAt = (at: number) => ({ meta: { markdownScanStart: at, markdownScanEnd: at + 2 } });
  const changes = [{ before: { ...before, ...scannedAt(0) }, after: { ...after, ...scannedAt(0) }, at: 0 }];
  const read = withoutChanges([{ ...after, ...scannedAt(40) }], changes);
  expect(read.entities).toEqual([{ ...before, ...scannedAt(40) }]);
});
