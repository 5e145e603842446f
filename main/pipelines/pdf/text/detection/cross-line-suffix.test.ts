import { expect, test } from 'vitest';
import { completeCrossLineOrgSuffix } from './cross-line-suffix.ts';

test.each([
  ['星河科技有限\n公司诉称', '星河科技有限公司', [0], true],
  ['星河科技有\n限 公司诉称', '星河科技有限公司', [0], true],
  ['星河科技有限\n公司诉称', '星河科技有限', [0, 7], true],
  ['星河科技有限\n公司诉称', '星河科技有限', [0], false],
  ['星河科技\n有限公司', '星河科技', [0], true],
  ['星河集团\n公司', '星河集团', [0], true],
])('%j names %s with pages at %j (same cell: %s)', (text, name, pageStarts, isSameCell) => {
  const [original] = text.split('\n');
  const position = { start: 0, end: original.length };
  const match = { type: 'org_name', original, masked: '', position, confidence: 1, meta: {} };
  const [completed] = completeCrossLineOrgSuffix([match], text, pageStarts, () => isSameCell).matches;
  expect(completed.original).toBe(name);
  expect(text.slice(0, completed.position.end).replace(/\s/g, '')).toBe(name);
});
