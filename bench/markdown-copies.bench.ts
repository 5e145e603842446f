// A Markdown copy costs no more than in step with the pages and findings of its document.
import { isMainThread, Worker } from 'node:worker_threads';
import { MarkdownExporter } from '#main/markdown/copy/exporter/markdown-exporter.ts';
import type {
  MarkdownExportRequest,
  MarkdownExportResult,
} from '#main/markdown/copy/records/export-request.ts';
import { MarkitdownRenderer } from '#main/markdown/copy/renderers/converted/markitdown-renderer.ts';
import { THREAD_LIMITS } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import { convertWordFile } from '#scripts/markdown/lib/convert-word-file.ts';
import { documentOfLines, LINE_LENGTH } from '#tests/helpers/documents/canonical-lines.ts';
import { reviewContract } from './long-contract.ts';
import { reportGrowth } from './report.ts';
import { CLAUSE, copyRequest, nameOf, peopleOf } from './reviewed-contract.ts';

const GROWTH = { size: 200, unit: 'pages', aim: 11 };
const LINES_PER_PAGE = 30;

/** To start a program would cost the short document as much as the long one. */
class ConverterInProcess extends MarkitdownRenderer {
  override async convertBuffer(docx: Uint8Array) {
    return { markdown: convertWordFile(docx), durationMs: 0, peakRssBytes: 0 };
  }
}

async function makeCopy(request: MarkdownExportRequest): Promise<MarkdownExportResult> {
  const exporter = new MarkdownExporter({ additionalRenderers: [new ConverterInProcess()] });
  const result = await exporter.export(request);
  const expected = request.sourceKind === 'docx' ? 'markitdown' : 'canonical-v2';
  if (result.renderer !== expected) throw new Error('The copy did not come about as expected');
  return result;
}

function reviewPdf(pages: number): MarkdownExportRequest {
  const lines = Array.from({ length: pages * LINES_PER_PAGE }, (_, index) => ({
    text: `${index % 3 === 0 ? nameOf((index / 3) % peopleOf(pages)) : ''}${CLAUSE}`.slice(0, LINE_LENGTH),
    page: Math.floor(index / LINES_PER_PAGE) + 1,
  }));
  const canonicalDocument = documentOfLines(lines);
  return copyRequest(pages, { canonicalDocument, originalText: canonicalDocument.text });
}

if (isMainThread) {
  // With the memory that the application's own thread has for it.
  new Worker(new URL(import.meta.url), { resourceLimits: THREAD_LIMITS });
} else {
  await reportGrowth('Markdown copy of a PDF', GROWTH, (pages) => {
    const request = reviewPdf(pages);
    return () => makeCopy(request);
  });
  const requests = new Map([
    [GROWTH.size / 10, await reviewContract(GROWTH.size / 10)],
    [GROWTH.size, await reviewContract(GROWTH.size)],
  ]);
  await reportGrowth('Markdown copy of a Word file', GROWTH, (pages) => () => makeCopy(requests.get(pages)!));
}
