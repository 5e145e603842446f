import { expect, it } from 'vitest';
import { planReviewedTextEdits } from './reviewed-edits.ts';

const edit = (id: string, start: number, end: number, type = 'name') => ({
  id,
  start,
  end,
  replacement: `<${id}>`,
  type,
});

it('joins edits that overlap and keeps those that only touch apart', () => {
  const edits = [
    edit('touching', 4, 6),
    edit('name', 1, 3),
    edit('company', 0, 4, 'org'),
    edit('same name', 1, 3),
    edit('part of company', 0, 2, 'org'),
  ];
  expect(planReviewedTextEdits('甲乙丙丁戊己', edits)).toEqual([
    {
      start: 0,
      end: 4,
      replacement: '<company><name>',
      ids: ['company', 'part of company', 'name', 'same name'],
      effectiveIds: ['company', 'name'],
    },
    { start: 4, end: 6, replacement: '<touching>', ids: ['touching'], effectiveIds: ['touching'] },
  ]);
});

it('masks one star for each character', () => {
  const [group] = planReviewedTextEdits('甲𠮷乙', [edit('a', 0, 3), edit('b', 1, 4)], true);
  expect(group.replacement).toBe('***');
});

it.each([
  [0, 3],
  [1, 1],
  [-1, 1],
  [0.5, 1],
])('refuses an edit from %s to %s', (start, end) => {
  expect(() => planReviewedTextEdits('甲乙', [edit('a', start, end)])).toThrow(
    'Reviewed edit has invalid original coordinates',
  );
});
