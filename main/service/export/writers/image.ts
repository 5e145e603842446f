import { throwIfAborted } from '#main/base/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { assertEntitiesLocated } from '../export-prechecks.ts';
import { exportService, type ImageMaskBox, type ImageMaskOptions } from '../export-services.ts';
import { exportAsMarkdown, isMarkdownOutput } from './markdown-export.ts';
import { assignPseudonyms, hasPseudonym, savePseudonymTable } from './pseudonyms.ts';
import { type ApplyTask, type PreparedOutput, writeOutput } from './task.ts';

export async function prepareImage(task: ApplyTask): Promise<PreparedOutput> {
  const { request, fileName, source, signal } = task;
  // Asked for first, so that nothing is stored for a picture that can't be drawn.
  const images = exportService('images');
  task.report({
    fileName,
    type: 'start',
    stage: 'mask',
    percent: 0,
    message: '正在生成脱敏图片…',
  });
  throwIfAborted(signal);
  assertEntitiesLocated(request.matches, '图片导出');
  const { maskStyle, emptyIntersectionContext } = request;
  const options: ImageMaskOptions = { maskStyle, cancelSignal: signal };

  const matches = request.enablePseudonymization ? assignPseudonyms(request.matches) : request.matches;
  const writesPseudonyms = request.enablePseudonymization || matches.some(hasPseudonym);
  const masked = writesPseudonyms
    ? await images.applyMasksToImageWithPseudonyms(source.buffer, matches, options)
    : await images.applyMasksToImage(source.buffer, maskBoxes(matches), {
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
      if (isMarkdownOutput(request, outputPath)) {
        return exportAsMarkdown(task, outputPath, {
          sourceKind: 'image',
          sourceBuffer: source.buffer,
          canonicalDocument: request.reviewCanonicalDocument,
          originalText: request.reviewDocumentText,
          matches,
        });
      }
      if (!masked?.length) throw new Error('图片遮盖失败：未生成maskedImageBuffer');
      return { outputPath: await writeOutput(task, outputPath, masked, '正在写入脱敏图片…') };
    },
  };
}

function maskBoxes(matches: readonly PIIMatch[]): ImageMaskBox[] {
  return matches.flatMap(({ meta, type }) => {
    if (!meta?.bbox) return [];
    const { x, y, width, height, shape } = meta.bbox;
    return [{ x, y, width, height, shape: shape === 'circle' ? 'circle' : 'rect', type }];
  });
}
