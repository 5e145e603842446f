import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import {
  type NameRegistry,
  propagateDocumentNameConsistency,
  propagateNameConsistency,
} from './name-consistency.ts';

test('a confident name is found again, also inside an address, but not inside an organisation', () => {
  const text = '李建国付款。李建国故居路1号。李建国研究会收款。';
  const matches = [
    matchIn(text, '李建国', { source: 'ner_direct' }),
    matchIn(text, '李建国故居路1号', {}, 'address'),
    matchIn(text, '李建国研究会', {}, 'org_name'),
  ];
  expect(places(propagateNameConsistency(matches, text).slice(3))).toEqual(['李建国@6']);
  expect(propagateNameConsistency(matches, text)).toHaveLength(4);
});

test('pages share the names that one of them confirms', () => {
  const registry: NameRegistry = new Map();
  const first = '李国到场。王晓明签字。';
  propagateDocumentNameConsistency(first, [matchIn(first, '李国', { source: 'ner_direct' })], registry, 1);
  expect(registry.size).toBe(0);
  propagateDocumentNameConsistency(first, [matchIn(first, '李国', { source: 'role_line' })], registry, 1);

  const second = '李国签字，李国制衣有限公司盖章。';
  const company = matchIn(second, '李国制衣有限公司', {}, 'org_name');
  const [, added, ...more] = propagateDocumentNameConsistency(second, [company], registry, 2);
  expect(more).toEqual([]);
  expect(added).toMatchObject({ original: '李国', position: { start: 0, end: 2 }, pageNumber: 2 });
  expect(added?.meta).toMatchObject({ source: 'document_name_consistency', seedPageNumber: 1 });
});
