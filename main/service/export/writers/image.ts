import {
  applyMasksToImage,
  applyMasksToImageWithPseudonyms,
  type ImageMaskOptions,
  maskRegionsOf,
} from '#main/visual/masks/image-masks.ts';
import { inKindOfName } from '#main/visual/masks/picture-file.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { assertEntitiesLocated } from '../export-prechecks.ts';
import type { MarkdownConverter } from './markdown-converter.ts';
import { exportAsMarkdown, isMarkdownOutput } from './markdown-export.ts';
import { assignPseudonyms, hasPseudonym, savePseudonymTable } from './pseudonyms.ts';
import { type ApplyTask, type PreparedOutput, writeOutput } from './task.ts';

export async function prepareImage(task: ApplyTask): Promise<PreparedOutput> {
  const { request, fileName, source, signal } = task;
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
      return { outputPath: await writeOutput(task, path, bytes, '正在写入脱敏图片…') };
    },
  };
}

export async function prepareImageAsMarkdown(
  task: ApplyTask,
  converter: MarkdownConverter,
): Promise<PreparedOutput> {
  const { request, source } = task;
  const picture = await prepareImage(task);
  if ('failure' in picture) return picture;
  const input = {
    sourceKind: 'image' as const,
    sourceBuffer: source.buffer,
    canonicalDocument: request.reviewCanonicalDocument,
    originalText: request.reviewDocumentText,
    matches: picture.matches ?? [],
  };
  return {
    ...picture,
    write: (outputPath) =>
      isMarkdownOutput(request, outputPath)
        ? exportAsMarkdown(task, outputPath, input, converter)
        : picture.write(outputPath),
  };
}
