// The canonical document is built after every detection: its cost must grow in step with the document.
import { mergeCanonicalDocumentsByPage } from '../main/canonical/canonical-merge.ts';
import { runCanonicalDocumentConformance } from '../main/canonical/conformance.ts';
import type { SourceDocument } from '../main/canonical/contracts.ts';
import { CanonicalDocumentBuilder } from '../main/canonical/sidecar-builder.ts';
import { normalizeSourceDocument } from '../main/canonical/source-assembly.ts';
import { medianTime, reportRatio } from './report.ts';

const PAGES = 300;
const LINES_PER_PAGE = 40;
const AIM = 11;
const ROUNDS = 7;

const lineText = (page: number, line: number): string =>
  `${page}.${line}  甲方张三应于2024年5月1日前向乙方支付货款人民币${page * line},000元整，逾期按日 0.05% 计违约金`;
const lineRect = (line: number) => ({ x: 60, y: 60 + line * 17, width: 470, height: 12 });

function sourceDocument(pages: number): SourceDocument {
  const units = Array.from({ length: pages * LINES_PER_PAGE }, (_, index) => {
    const page = Math.floor(index / LINES_PER_PAGE) + 1;
    const line = index % LINES_PER_PAGE;
    const text = lineText(page, line);
    return {
      unitId: `p${page}:${line}`,
      role: 'body' as const,
      rawText: text,
      normalizedText: text,
      offsetMap: { identity: true as const },
      anchors: [{ pageId: page, rect: lineRect(line) }],
    };
  });
  return {
    version: '1.0.0',
    format: 'pdf',
    units,
    provenance: {
      file: { name: 'long.pdf', hash: '0'.repeat(64) },
      producer: { adapterId: 'bench', adapterVersion: '1.0.0' },
    },
  };
}

function ocrPages(pages: number) {
  return Array.from({ length: pages }, (_, page) => ({
    pageNumber: page + 1,
    pageWidth: 595,
    pageHeight: 842,
    lines: Array.from({ length: LINES_PER_PAGE }, (_, line) => ({
      text: lineText(page + 1, line),
      confidence: 0.95,
      bbox: lineRect(line),
    })),
  }));
}

/**
 * The short document is built ten times in a row, so that it bears its share of garbage collection; and both
 * are timed in turn several times over, so that a busy moment of the machine hits both.
 */
async function reportGrowth(name: string, prepare: (pages: number) => () => unknown): Promise<void> {
  const [short, long] = [prepare(PAGES / 10), prepare(PAGES)];
  const tenTimesShort = () => Array.from({ length: 10 }, short);
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    ratios.push((10 * (await medianTime(5, long))) / (await medianTime(5, tenTimesShort)));
  }
  ratios.sort((a, b) => a - b);
  reportRatio(`${name}, ${PAGES} pages against ${PAGES / 10}`, ratios[Math.floor(ROUNDS / 2)], AIM);
}

await reportGrowth('canonical document from the text of a PDF', (pages) => {
  const source = sourceDocument(pages);
  return () =>
    runCanonicalDocumentConformance(
      normalizeSourceDocument(source, { assemblyPolicy: 'pdf-layout-aware-v1' }),
    );
});

await reportGrowth('canonical document of recognised pages, merged with an earlier one', (pages) => {
  const input = { fileName: 'long.pdf', fileType: 'scanned_pdf', pages: ocrPages(pages) };
  const earlier = CanonicalDocumentBuilder.fromPdfOcrPages(input);
  return () => mergeCanonicalDocumentsByPage(earlier, CanonicalDocumentBuilder.fromPdfOcrPages(input));
});
