/*
 * Checks `analyzeTextOverlaps` in two ways. A table of small cases fixes which findings survive
 * and which conflicts are reported, and a run over generated lists checks that dropping findings
 * never uncovers a character. Both use `survivors`, which takes the three sets of dropped ids away
 * from the input.
 */
import { expect, test } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { entityAt, idsOf } from '#tests/helpers/review-entities.ts';
import { analyzeTextOverlaps } from './text-conflicts.ts';

const user = { meta: { operationSource: 'user' } };
/**
 * Only a meta, while the other three are whole overrides for `entityAt`; hence `{ meta: copy }` in
 * the cases.
 */
const copy = { syntheticOccurrence: true };
const org = { type: 'org_name' };
const amount = { type: 'contract_amount' };

/**
 * Deleted findings are removed here because the analysis leaves them out of its runs and so never
 * lists them in a set.
 */
function survivors(entities: ReviewEntity[]): ReviewEntity[] {
  const { redundantIds, syntheticIds, coveredIds } = analyzeTextOverlaps(entities);
  const dropped = new Set([...redundantIds, ...syntheticIds, ...coveredIds]);
  return entities.filter(({ id, deleted }) => !deleted && !dropped.has(id));
}

// Each row holds a title, the findings, the ids that survive in input order, and the conflicts. A
// conflict key ends with the shared range: 张三 at 0–2 and 三丰子 at 1–4 give 1::2.
test.each<[string, ReviewEntity[], string, string[]]>([
  ['twins of two types', [entityAt('b', '张三', 0), entityAt('a', '张三', 0, org)], 'a', []],
  [
    'the exact twin',
    [entityAt('a', '张三', 0), entityAt('b', '张三', 0, { meta: { markdownSourceExact: true } })],
    'b',
    [],
  ],
  ['a nested name', [entityAt('a', '张三', 0), entityAt('b', '张三丰', 0)], 'b', []],
  [
    'a name that the user added inside a longer one',
    [entityAt('a', '张三', 0, user), entityAt('b', '张三丰', 0)],
    'ab',
    [],
  ],
  [
    'a deleted outer name',
    [entityAt('a', '张三', 0), entityAt('b', '张三丰', 0, { deleted: true })],
    'a',
    [],
  ],
  [
    'a text that stands elsewhere in the outer one',
    [entityAt('a', '张三', 3), entityAt('b', '张三和李四', 0)],
    'ab',
    [],
  ],
  ['one amount', [entityAt('a', '1200', 3, amount), entityAt('b', '人民币1,200元整', 0, amount)], 'b', []],
  [
    'a copy inside another type',
    [entityAt('a', '华远', 0, { meta: copy }), entityAt('b', '华远公司', 0, org)],
    'b',
    [],
  ],
  [
    'a copy around another type',
    [entityAt('a', '华远', 0), entityAt('b', '华远公司', 0, { ...org, meta: copy })],
    'b',
    [],
  ],
  [
    'a finding of the user inside another type',
    [entityAt('a', '华远', 0, user), entityAt('b', '华远公司', 0, org)],
    'ab',
    ['b::a::0::2 contain'],
  ],
  [
    'a finding inside a deleted one of another type',
    [entityAt('a', '华远', 0), entityAt('b', '华远公司', 0, { ...org, deleted: true })],
    'a',
    [],
  ],
  ['a copy on a finding', [entityAt('a', '华远', 0, { meta: copy }), entityAt('b', '华远', 0, org)], 'b', []],
  ['an overlap', [entityAt('a', '张三', 0), entityAt('b', '三丰子', 1)], 'ab', ['b::a::1::2 overlap']],
  ['neighbours', [entityAt('a', '张三', 0), entityAt('b', '李四', 2)], 'ab', []],
])('%s', (_name, entities, kept, conflicts) => {
  expect(idsOf(survivors(entities)).join('')).toBe(kept);
  expect(analyzeTextOverlaps(entities).conflicts.map(({ key, relation }) => `${key} ${relation}`)).toEqual(
    conflicts,
  );
});

test('whatever is dropped, every character that was covered stays covered', () => {
  const text = '北京华远科技有限公司';
  const metas: ReviewEntity['meta'][] = [{}, copy, user.meta, { source: 'table_context_ner_docx' }];
  // A fixed seed yields the same 1000 lists on every run, so a failure can be repeated.
  let seed = 7;
  const below = (limit: number) => {
    // The product stays far below 2^53, so the arithmetic is exact, and the seed never becomes 0,
    // which would repeat forever.
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  const covered = (list: ReviewEntity[]) =>
    [...text].map((_, at) => list.some((e) => e.startOffset <= at && at < e.endOffset));
  for (let round = 0; round < 1000; round++) {
    const entities = Array.from({ length: 5 }, (_, index) => {
      // Starts are 0, 2, 4 or 6 and lengths 2 to 8, so five findings in ten characters often nest,
      // coincide or overlap. The slice stops at the end of the text: start 6 with length 8 gives 4
      // characters.
      const start = 2 * below(4);
      const more = { type: ['name_cn', 'org_name'][below(2)], meta: metas[below(4)] };
      return entityAt(`e${index}`, text.slice(start, start + 2 + 2 * below(4)), start, more);
    });
    // None of the generated findings is deleted or without a place, so the full list is the right
    // measure of what was covered.
    expect(covered(survivors(entities))).toEqual(covered(entities));
  }
});
