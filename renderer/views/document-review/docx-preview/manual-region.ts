// Turns a rectangle that the user drew on a picture into a finding.
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { applyOcrTextCorrection } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import {
  type ManualRegionLabel,
  nextManualRegionLabel,
} from '#renderer/review/screen/manual-region-label.ts';
import { asUserAdded } from '#renderer/review/screen/review-state.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { DrawnPictureRegion } from '../surface-contract.ts';

export type RegionContent =
  | { kind: 'seal' }
  | { kind: 'region'; marker: ManualRegionLabel }
  | { kind: 'text'; type: string; correctedText: string; recognizedText?: string };

const stamp = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;

export const nextDocxManualRegionMarker = nextManualRegionLabel;

/** `entities` is the whole list, deleted findings included. Nothing for a text that is empty. */
export function manualPictureFinding(
  { bbox, displayRatioBbox, ...picture }: DrawnPictureRegion,
  content: RegionContent,
  entities: readonly ReviewEntity[],
  documentText: string,
): ReviewEntity | undefined {
  const [type, text] =
    content.kind === 'text'
      ? [content.type || 'other', content.correctedText.trim()]
      : content.kind === 'seal'
        ? ['seal', '印章']
        : ['other', content.marker.text];
  if (!text) return undefined;
  // Beyond the text, and different for each: it has no place there, but lists are ordered by it.
  const startOffset = documentText.length + 1 + entities.filter(isPictureEntity).length;
  let finding: ReviewEntity = {
    id: `entity-manual-image-${stamp()}`,
    type,
    text,
    startOffset,
    endOffset: startOffset + text.length,
    score: 1,
    masked: generateMaskedText(type, text),
    region: 'image_ocr',
    meta: {
      region: 'image_ocr',
      source: 'manual_docx_image_region',
      imageAnnotationSource: 'manual_input',
      ...(content.kind === 'region' && { manualRegionOnly: true, manualRegionId: content.marker.id }),
      ...picture,
      imageBbox: { ...bbox },
      imageDisplayRatioBbox: { ...displayRatioBbox },
      shape: 'rect',
    },
  };
  if (content.kind === 'text') {
    const recognizedText = content.recognizedText || text;
    finding = applyOcrTextCorrection(finding, {
      recognizedText,
      correctedText: text,
      targetType: type,
      source: 'manual-draw',
    });
  }
  return asUserAdded(finding, '用户在 Word/WPS 文档图片中框选补录');
}
