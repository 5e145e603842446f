// Where a finding in the recognised text of a page stands on the page's picture.
import type { OcrPageText } from '#main/ocr/pages/page-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { clamp } from '#shared/numbers.ts';
import type { OcrPageLine } from '#shared/ocr-page.ts';
import { locateSourceBlockSpan } from '#shared/pdf/span-location.ts';
import type { PageFrame } from './picture-reader.ts';

const SOURCE = 'text_pdf_image_ocr';
const SIDE_MARGIN = 3;

type BoxedLine = OcrPageLine & { bbox: Rect };

export interface RecognizedPage extends OcrPageText {
  frame: PageFrame;
  lines: BoxedLine[];
}

export function mapMatchToPagePicture(match: PIIMatch, page: RecognizedPage): PIIMatch {
  const { frame } = page;
  const { pageNumber } = frame;
  const { start } = match.position;
  const end = Math.max(start + 1, match.position.end);
  const own = matchBoxes(match);
  const boxes = own.length > 0 ? [...own] : boxesOfSpan(page, start, end);
  const { bbox: _box, bboxes: _boxes, ...meta } = match.meta;
  return {
    ...match,
    pageNumber,
    meta: {
      ...meta,
      region: 'image_ocr',
      source: meta.source || SOURCE,
      transportSource: SOURCE,
      pageNumber,
      ocrImageWidth: frame.width,
      ocrImageHeight: frame.height,
      ocrCropBoxX: frame.cropBoxX,
      ocrCropBoxY: frame.cropBoxY,
      ocrCropWidthPts: frame.cropBoxWidthPts,
      ocrCropHeightPts: frame.cropBoxHeightPts,
      ocrTextStart: start,
      ocrTextEnd: end,
      no_text_replace: true,
      ...(boxes.length === 1 ? { bbox: boxes[0] } : { bboxes: boxes }),
      ...(boxes.length === 0 && {
        anchorStatus: 'approximate',
        anchorReason: 'OCR 位置缺失，未回退默认框',
        ocrSpanCoverage: { complete: false },
      }),
    },
  };
}

function boxesOfSpan({ ranges, lines, frame }: RecognizedPage, start: number, end: number): Rect[] {
  return ranges
    .filter((range) => range.start < end && range.end > start)
    .map((range) => {
      const { text, bbox, charBoxes } = lines[range.itemIndex];
      const from = clamp(start - range.start, 0, text.length);
      const to = Math.max(from + 1, Math.min(text.length, end - range.start));
      // Digits are half as wide as Chinese characters, so a share by count is only the last resort.
      const box = locateSourceBlockSpan({ ...bbox, text, sourceCharBoxes: charBoxes }, from, to) ?? {
        ...bbox,
        x: bbox.x + (bbox.width * from) / text.length,
        width: (bbox.width * (to - from)) / text.length,
      };
      return cutToPicture({ ...box, x: box.x - SIDE_MARGIN, width: box.width + 2 * SIDE_MARGIN }, frame);
    });
}

function cutToPicture({ x, y, width, height }: Rect, picture: Size): Rect {
  const left = clamp(x, 0, picture.width - 1);
  const top = clamp(y, 0, picture.height - 1);
  return {
    x: left,
    y: top,
    width: Math.max(1, Math.min(picture.width, x + width) - left),
    height: Math.max(1, Math.min(picture.height, y + height) - top),
  };
}
