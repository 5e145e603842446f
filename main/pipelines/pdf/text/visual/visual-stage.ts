// What the visual checks of one document work with.
import type { PageImageRequest } from '#main/pdf/render/page-images.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { SealCheckTask } from '#main/visual/checks/seal-check-task.ts';
import type { VisualCheckHandle } from '#main/visual/checks/visual-check-registry.ts';
import { charactersIn, type ReadLine } from '#main/visual/printed-words.ts';
import type { VisualServices } from '#main/visual/visual-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import type { TextPdfRun } from '../text-pdf-run.ts';

/** What the task wants found in pictures. The user may pause its seal check at any time. */
export interface VisualSwitches {
  readonly sealDetectionEnabled: boolean;
  readonly faceDetectionEnabled: boolean;
  readonly qrCodeDetectionEnabled: boolean;
  readonly signatureDetectionEnabled: boolean;
  readonly sealTask: SealCheckTask;
}

export interface VisualStage {
  run: Pick<TextPdfRun, 'bytes' | 'options' | 'createRenderClient' | 'report'>;
  switches: VisualSwitches;
  visual: VisualServices;
  task: VisualCheckHandle;
  /** Both by page number. */
  pages: ReadonlyMap<number, PdfSourcePage>;
  plans: ReadonlyMap<number, TextPdfImageOcrPlan>;
  /** Nothing has to be looked for there. */
  textOnlyPages: ReadonlySet<number>;
  /** Nor on these, once nothing was found on the page whose letterhead each of them repeats. */
  repeatingPages: ReadonlyMap<number, number>;
  /** Of the pictures in which all checks look first. */
  dpi: number;
  render(request: Pick<PageImageRequest, 'pageNumbers' | 'dpi' | 'isNeeded'>): AsyncIterable<PdfPageImage>;
}

/** Pixels of the picture for a point of its page. The crop box would not do: it doesn't turn with the page. */
export function imageScaleOf({ pages }: VisualStage, image: PdfPageImage): { x: number; y: number } {
  const page = pages.get(image.pageNumber);
  return {
    x: image.width / (page?.pageWidth || image.cropBoxWidthPts),
    y: image.height / (page?.pageHeight || image.cropBoxHeightPts),
  };
}

/** The text blocks of a page, in pixels of its picture. */
export function linesOn(stage: VisualStage, image: PdfPageImage): ReadLine[] {
  const scale = imageScaleOf(stage, image);
  const blocks = stage.pages.get(image.pageNumber)?.textBlocks ?? [];
  const toPixels = (rect: Rect) => scaleRect(rect, scale.x, scale.y);
  return blocks.map((block) => ({
    text: block.text,
    box: toPixels(block),
    characters: charactersIn(block.sourceCharBoxes).map(toPixels),
  }));
}

/** Where the file itself has text, in pixels of the picture. Between the pieces of a line a seal may stand. */
export function ownTextsOn(stage: VisualStage, image: PdfPageImage): Rect[] {
  const scale = imageScaleOf(stage, image);
  const blocks = stage.pages.get(image.pageNumber)?.textBlocks ?? [];
  return blocks
    .filter(({ qualitySource }) => qualitySource === 'native_text')
    .flatMap((block): readonly Rect[] => block.assembledMembers ?? [block])
    .map((piece) => scaleRect(piece, scale.x, scale.y));
}

export const boxesOf = (matches: readonly PIIMatch[]) => matches.flatMap(({ meta }) => meta.bbox ?? []);
