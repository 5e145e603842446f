// From the text items that the PDF library reports to positioned blocks.
import { ascentOf } from '#shared/pdf/ink-reach.ts';
import type { PdfPageViewport } from '#shared/pdf/operator-list.ts';
import { multiplyPdfMatrices, type PdfMatrix } from '#shared/pdf/page-geometry.ts';
import type { PdfTextStyle } from '#shared/pdf/page-structure.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import type { PdfTextContentItem } from '#shared/pdf/text-item-roles.ts';

const SAME_BASELINE = 2;
// 张 三
const SPACE_AFTER_WIDE = /(?<=[\u0100-\uffff])\s+/g;
const SPACE_BEFORE_WIDE = /\s+(?=[\u0100-\uffff])/g;
// Acme   Ltd
const GAP_BETWEEN_WORDS = /(?<=[A-Za-z])\s{2,}(?=[A-Za-z])/g;
// Arial-BoldMT, FZHei BD
const BOLD_FONT = /bold|black|heavy|demi|\bbd\b|黑体/;

export interface TextItemGeometry {
  x: number;
  baseline: number;
  fontHeight: number;
}

export function textItemGeometry(item: PdfTextContentItem, viewport: PdfPageViewport): TextItemGeometry {
  const matrix = (values: ArrayLike<number> = []) => Array.from(values) as PdfMatrix;
  const [, , c, d, x, baseline] = multiplyPdfMatrices(matrix(viewport.transform), matrix(item.transform));
  return { x, baseline, fontHeight: Math.hypot(c, d) };
}

/** The items that carry a text, in reading order. */
export function sortTextItems(
  items: readonly PdfTextContentItem[],
  viewport: PdfPageViewport,
): PdfTextContentItem[] {
  return items
    .filter(({ str }) => typeof str === 'string')
    .map((item) => ({ item, ...textItemGeometry(item, viewport) }))
    .sort(
      (a, b) =>
        (Math.abs(a.baseline - b.baseline) <= SAME_BASELINE ? a.x - b.x : a.baseline - b.baseline) || 0,
    )
    .map(({ item }) => item);
}

function guessFontWeight(fontName = '', fontFamily = ''): 'bold' | 'normal' | 'unknown' {
  const name = `${fontName} ${fontFamily}`.toLowerCase();
  if (!name.trim()) return 'unknown';
  return BOLD_FONT.test(name) ? 'bold' : 'normal';
}

/** Nothing for a blank item. */
export function textItemToBlock(
  item: PdfTextContentItem,
  { x, baseline, fontHeight }: TextItemGeometry,
  styles: Record<string, PdfTextStyle>,
  pageNumber: number,
): PdfTextBlock | undefined {
  const { str = '', fontName = '', width = 0, height = 0 } = item;
  const text = str
    .replace(SPACE_AFTER_WIDE, '')
    .replace(SPACE_BEFORE_WIDE, '')
    .replace(GAP_BETWEEN_WORDS, ' ');
  if (!text.trim()) return undefined;
  const style = styles[fontName] ?? {};
  const { fontFamily = '' } = style;
  return {
    text,
    x,
    y: baseline - fontHeight * ascentOf(text, style),
    width,
    height: Number.isFinite(height) && height > 0 ? height : fontHeight,
    pageNumber,
    fontName,
    fontFamily,
    fontHeight,
    fontWeightHint: guessFontWeight(fontName, fontFamily),
  };
}
