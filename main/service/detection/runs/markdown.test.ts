import { expect, it, vi } from 'vitest';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type { NerProgressUpdate } from '#main/engine/ner/ner-direct.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { newNameSearch } from '#tests/helpers/documents/tables.ts';
import type { DetectionTask } from './detection-run.ts';
import { detectMarkdown, mergeTableEntities } from './markdown.ts';

const match = (type: string, start: number, end: number, more: Partial<PIIMatch> = {}): PIIMatch => ({
  type,
  original: 'x'.repeat(end - start),
  masked: '*',
  position: { start, end },
  confidence: 0.8,
  meta: {},
  ...more,
});

it('answers a finding of text and table once, with both sources and the higher confidence', () => {
  const fromText = match('phone', 3, 5, { meta: { source: 'role_line', label: '电话' } });
  const fromTable = match('phone', 3, 5, {
    confidence: 0.9,
    meta: { source: 'table_engine_markdown', tableId: 0 },
  });
  const other = match('name_cn', 3, 5);
  expect(mergeTableEntities([fromText], [fromTable, other, fromTable])).toEqual([
    {
      ...fromText,
      confidence: 0.9,
      meta: {
        source: 'table_engine_markdown',
        label: '电话',
        tableId: 0,
        sourceChain: [{ source: 'role_line' }, { source: 'table_engine_markdown' }],
      },
    },
    other,
  ]);
  expect(fromText.confidence).toBe(0.8);
});

it('shows the document first, then findings as they come, and none across two cells', async () => {
  const source = ['---', 'a: [1', '---', '', '张三签名', '', '| 甲 | 乙 |', '| --- | --- |', '| 丙 | 丁 |'];
  const sent: DesensitizationProgressEvent[] = [];
  let text = '';
  const find = (original: string, end = original): PIIMatch => {
    const start = text.indexOf(original);
    const stop = text.indexOf(end, start) + end.length;
    return match('name_cn', start, stop, { original: text.slice(start, stop) });
  };
  const processTextInput = vi.fn(
    async (
      scanText: string,
      fileName: string,
      options: { onProgress: (update: NerProgressUpdate) => void },
    ) => {
      text = scanText;
      const matches = [find('张三'), find('丙', '丁')];
      const total = { totalTextLength: 100_000 };
      options.onProgress({ matches: [], processedTextEnd: 450, ...total });
      options.onProgress({ matches, processedTextEnd: 850, ...total });
      options.onProgress({ matches: [find('甲')], processedTextEnd: 1250, ...total });
      options.onProgress({ matches: [find('乙')], processedTextEnd: 100_000, ...total });
      return { fileName, fileType: 'markdown', success: true, matches, originalText: text };
    },
  );
  const { result, markdown } = await detectMarkdown({
    engine: { processTextInput, nameSearch: newNameSearch() },
    rules: { applyToStreamed: (matches: PIIMatch[]) => matches },
    events: { progress: (event: DesensitizationProgressEvent) => sent.push(event) },
    request: {},
    fileName: 'a.md',
    bytes: Buffer.from(source.join('\n')),
    cancelSignal: new AbortController().signal,
  } as unknown as DetectionTask);

  expect(sent.map(({ type, percent, matches }) => [type, percent, matches?.map((m) => m.original)])).toEqual([
    ['start', 5, undefined],
    ['markdown-source-ready', 8, undefined],
    ['page', 32, undefined],
    ['markdown-matches', 9, ['张三']],
    ['markdown-matches', 92, ['甲', '乙']],
    ['done', 100, undefined],
  ]);
  expect(sent[1]).toMatchObject({ markdownSource: source.join('\n'), markdownScanText: text });
  expect(result.matches.map(({ original }) => original)).toContain('张三');
  expect(result.matches.some(({ original }) => original.includes('丁') && original.length > 1)).toBe(false);
  expect(markdown?.sidecar.tables).toHaveLength(1);

  const { units = [], warnings } = result.canonicalDocument ?? {};
  expect(warnings).toEqual(['markdown_frontmatter_invalid']);
  const cell = units.find((unit) => unit.text === '丁');
  expect(cell).toMatchObject({
    sourceRegion: 'table',
    structure: { markdown: { tableId: 0, tableFormat: 'gfm', rowIndex: 1, colIndex: 1, section: 'body' } },
    anchors: [{ status: 'ok', coordinateSpace: 'markdown_source' }],
  });
  const [anchor] = cell?.anchors ?? [];
  expect(source.join('\n').slice(anchor?.start, anchor?.end)).toBe('丁');
});
