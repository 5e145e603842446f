import { expect, test } from 'vitest';
import { anchorMatchesToMarkdownSource } from '#main/markdown/detection-mapping.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem, findingsDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { textKindOf } from '../kinds/document-kinds.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { useOlderReadings } from './older-readings.ts';

const SOURCE =
  '---\n# 王五\n摘要: >\n  张三向李四\n  借款\n---\n**张**三与李四\n\n```js 王五\n张三\n```\n\nA&amp;B，张三\n';

function read(options = {}) {
  const parsed = new MarkdownInputAdapter().parse('a.md', Buffer.from(SOURCE), options);
  const { scanText, sidecar } = parsed;
  const matches = [...scanText.matchAll(/张三|李四|王五|A&B/g)].map(
    ({ 0: original, index }): PIIMatch => ({
      type: 'name_cn',
      original,
      masked: '*',
      confidence: 0.9,
      position: { start: index, end: index + original.length },
      meta: {},
    }),
  );
  return { scanText, sidecar, matches: anchorMatchesToMarkdownSource(parsed, matches) };
}

test('a review of an earlier version keeps its findings, and gets those of the places that it left out', async () => {
  const page = startPage();
  const [before, now] = [read({ shownOnly: true }), read()];
  const file = { name: 'a.md', size: 1, type: '.md', sourceRef: { id: 'a', fileName: 'a.md' } };
  const [item] = useDocuments().add([createBatchItem(file, 'markdown')]);
  Object.assign(item, {
    ...{ detectStatus: 'ready', markdownSource: SOURCE, markdownSourceSidecar: before.sidecar },
    documentText: before.scanText,
  });
  const kind = textKindOf(item);
  const empty = kind.emptyDraft(item, { profile: null, mode: 'default_star' });
  item.reviewDraft = kind.withFindings(item, empty, before.matches, true);
  const listed = () => findingsDraftOf(item)!.entities.map(({ text }) => text);
  expect(listed()).not.toContain('王五');

  const done = useOlderReadings().readLeftOut([item], async (change) => change());
  const { answer } = await page.next('desensitization:detect-only');
  const status = () => useFurtherRecognition().addTypeStatusOf(item);
  expect(status()?.text).toContain('完成后可导出');
  answer({
    ...{ success: true, fileName: 'a.md', originalText: now.scanText, markdownSource: SOURCE },
    // What is found elsewhere is the user's affair: he may have taken it out.
    ...{ matches: now.matches, markdownSourceSidecar: now.sidecar, ocrImageInfos: [], markdownBlockers: [] },
  });
  await done;
  expect(status()).toBeNull();
  expect(listed().filter((text) => text === '王五')).toHaveLength(2);
  expect(listed()).toHaveLength(before.matches.length + 2);
  for (const { text, startOffset, endOffset } of findingsDraftOf(item)!.entities)
    expect(item.documentText.slice(startOffset, endOffset)).toBe(text);
  expect(item.markdownSourceSidecar?.readsAll).toBe(true);

  await useOlderReadings().readLeftOut([item], async (change) => change());
  expect(page.calls('desensitization:detect-only')).toHaveLength(1);
});
