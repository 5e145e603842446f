import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, normalize, parse } from 'node:path';
import type { AnnotatedBox } from '#bridge/contract/image-annotation.ts';
import type { RequestAnswer, RequestArgs } from '#bridge/contract.ts';
import type { SourceRegistry } from '#main/service/sources/source-registry.ts';
import { handleLongTask } from '#main/service/tasks/long-tasks.ts';
import { messageOf } from '#shared/errors.ts';

const FORMAT_VERSION = '1.0';
const IMAGE_EXTENSION = /\.(?:jpe?g|png)$/i;
const LABEL_FOLDER = ['Tavrin标注数据', 'datasets', 'images', 'labels'];

/** The page may write beside a picture only when the user has opened that picture. */
function requireOpenedImage(sources: SourceRegistry, imagePath: unknown): string {
  const path = typeof imagePath === 'string' ? normalize(imagePath.trim()) : '';
  const isOpened = sources.values().some((record) => record.filePath === path);
  if (!isOpened || !IMAGE_EXTENSION.test(path)) {
    throw new Error('该图片未在软件中打开，请重新选择图片后再保存标注');
  }
  return path;
}

function failure(error: unknown) {
  return { success: false as const, error: messageOf(error) };
}

export async function saveAnnotations(
  sources: SourceRegistry,
  ...[{ imagePath, bboxes }]: RequestArgs<'image:save-annotations'>
): Promise<RequestAnswer<'image:save-annotations'>> {
  try {
    const { dir, name } = parse(requireOpenedImage(sources, imagePath));
    const path = join(dir, `${name}.json`);
    const savedAt = new Date().toISOString();
    const content = { imagePath, imageSize: {}, bboxes, savedAt, version: FORMAT_VERSION };
    await writeFile(path, JSON.stringify(content, null, 2));
    return { success: true, path, entityCount: bboxes.length };
  } catch (error) {
    return failure(error);
  }
}

function labelOf(box: AnnotatedBox, imageWidth: number, imageHeight: number) {
  return {
    type: box.type,
    bbox_normalized: {
      x: box.x / imageWidth,
      y: box.y / imageHeight,
      width: box.width / imageWidth,
      height: box.height / imageHeight,
    },
    bbox_absolute: { x: box.x, y: box.y, width: box.width, height: box.height },
    confidence: box.confidence || 1,
    source: box.source || 'manual',
  };
}

export async function exportLabels(
  ...[{ imagePath, imageWidth, imageHeight, bboxes }]: RequestArgs<'image:export-labels'>
): Promise<RequestAnswer<'image:export-labels'>> {
  try {
    const folder = join(homedir(), ...LABEL_FOLDER);
    const { base, name } = parse(imagePath);
    const outputPath = join(folder, `${name}.json`);
    const content = {
      image: base,
      imagePath,
      imageSize: { width: imageWidth, height: imageHeight },
      entities: bboxes.map((box) => labelOf(box, imageWidth, imageHeight)),
      exportedAt: new Date().toISOString(),
      version: FORMAT_VERSION,
    };
    await mkdir(folder, { recursive: true });
    await writeFile(outputPath, JSON.stringify(content, null, 2));
    return { success: true, outputPath, entityCount: bboxes.length };
  } catch (error) {
    return failure(error);
  }
}

export function registerImageAnnotationChannels(sources: SourceRegistry): void {
  handleLongTask('image:save-annotations', (_page, request) => saveAnnotations(sources, request));
  handleLongTask('image:export-labels', (_page, request) => exportLabels(request));
}
