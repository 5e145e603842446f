import { expect, it } from 'vitest';
import { lastMatch } from '#tests/helpers/documents/ocr-lines.ts';
import { mergeAdjacentOrgFragments } from './org-fragments.ts';

it('joins pieces of an organisation unless another finding stands between them or one has no box', () => {
  const text = '上海星河口贸易有限公司';
  const pieces = ['上海星河', '贸易有限公司'].map((piece) => lastMatch(text, piece, 'org_name'));
  expect(mergeAdjacentOrgFragments(pieces, text)).toMatchObject([{ original: text }]);
  expect(mergeAdjacentOrgFragments([...pieces, lastMatch(text, '口')], text)).toHaveLength(3);
  const halfPlaced = [{ ...pieces[0], bbox: { x: 0, y: 0, width: 80, height: 20 } }, pieces[1]];
  expect(mergeAdjacentOrgFragments(halfPlaced, text)).toEqual(halfPlaced);
});
