import { expect, test } from 'vitest';
import { isWrappedEmail } from './wrapped-email.ts';

const line = (text: string, y: number, width: number) => ({ text, rect: { x: 60, y, width, height: 30 } });

test.each([
  ['邮箱为ouyang@ex', 'ample.com，可以证明', 900, true],
  ['邮箱为ouyang.', 'li@example.com，可以证明', 900, true],
  ['E-mail', 'ouyang@example.com', 100, false],
  ['电话13766554433', 'ouyang@example.com', 900, false],
  ['邮箱为li@example.com', 'www.example.com', 900, false],
])('%s over %s, %s wide: one address? %s', (upper, lower, width, expected) => {
  expect(isWrappedEmail(line(upper, 100, width), line(lower, 150, 890))).toBe(expected);
});
