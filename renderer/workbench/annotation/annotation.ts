// Boxes of a picture as labels for a data set. Nothing here changes the review that they were taken from.
import type { AnnotatedBox } from '#bridge/contract/image-annotation.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { boxesOnPages } from '#renderer/review/pages/findings/page-entity.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { maskShapeOf } from '#shared/geometry/mask-geometry.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';

export const ANNOTATION_ROUTE = 'image-annotation';

interface ImageReviewData {
  imagePath: string;
  imageBuffer: ArrayBuffer | Uint8Array;
  detectedBBoxes: readonly ReviewEntity[];
}

declare global {
  interface Window {
    /** Put in place by whoever opens the annotation screen. */
    __imageReviewData__?: ImageReviewData;
  }
}

function annotatedBoxesOf(entity: ReviewEntity): AnnotatedBox[] {
  const { id, text } = entity;
  const type = entity.type === 'manual' ? 'other' : entity.type;
  const source = isUserAddedEntity(entity) ? 'manual' : 'system';
  return boxesOnPages(entity).map((box) => {
    const [x, y, width, height] = [box.x, box.y, box.width, box.height].map(Math.round);
    const shape = maskShapeOf(box, entity.meta);
    return { id, type, text, source, confidence: entity.score, shape, x, y, width, height };
  });
}

export async function saveAnnotation(
  imagePath: string,
  { width, height }: Size,
  entities: readonly ReviewEntity[],
): Promise<{ isDone: boolean; message: string }> {
  const bboxes = entities.flatMap(annotatedBoxesOf);
  const unsure = (message: string) => ({ isDone: false, message });
  try {
    const saved = await pelno().imageAnnotation.save({ imagePath, bboxes });
    const labels = await pelno().imageAnnotation.exportLabels({
      imagePath,
      imageWidth: width,
      imageHeight: height,
      bboxes,
    });
    if (!saved.success)
      return unsure('标注保存结果尚未确认；JSON 标注文件可能已生成，请核对输出位置和当前标注后再试。');
    if (!labels.success)
      return unsure('标注已保存，但 JSON 标注文件未确认导出。请核对输出位置后再决定是否重试。');
    return {
      isDone: true,
      message: `标注已保存并导出！\n导出路径: ${labels.outputPath}\n实体数量: ${labels.entityCount}`,
    };
  } catch {
    return unsure('保存或导出结果尚未确认，请核对当前标注和输出位置后再试。');
  }
}
