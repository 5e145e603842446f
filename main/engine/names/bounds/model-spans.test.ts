import { expect, test } from 'vitest';
import { boundsInText } from './model-spans.ts';

test.each([
  ['星澜\n●公司', '星澜'],
  ['公司\n■ 青禾贸易', '青禾贸易'],
  // Either may be somebody.
  ['青禾贸易\n●星澜科技', '青禾贸易\n●星澜科技'],
  ['青禾贸易\n有限公司', '青禾贸易\n有限公司'],
])('of %j the model means %j', (found, name) => {
  const text = `见${found}自动化平台`;
  const bounds = boundsInText(text, 'org_name', { start: 1, end: 1 + found.length });
  expect(text.slice(bounds?.start, bounds?.end)).toBe(name);
});
