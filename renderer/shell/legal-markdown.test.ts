/*
 * Feeds short texts to `renderLegalMarkdown` and compares the whole markup as one string, so a
 * stray blank or a tag closed in another order fails too. The rows cover absent input, escaping,
 * quotes, section numbering and the rules by which lists end.
 */
import { expect, test } from 'vitest';
import { renderLegalMarkdown } from './legal-markdown.ts';

// The first entry of a row only fills `%s` in the test's title.
test.each([
  ['nothing', undefined, ''],
  [
    'markup in the text stays text',
    '# <img src=x> & **粗** `a"b`',
    '<h1>&lt;img src=x&gt; &amp; <strong>粗</strong> <code>a&quot;b</code></h1>',
  ],
  [
    'a quote block ends with a blank line',
    '> 一\r\n>二\r\n\r\n三',
    '<blockquote><p>一</p><p>二</p></blockquote><p>三</p>',
  ],
  [
    'items are numbered by section and nesting, whatever their own digits say',
    '## 3. 结果\n1. 甲\n  1) 乙\n  1) 丙\n7. 丁',
    '<h2>3. 结果</h2><ol><li><span class="number">3.1.</span> 甲' +
      '<ol><li><span class="number">3.1.1.</span> 乙</li><li><span class="number">3.1.2.</span> 丙</li></ol></li>' +
      '<li><span class="number">3.2.</span> 丁</li></ol>',
  ],
  [
    'a list of the other kind at the same indent is a new list; blank lines keep a list open',
    '- 甲\n\n- 乙\n1. 丙\n---',
    '<ul><li>甲</li><li>乙</li></ul><ol><li><span class="number">1.</span> 丙</li></ol><hr>',
  ],
])('%s', (_, text, html) => {
  expect(renderLegalMarkdown(text)).toBe(html);
});
