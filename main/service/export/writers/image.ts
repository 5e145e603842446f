import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { assertEntitiesLocated } from '../export-prechecks.ts';
import type { MarkdownConverter } from './markdown-converter.ts';
import { exportAsMarkdown, isMarkdownOutput } from './markdown-export.ts';
import { assignPseudonyms, hasPseudonym, savePseudonymTable } from './pseudonyms.ts';
import { type ApplyTask, type PreparedOutput, writeOutput } from './task.ts';

export interface ImageMaskBox extends Rect {
  shape: 'circle' | 'rect';
  type?: string;
}

export interface ImageMaskOptions {
  maskStyle?: string;
  cancelSignal?: AbortSignal;
  emptyIntersectionContext?: { route?: string; session?: string };
}

/** Both answer a PNG. */
export interface ImageMaskServices {
  applyMasksToImage(
    image: Uint8Array,
    boxes: readonly ImageMaskBox[],
    options: ImageMaskOptions,
  ): Promise<Uint8Array>;
  applyMasksToImageWithPseudonyms(
    image: Uint8Array,
    matches: readonly PIIMatch[],
    options: ImageMaskOptions,
  ): Promise<Uint8Array>;
}

export async function prepareImage(task: ApplyTask, images: ImageMaskServices): Promise<PreparedOutput> {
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
      if (!masked?.length) throw new Error('图片遮盖失败：未生成maskedImageBuffer');
      return { outputPath: await writeOutput(task, outputPath, masked, '正在写入脱敏图片…') };
    },
  };
}

export async function prepareImageAsMarkdown(
  task: ApplyTask,
  images: ImageMaskServices,
  converter: MarkdownConverter,
): Promise<PreparedOutput> {
  const { request, source } = task;
  const picture = await prepareImage(task, images);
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

function maskBoxes(matches: readonly PIIMatch[]): ImageMaskBox[] {
  return matches.flatMap(({ meta, type }) => {
    if (!meta?.bbox) return [];
    const { x, y, width, height, shape } = meta.bbox;
    return [{ x, y, width, height, shape: shape === 'circle' ? 'circle' : 'rect', type }];
  });
}
