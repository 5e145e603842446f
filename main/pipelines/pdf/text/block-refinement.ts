// Some engines answer whole paragraphs with one box. The built-in engine then finds the lines inside them.
import { inWorkFolder } from '#main/base/work-folders.ts';
import { resolveActiveOcrQualityPlan } from '#main/ocr/engines/engine-service.ts';
import type { OcrServices } from '#main/ocr/ocr-services.ts';
import { BLOCK_REFINE_MODES, refineBlockBoxesByLineOcr } from '#main/pdf/refinement/refine-block-boxes.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import { environment } from '#platform/environment.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfText } from './pdf-text.ts';
import { elapsedOf, passOnCancellation, type TextPdfRun, throwIfCancelled } from './text-pdf-run.ts';

function refineMode() {
  const modeOf = (value = '') => BLOCK_REFINE_MODES.find((mode) => mode === value.trim());
  return (
    modeOf(environment.MORVEK_BLOCK_REFINE) ?? modeOf(environment.MORVEK_MINERU_BLOCK_REFINE) ?? 'entities'
  );
}

export async function refineBlockBoxes(
  run: TextPdfRun,
  ocr: OcrServices,
  { pages, index }: PdfText,
  matches: PIIMatch[],
  eligiblePages: ReadonlySet<number>,
): Promise<PIIMatch[]> {
  const mode = refineMode();
  if (mode === 'off' || !matches.some(({ meta }) => meta.bboxSource === 'block-proportional')) return matches;
  const engine = (await ocr.engine.resolveDispatchEngine().catch(() => undefined))?.engine;
  if (engine !== 'mineru' && engine !== 'glm_ocr') return matches;

  const { cancelSignal, manualPageRotations, onPageProcessed } = run.options;
  let client: PdfRenderer | undefined;
  const renderPage = async (pageNumber: number, dpi: number) => {
    if (!client) {
      client = run.createRenderClient(cancelSignal);
      await client.request({ method: 'open', buffer: run.bytes });
    }
    return client.request({ method: 'render', pageNumber, dpi, omitWatermarks: true });
  };
  const onPageRefined = async (page: { pageNumber: number; matches: PIIMatch[] }) => {
    throwIfCancelled(run);
    const fields = { totalPages: pages.length, ocrText: '', processingTime: elapsedOf(run) };
    await onPageProcessed?.({ ...page, ...fields, phase: 'page', streamKind: 'page' });
  };
  try {
    const plan = await resolveActiveOcrQualityPlan(ocr.engine);
    return await inWorkFolder((tempDir) =>
      refineBlockBoxesByLineOcr(
        matches,
        pages,
        {
          renderPage,
          recognizeImages: (...request) => ocr.runner.recognizeImages(...request),
          tempDir,
          cancelSignal,
        },
        {
          mode,
          manualPageRotations,
          mappingIndex: index,
          eligiblePages,
          glmChannel: engine === 'glm_ocr',
          tableDpiScale: !plan || plan.tableUpscale ? 2 : 1,
          onPageRefined,
        },
      ),
    );
  } catch (error) {
    // The coarser boxes still stand, and say that they are estimated.
    passOnCancellation(run, error);
    return matches;
  } finally {
    client?.dispose();
  }
}
