// Whether a PDF is text, a scan or both, told from a sample of its pages.
import { clamp } from '#shared/numbers.ts';
import { askPdf, type OpenFailureTexts } from '../library/pdf-document.ts';
import type { PdfDocument } from '../library/pdf-library.ts';

/** Characters, white space apart, from which a page counts as a text page. */
const MIN_TEXT_THRESHOLD = 10;
const MIN_SAMPLE = 3;
const MAX_SAMPLE = 20;

const NOT_A_PDF =
  '文件不是有效的PDF格式。\n\n可能原因：\n1. 文件实际上是Word、Excel或其他格式，仅将扩展名改为了.pdf\n2. 文件在传输过程中损坏\n\n请用 Adobe Acrobat 或其他 PDF 阅读器打开该文件确认，或重新生成 PDF。';
const OPEN_FAILURES: OpenFailureTexts = {
  encrypted: '该PDF文件已加密（设有密码保护），无法处理。\n\n请先用 PDF 阅读器移除密码保护后，再重新上传。',
  damaged:
    'PDF文件结构损坏，无法解析。\n\n可能原因：\n1. 文件在下载或复制过程中损坏\n2. PDF由非标准工具生成（部分扫描仪/打印机）\n3. 文件不完整（下载未完成）\n\n建议：用 Adobe Acrobat 打开后另存为新PDF，再重新上传。\n技术详情：',
};

export interface PdfTypeClassification {
  type: 'text' | 'scanned' | 'hybrid';
  confidence: number;
  /** Text pages and scanned pages are counted in the sample. */
  details: { totalPages: number; textPages: number; scannedPages: number; sampleSize: number };
}

export class PdfTypeClassifier {
  async classify(bytes: Uint8Array, sampleRatio = 0.2): Promise<PdfTypeClassification> {
    if (!Buffer.from(bytes.subarray(0, 8)).includes('%PDF')) throw new Error(NOT_A_PDF);
    return askPdf(bytes, (document) => classifySample(document, sampleRatio), OPEN_FAILURES);
  }
}

async function classifySample(document: PdfDocument, sampleRatio: number): Promise<PdfTypeClassification> {
  const { numPages } = document;
  const sample = selectSamplePages(numPages, calculateSampleSize(numPages, sampleRatio));
  let textPages = 0;
  for (const pageNumber of sample) if (await hasTextContent(document, pageNumber)) textPages++;
  return determineType(textPages, sample.length - textPages, numPages, sample.length);
}

export function calculateSampleSize(pageCount: number, ratio: number): number {
  return Math.min(pageCount, clamp(Math.ceil(pageCount * ratio), MIN_SAMPLE, MAX_SAMPLE));
}

export function selectSamplePages(pageCount: number, sampleSize: number): number[] {
  const length = Math.min(pageCount, sampleSize);
  return Array.from({ length }, (_, index) => Math.floor((index * pageCount) / length) + 1);
}

/** A page that can't be read counts as a scan, so that it is recognised from its picture. */
export async function hasTextContent(document: PdfDocument, pageNumber: number): Promise<boolean> {
  try {
    const { items } = await (await document.getPage(pageNumber)).getTextContent();
    const text = items.map((item) => ('str' in item ? item.str : '')).join('');
    return text.replace(/\s/g, '').length >= MIN_TEXT_THRESHOLD;
  } catch {
    return false;
  }
}

export function determineType(
  textPages: number,
  scannedPages: number,
  totalPages: number,
  sampleSize: number,
): PdfTypeClassification {
  const share = textPages / (textPages + scannedPages) || 0;
  const verdict = (type: PdfTypeClassification['type'], confidence: number) => ({
    type,
    confidence: clamp(confidence, 0, 1),
    details: { totalPages, textPages, scannedPages, sampleSize },
  });
  if (share >= 0.6) return verdict('text', 0.75 + 0.625 * (share - 0.6));
  if (share <= 0.1) return verdict('scanned', 0.85 + 1.5 * (0.1 - share));
  return verdict('hybrid', 0.6 + 0.8 * Math.abs(share - 0.35));
}
