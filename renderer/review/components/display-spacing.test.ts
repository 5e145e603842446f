import { expect, test } from 'vitest';
import { normalizeEntityDisplaySpacing } from './display-spacing.ts';

test.each([
  ['\u200b张 \u3000三 ', '张三'],
  ['张\tSan', '张 San'],
  ['John  Doe', 'John Doe'],
])('%j is shown as %j', (text, shown) => {
  expect(normalizeEntityDisplaySpacing(text)).toBe(shown);
});
