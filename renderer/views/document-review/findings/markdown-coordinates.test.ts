import { expect, test } from 'vitest';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { applyReviewedTextGroups } from '#renderer/review/model/entities/text/text-ranges.ts';
import { markdownPreviewGroups } from '../text-surface/markdown-preview.ts';
import { missedFinding, spotAt } from './missed-findings.ts';
import { collectTextMatches } from './text-audit.ts';

test.each([
  ['&emsp;&emsp;晨曦方案已取消。', '晨曦方案', '&emsp;&emsp;▇已取消。'],
  ['由A&amp;B公司&nbsp;负责。', 'A&B公司', '由▇&nbsp;负责。'],
  ['租金 3000<br>50元&lt;水费&gt;', '水费', '租金 3000\n50元&lt;▇&gt;'],
  ['<p class="a">甲方</p><p>晨**曦**</p>', '甲方', '▇\n晨**曦**'],
  ['见[甲**晨曦**`乙`  \n丙](a.cn)和[`丁`](b.cn)。', '晨曦', '见甲▇乙\n丙和丁。'],
  ['见[甲**晨曦**乙][1]。\n\n[1]: a.cn', '晨曦', '见甲▇乙。\n\n'],
])('what was missed in %j can be added, and only that is hidden', (text, missed, expected) => {
  const { sidecar, scanText } = new MarkdownInputAdapter().parse('a.md', Buffer.from(text));
  const document = { text, markdown: sidecar, pictures: [] };
  const [spot] = collectTextMatches(document, missed).map((span) => spotAt(document, span)!);
  const { markdownScanStart, markdownScanEnd } = spot.meta;
  expect([spot.text, scanText.slice(markdownScanStart, markdownScanEnd)]).toEqual([missed, missed]);
  const replacements = new Map([['a', { text: '▇', pseudonym: false }]]);
  const preview = { replacements, fullStars: false };
  const groups = markdownPreviewGroups(text, sidecar, [missedFinding('a', spot, 'other')], preview);
  expect(applyReviewedTextGroups(text, groups)).toBe(expected);
});
