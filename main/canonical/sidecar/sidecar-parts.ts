// What the canonical documents of every kind of input are built with.
import type { AnchorStatus } from '#shared/docx/structured-input.ts';
import type {
  CanonicalExtractionMeta,
  CanonicalSidecarPage,
  CanonicalSidecarUnit,
} from '#shared/pdf/canonical-sidecar.ts';

const CANONICAL_BUILDER_VERSION = '0.1.0';
/** Stands between the page texts of recognised documents. */
const CANONICAL_PAGE_SEPARATOR = '\n\n';

const REASONS = {
  approximate_docx_anchor: '当前仅有近似锚点，尚未接入正式命中定位。',
  missing_docx_anchor: '当前无法稳定映射回原 DOCX 位置。',
  approximate_pdf_text_offset: 'PDF 文本块在逻辑全文中的位置由顺序搜索近似定位。',
  approximate_ocr_text_offset: 'OCR 行文本在页内逻辑全文中的位置由顺序搜索近似定位。',
} as const;

export interface TextPlace {
  start: number;
  end: number;
  /** False when the text was found out of order or not at all. */
  exact: boolean;
}

export function reasonFor(code: keyof typeof REASONS): { reason: string; reasonCode: string } {
  return { reason: REASONS[code], reasonCode: code };
}

export function qualityOf(
  source: string,
  confidence: unknown,
  status: AnchorStatus,
): CanonicalSidecarUnit['quality'] {
  return {
    source,
    ...(typeof confidence === 'number' && Number.isFinite(confidence) && { confidence }),
    ...(status !== 'ok' && { warnings: [`anchor:${status}`] }),
  };
}

export function extractionMeta(
  adapter: string,
  sourceContract: string,
  more: Partial<CanonicalExtractionMeta> = {},
): CanonicalExtractionMeta {
  return {
    builtAt: new Date().toISOString(),
    builderVersion: CANONICAL_BUILDER_VERSION,
    adapter,
    sourceContracts: [sourceContract],
    ...more,
  };
}

/** Finds the texts of a page one after another, each from the end of the one before. */
export class PageCursor {
  private position = 0;
  private readonly pageText: string;

  constructor(pageText: string) {
    this.pageText = pageText;
  }

  locate(text: string): TextPlace {
    const ahead = this.pageText.indexOf(text, this.position);
    const found = ahead >= 0 ? ahead : this.pageText.indexOf(text);
    const start = found >= 0 ? found : this.position;
    const end = start + text.length;
    this.position = Math.max(this.position, end);
    return { start, end, exact: ahead >= 0 };
  }
}

/** Joins the page texts of a recognised document, with the map from its normalised text. */
export class PageJoin {
  private readonly texts: string[] = [];
  private readonly normalizedTexts: string[] = [];
  /** Where each page begins, and the map within it. */
  private readonly pages: { start: number; offsetMap: readonly number[] }[] = [];
  private length = 0;

  /** Returns where the page begins in the document text. */
  add(text: string, normalizedText: string, offsetMap: readonly number[]): number {
    if (this.pages.length > 0) this.length += CANONICAL_PAGE_SEPARATOR.length;
    const start = this.length;
    this.pages.push({ start, offsetMap });
    this.texts.push(text);
    this.normalizedTexts.push(normalizedText);
    this.length += text.length;
    return start;
  }

  finish(): { text: string; normalizedText: string; offsetMap: number[] } {
    return {
      text: this.texts.join(CANONICAL_PAGE_SEPARATOR),
      normalizedText: this.normalizedTexts.join(CANONICAL_PAGE_SEPARATOR),
      offsetMap: this.joinOffsetMaps(),
    };
  }

  /** In a list of the full length, since one that grows is copied over and over. */
  private joinOffsetMaps(): number[] {
    const gap = CANONICAL_PAGE_SEPARATOR.length;
    const ofPages = this.pages.reduce((sum, { offsetMap }) => sum + offsetMap.length, 0);
    const joined = new Array<number>(ofPages + gap * Math.max(0, this.pages.length - 1));
    let filled = 0;
    for (const [index, { start, offsetMap }] of this.pages.entries()) {
      if (index > 0) for (let offset = start - gap; offset < start; offset++) joined[filled++] = offset;
      for (const offset of offsetMap) joined[filled++] = start + offset;
    }
    return joined;
  }
}

export function renderedPage(page: {
  pageNumber: number;
  pageWidth?: number;
  pageHeight?: number;
}): CanonicalSidecarPage {
  return {
    pageId: `page-${page.pageNumber}`,
    pageNumber: page.pageNumber,
    assetType: 'rendered_page',
    coordinateSpace: 'pdf_rendered_page',
    width: page.pageWidth,
    height: page.pageHeight,
  };
}
