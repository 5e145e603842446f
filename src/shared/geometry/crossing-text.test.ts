import { expect, test } from 'vitest';
import { partCrossing } from './crossing-text.ts';

const DEGREE = Math.PI / 180;
const at = (text: string, degrees?: number) => ({ text, degrees });

test.each([
  [
    'a watermark with more words than the page',
    [at('张三丰', 2), at('仅供办理银行贷款使用', -30), at('甲')],
    '张三丰甲',
  ],
  [
    'a page askew and on its side',
    [at('张三丰', 112), at('李四', 109), at('王小明', 115)],
    '张三丰李四王小明',
  ],
  ['a remark down the margin', [at('张三丰', 1), at('见附件', 90)], '张三丰见附件'],
  [
    'a short line that was measured badly',
    [at('原告张三丰与被告李四', 30), at('甲', 0)],
    '原告张三丰与被告李四',
  ],
])('%s', (_what, items, level) => {
  const parts = partCrossing(items, ({ degrees }) => (degrees === undefined ? undefined : degrees * DEGREE));
  expect(parts[0].map(({ text }) => text).join('')).toBe(level);
});
