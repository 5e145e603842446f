// The Markdown copy of a long Word file must not be what the user waits for: it costs no more than in step with the pages
// and findings, and no more than a word processor needs to open and save the file.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setUserDataPath } from '#main/base/paths.ts';
import { MarkdownExporter } from '#main/markdown/copy/exporter/markdown-exporter.ts';
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import { MarkitdownRenderer } from '#main/markdown/copy/renderers/converted/markitdown-renderer.ts';
import { applyDocument } from '#main/service/export/apply-request.ts';
import { exportRoads } from '#main/service/export/export-roads.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { AppPage } from '#platform/types.ts';
import { convertWithOffice } from '#tests/helpers/docx-fixtures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { convertWordFile } from '../scripts/markdown/lib/convert-word-file.ts';
import { makeContract } from './long-contract.ts';
import { reportGrowth, reportRatio, totalProcessorTime } from './report.ts';
import { copyRequest, maskOf } from './reviewed-contract.ts';

const PAGES = 200;

/** To start a program would cost the short document as much as the long one. */
class ConverterInProcess extends MarkitdownRenderer {
  override async convertBuffer(docx: Uint8Array) {
    return { markdown: await convertWordFile(docx), durationMs: 0, peakRssBytes: 0 };
  }
}

const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
setUserDataPath(folder);
const state = serviceStateWith();

async function reviewContract(pages: number): Promise<MarkdownExportRequest> {
  const sourceBuffer = makeContract(pages);
  const engine = await state.engines.forTask();
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  const options = { mode: 'detect-only' };
  const { originalText, canonicalDocument } = await engine.processDocx(sourceBuffer, '合同.docx', options);
  const sanitizedSourceBuffer = makeContract(pages, maskOf);
  const source = { sourceKind: 'docx', sourceBuffer, sanitizedSourceBuffer } as const;
  return copyRequest(pages, { ...source, originalText, canonicalDocument });
}

async function makeCopy(request: MarkdownExportRequest): Promise<void> {
  const exporter = new MarkdownExporter({ additionalRenderers: [new ConverterInProcess()] });
  const { success, renderer } = await exporter.export(request);
  if (!success || renderer !== 'markitdown') throw new Error('The copy did not come about as expected');
}

/** From the confirmed review to the written file. */
async function exportContract(filePath: string, review: MarkdownExportRequest): Promise<void> {
  const { sourceRef } = await state.registry.register({ filePath });
  const request = {
    sourceRef,
    outputPath: join(folder, '合同.md'),
    matches: review.matches,
    reviewDocumentText: review.originalText,
    reviewCanonicalDocument: review.canonicalDocument,
    _exportAsMarkdown: true,
    _nonInteractiveSave: true,
  };
  const page = { id: 1, send: () => undefined } as unknown as AppPage;
  // Masks need no table.
  const answer = await applyDocument(page, request, state, exportRoads(state, {} as PseudonymMappingStore));
  if (!answer.success) throw new Error(answer.error);
}

try {
  const [short, long] = [await reviewContract(PAGES / 10), await reviewContract(PAGES)];
  const growth = { size: PAGES, unit: 'pages', aim: 11, rounds: 3 };
  await reportGrowth('Markdown copy of a Word file', growth, (pages) => {
    const review = pages === PAGES ? long : short;
    return () => makeCopy(review);
  });

  const filePath = join(folder, '合同.docx');
  await writeFile(filePath, makeContract(PAGES));
  const resave = () => convertWithOffice(folder, '合同.docx', 'docx', join(folder, 'saved'));
  // Its first start builds the profile.
  await resave();
  const office = await totalProcessorTime(resave);
  const copy = await totalProcessorTime(() => exportContract(filePath, long));
  console.log(`${Math.round(office)} ${Math.round(copy)}`);
  reportRatio(`Markdown copy of ${PAGES} pages in Word, against opening and saving them`, copy / office, 1);
} finally {
  await rm(folder, { recursive: true, force: true });
}
