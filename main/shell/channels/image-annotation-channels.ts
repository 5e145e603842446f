import { mkdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, normalize, parse } from 'node:path';
import type { AnnotatedBox } from '#bridge/contract/image-annotation.ts';
import type { RequestAnswer, RequestArgs } from '#bridge/contract.ts';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { isPathFree } from '#main/base/path-exists.ts';
import { parseJsonRecord } from '#main/ocr/runner/script-protocol.ts';
import { firstNumberedPath } from '#main/service/restore/output-names.ts';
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

/** Replaces what was written for the same picture before, and no other file: 发票.json may be the invoice's own data. */
async function writeForImage(folder: string, content: { imagePath: string }): Promise<string> {
  const isOwn = async (path: string) =>
    (await isPathFree(path)) ||
    parseJsonRecord(await readFile(path, 'utf8').catch(() => ''))?.imagePath === content.imagePath;
  const path = await firstNumberedPath(join(folder, `${parse(content.imagePath).name}.json`), isOwn);
  if (!path) throw new Error('同名文件过多，请先整理输出位置后重试');
  await replaceFileAtomically(path, JSON.stringify(content, null, 2));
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
    const { dir } = parse(requireOpenedImage(sources, imagePath));
    const savedAt = new Date().toISOString();
    const content = { imagePath, imageSize: {}, bboxes, savedAt, version: FORMAT_VERSION };
    const path = await writeForImage(dir, content);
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
    const content = {
      image: basename(imagePath),
      imagePath,
      imageSize: { width: imageWidth, height: imageHeight },
      entities: bboxes.map((box) => labelOf(box, imageWidth, imageHeight)),
      exportedAt: new Date().toISOString(),
      version: FORMAT_VERSION,
    };
    await mkdir(folder, { recursive: true });
    const outputPath = await writeForImage(folder, content);
    return { success: true, outputPath, entityCount: bboxes.length };
  } catch (error) {
    return failure(error);
  }
}

export function registerImageAnnotationChannels(sources: SourceRegistry): void {
  handleLongTask('image:save-annotations', (_page, request) => saveAnnotations(sources, request));
  handleLongTask('image:export-labels', (_page, request) => exportLabels(request));
}
