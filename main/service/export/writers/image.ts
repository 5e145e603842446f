import {
  applyMasksToImage,
  applyMasksToImageWithPseudonyms,
  type ImageMaskOptions,
  maskRegionsOf,
} from '#main/visual/masks/image-masks.ts';
import { inKindOfName } from '#main/visual/masks/picture-file.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { assertAllEntitiesLocated } from '../export-prechecks.ts';
import { withUnmarkedPlaces } from './confirmed-texts.ts';
import { exportAsMarkdown, type MarkdownExport } from './markdown-export.ts';
import { checkPaint, linesOf } from './paint-check.ts';
import { assignPseudonyms, hasPseudonym, savePseudonymTable } from './pseudonyms.ts';
import { type ApplyTask, type PreparedOutput, writeOutput } from './task.ts';

export async function prepareImage(task: ApplyTask): Promise<PreparedOutput> {
  const { request, fileName, source, signal, canonicalDocument, ocrPages } = task;
  task.report({
    fileName,
    type: 'start',
    stage: 'mask',
    percent: 0,
    message: '正在生成脱敏图片…',
  });
  throwIfAborted(signal);
  assertAllEntitiesLocated(request.matches, '图片导出');
  const { maskStyle, emptyIntersectionContext, keptMatches = [] } = request;
  const matches = request.enablePseudonymization ? assignPseudonyms(request.matches) : request.matches;
  const check = await checkPaint(task, canonicalDocument ?? linesOf(ocrPages), matches, () =>
    keptMatches.flatMap(maskRegionsOf),
  );
  const options: ImageMaskOptions = { maskStyle, cancelSignal: signal, findOpen: check.findOpen };

  const writesPseudonyms = request.enablePseudonymization || matches.some(hasPseudonym);
  const masked = writesPseudonyms
    ? await applyMasksToImageWithPseudonyms(source.buffer, matches, options)
    : await applyMasksToImage(source.buffer, matches.flatMap(maskRegionsOf), {
        ...options,
        emptyIntersectionContext,
      });
  throwIfAborted(signal);
  const pseudonymTable = await savePseudonymTable(task, matches);
  task.report({
    fileName,
    type: 'done',
    stage: 'finalize',
    percent: 100,
    message: '脱敏图片生成完成',
  });

  return {
    matches,
    pseudonymTable,
    async write(outputPath) {
      const { bytes, path } = await inKindOfName(masked, outputPath);
      const written = await writeOutput(task, path, bytes, '正在写入脱敏图片…');
      return { outputPath: written, result: check.result };
    },
  };
}

/** The text that was read from the picture; nobody asked for a masked picture. */
export async function prepareImageAsMarkdown(
  task: ApplyTask,
  markdownExport: MarkdownExport,
): Promise<PreparedOutput> {
  const { request } = task;
  const matches = request.enablePseudonymization ? assignPseudonyms(request.matches) : request.matches;
  const pseudonymTable = await savePseudonymTable(task, matches);
  const { reviewCanonicalDocument: canonicalDocument, reviewDocumentText: originalText = '' } = request;
  return {
    matches,
    pseudonymTable,
    async write(outputPath) {
      const marked = await withUnmarkedPlaces(task, originalText, matches);
      const input = { sourceKind: 'image' as const, canonicalDocument, originalText, matches: marked };
      return exportAsMarkdown(task, outputPath, input, markdownExport);
    },
  };
}
