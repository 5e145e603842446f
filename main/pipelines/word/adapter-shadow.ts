import { getResourcesPath } from '#main/base/paths.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';

export interface DocxAdapterShadow {
  docxAdapterShadow?: { conformance: boolean; units: number; elapsedMs: number; textDelta: 0 | 1 };
}

/**
 * Converts a Word file to the common document form beside its detection, only to learn how well that works on
 * real files. Only a development run does, and it never disturbs the detection.
 */
export async function runDocxAdapterShadow(
  sidecar: DocxStructuredInput,
  fileName: string | undefined,
  bytes: Uint8Array,
  text: string,
): Promise<DocxAdapterShadow> {
  if (getResourcesPath() || !sidecar?.units?.length) return {};
  try {
    // Loaded here: its schema checker is slow to load, and start-up doesn't need it.
    const { docxSidecarToSourceDocumentChecked } = await import('#main/canonical/docx-adapter.ts');
    const startedAt = performance.now();
    const { document, report } = await docxSidecarToSourceDocumentChecked({
      sidecar,
      fileName: fileName || 'docx',
      fileHash: DetectionResultCache.shared().calculateBufferHash(bytes),
    });
    const elapsedMs = performance.now() - startedAt;
    const units = document.units.length;
    const textLength = document.units.map(({ rawText }) => rawText).join('\n').length;
    const textDelta = textLength === text.length ? 0 : 1;
    taskMetrics.recordNormalizationDualRun({
      pages: 1,
      units,
      unitsChanged: 0,
      assemblyDeltaPages: 0,
      conformancePassed: report.passed,
      format: 'docx',
      ...(textDelta === 1 && { categories: { docx_shadow_text_delta: 1 } }),
    });
    return { docxAdapterShadow: { conformance: report.passed, units, elapsedMs, textDelta } };
  } catch {
    return {};
  }
}
