// The canonical document is built after every detection: its cost must grow in step with the document.

import { assemblePdfPageLayoutAware } from '#main/canonical/pdf/page-assembly.ts';
import { mergeCanonicalDocumentsByPage } from '#main/canonical/sidecar/canonical-merge.ts';
import { CanonicalDocumentBuilder } from '#main/canonical/sidecar/sidecar-builder.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { reportGrowth } from './report.ts';

const LINES_PER_PAGE = 40;
const GROWTH = { size: 300, unit: 'pages', aim: 11 };

const lineText = (page: number, line: number): string =>
  `${page}.${line}  甲方张三应于2024年5月1日前向乙方支付货款人民币${page * line},000元整，逾期按日 0.05% 计违约金`;
const lineRect = (line: number) => ({ x: 60, y: 60 + line * 17, width: 470, height: 12 });

function textPages(pages: number): PdfSourcePage[] {
  return Array.from({ length: pages }, (_, index) => ({
    pageNumber: index + 1,
    text: '',
    rawText: '',
    textBlocks: Array.from({ length: LINES_PER_PAGE }, (_, line) => ({
      text: lineText(index + 1, line),
      ...lineRect(line),
      pageNumber: index + 1,
      sourceId: `p${index + 1}:item${line}`,
      sourceRole: 'body' as const,
      qualitySource: 'native_text' as const,
    })),
    pageWidth: 595,
    pageHeight: 842,
    sourceSegments: [],
    sourceVersion: 'pdf-sources-v1',
    sourceWarnings: [],
  }));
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

await reportGrowth('canonical document of a text PDF', GROWTH, (pages) => {
  const sources = textPages(pages);
  return () => {
    const pageTexts = sources.map((page) => assemblePdfPageLayoutAware(page).page);
    const fullText = pageTexts.map((page) => page.text).join('\n');
    return CanonicalDocumentBuilder.fromPdfTextExtraction({ fileName: 'long.pdf', fullText, pageTexts });
  };
});

await reportGrowth('canonical document of recognised pages, merged with an earlier one', GROWTH, (pages) => {
  const input = { fileName: 'long.pdf', fileType: 'scanned_pdf', pages: ocrPages(pages) };
  const earlier = CanonicalDocumentBuilder.fromPdfOcrPages(input);
  return () => mergeCanonicalDocumentsByPage(earlier, CanonicalDocumentBuilder.fromPdfOcrPages(input));
});
