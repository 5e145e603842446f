// The masked PDF that leaves no text behind: every page is drawn as a picture, the masks are painted into it, and a
// new file is made of the pictures. No object of the source gets into that file.
import type { PDFDocument } from '@cantoo/pdf-lib';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import { getForcedGc } from '#main/base/forced-gc.ts';
import { clearCanvasCache } from '#main/base/pictures/native-canvas.ts';
import type { FindOpenPlaces } from '#main/visual/masks/mask-drawing.ts';
import { pdfSafeNumber } from '#main/visual/masks/pdf-safe-number.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { normalizePageNumberList, pdfMaskGeometryError } from '#shared/geometry/mask-geometry.ts';
import { groupMasksByPage } from '#shared/geometry/pdf-mask-geometry.ts';
import { askPdf, chooseTargetPages } from '../library/pdf-document.ts';
import type { PdfDocument } from '../library/pdf-library.ts';
import { holdsHeavyPicture } from '../library/picture-sizes.ts';
import { addWatermark } from './added-watermark.ts';
import { type HeavyPages, openHeavyPages } from './heavy-pages.ts';
import { drawMaskedPage, type MaskedPage } from './masked-page.ts';
import { SourceWatermarkScanner } from './source-watermarks.ts';

const DEFAULT_DPI = 150;
const POINTS_PER_INCH = 72;
const PAGE_PIXELS = { usual: 16_000_000, least: 1_000_000 };
const DPI_BY_LENGTH = [
  { above: 120, dpi: 110 },
  { above: 60, dpi: 120 },
  { above: 30, dpi: 135 },
];
const DPI_BY_TYPE: ReadonlyMap<string | undefined, number> = new Map([
  ['scanned', 120],
  ['hybrid', 135],
]);
const PAGES_PER_COLLECTION = 8;
/** A full collection takes longer than some pages, and waits until this much may be garbage. */
const GARBAGE_BYTES = 150_000_000;
const SAVE_TICK_MS = 4000;
const OPEN_FAILURES = {
  encrypted: 'PDF 已加密，请先输入密码解锁',
  damaged: '无法加载 PDF，请确认文件未损坏：',
};

export interface SecurePdfRenderOptions {
  deletedPageNumbers?: readonly number[];
  dpi?: number;
  /** Unless false, long and scanned documents get a lower resolution. */
  adaptiveDpi?: boolean;
  pdfType?: string;
  maxPagePixels?: number;
  /** By page number, clockwise, in addition to the page's own. */
  pageRotations?: Readonly<Record<number, number>>;
  removeSourceWatermarks?: boolean;
  maskStyle?: string;
  addWatermark?: boolean;
  watermarkText?: string;
  findOpen?: FindOpenPlaces;
  onProgress?: (progress: DesensitizationProgressEvent) => void;
  cancelSignal?: AbortSignal;
}

type Report = (progress: DesensitizationProgressEvent) => void;

export function renderSecure(
  bytes: Uint8Array,
  matches: readonly PIIMatch[],
  options: SecurePdfRenderOptions = {},
): Promise<Uint8Array> {
  return askPdf(
    bytes,
    async (source) => {
      const heavyPages = holdsHeavyPicture(bytes) ? await openHeavyPages(bytes, options) : undefined;
      try {
        return await renderSecurePdf(source, matches, options, heavyPages);
      } finally {
        heavyPages?.dispose();
      }
    },
    OPEN_FAILURES,
  );
}

export function resolveExportDpi(pageCount: number, options: SecurePdfRenderOptions): number {
  const base = options.dpi || DEFAULT_DPI;
  if (options.adaptiveDpi === false) return base;
  const byLength = DPI_BY_LENGTH.find(({ above }) => pageCount > above)?.dpi;
  return Math.min(base, byLength ?? base, DPI_BY_TYPE.get(options.pdfType) ?? base);
}

async function renderSecurePdf(
  source: PdfDocument,
  matches: readonly PIIMatch[],
  options: SecurePdfRenderOptions,
  heavyPages?: HeavyPages,
): Promise<Uint8Array> {
  const { cancelSignal } = options;
  const deleted = new Set(normalizePageNumberList(options.deletedPageNumbers, source.numPages));
  const kept = chooseTargetPages(source.numPages).filter((pageNumber) => !deleted.has(pageNumber));
  const total = kept.length;
  if (total === 0) {
    throw codedError('PDF_NO_REMAINING_PAGES', 'PDF 至少保留一页，不能导出全部页面均已删除的文档');
  }
  const report = reporter(total, options);
  report({ type: 'start', currentPage: 0, percent: 0, stage: 'render', message: `正在准备生成 ${total} 页` });

  const masks = groupMasksByPage(matches);
  const beyond = [...masks.keys()].find((pageNumber) => pageNumber > source.numPages);
  if (beyond) throw pdfMaskGeometryError(beyond);
  const watermarks =
    options.removeSourceWatermarks && !heavyPages ? new SourceWatermarkScanner(source) : undefined;
  // Loaded here: the library is large, and most tasks write no PDF.
  const { PDFDocument } = await import('@cantoo/pdf-lib');
  const output = await PDFDocument.create({ updateMetadata: false });
  const look = {
    scale: resolveExportDpi(total, options) / POINTS_PER_INCH,
    maxPixels: Math.max(PAGE_PIXELS.least, options.maxPagePixels || PAGE_PIXELS.usual),
    maskStyle: options.maskStyle,
    findOpen: options.findOpen,
    heavyPages,
  };

  let cleanBytes = process.memoryUsage.rss();
  /** Encoded by another thread while the next page is drawn; no third one is in memory. */
  let last: MaskedPage | undefined;
  for (const [done, pageNumber] of kept.entries()) {
    throwIfAborted(cancelSignal);
    const percent = Math.floor((done / total) * 90);
    const message = `正在生成 ${done + 1}/${total} 页`;
    report({ type: 'page', currentPage: done + 1, percent, stage: 'render', message });
    const page = await source.getPage(pageNumber);
    const picture = await drawMaskedPage(page, masks.get(pageNumber) ?? [], {
      ...look,
      turn: options.pageRotations?.[pageNumber],
      omittedOperators: await watermarks?.page(pageNumber),
    });
    throwIfAborted(cancelSignal);
    if (last) await addPicturePage(output, last);
    last = picture;
    page.cleanup();
    clearCanvasCache();
    if (pageNumber % PAGES_PER_COLLECTION === 0 && process.memoryUsage.rss() > cleanBytes + GARBAGE_BYTES) {
      getForcedGc()?.();
      cleanBytes = process.memoryUsage.rss();
    }
  }
  if (last) await addPicturePage(output, last);
  if (options.addWatermark) await addWatermark(output, options.watermarkText || undefined);
  return save(output, report, cancelSignal);
}

function reporter(totalPages: number, { onProgress }: SecurePdfRenderOptions): Report {
  return (progress) => {
    try {
      onProgress?.({ fileName: 'document.pdf', currentPage: totalPages, totalPages, ...progress });
    } catch {
      // The file doesn't depend on who watches.
    }
  };
}

/** The picture is a fraction of a pixel larger than the page; that hangs over the right and the bottom edge. */
async function addPicturePage(
  output: PDFDocument,
  { picture, pageSize, pictureSize }: MaskedPage,
): Promise<void> {
  const safe = (value: number, label: string) => pdfSafeNumber(value, `SecurePdfRenderer.${label}`);
  const page = output.addPage([
    safe(pageSize.width, 'addPage:width'),
    safe(pageSize.height, 'addPage:height'),
  ]);
  const { degrees, drawImage, PDFHexString } = await import('@cantoo/pdf-lib');
  const { bytes, colours, width, height } = await picture;
  const look = colours
    ? {
        Filter: 'FlateDecode',
        ColorSpace: [
          ...['Indexed', 'DeviceRGB', colours.length / 3 - 1],
          PDFHexString.of(Buffer.from(colours).toString('hex')),
        ],
      }
    : { Filter: 'DCTDecode', ColorSpace: 'DeviceRGB' };
  const { context } = output;
  const size = { Width: width, Height: height, BitsPerComponent: 8 };
  const stream = context.stream(bytes, { Type: 'XObject', Subtype: 'Image', ...size, ...look });
  page.pushOperators(
    ...drawImage(page.node.newXObject('Page', context.register(stream)), {
      x: 0,
      y: safe(pageSize.height - pictureSize.height, 'drawImage:y'),
      width: safe(pictureSize.width, 'drawImage:width'),
      height: safe(pictureSize.height, 'drawImage:height'),
      rotate: degrees(0),
      xSkew: degrees(0),
      ySkew: degrees(0),
    }),
  );
}

async function save(output: PDFDocument, report: Report, cancelSignal?: AbortSignal): Promise<Uint8Array> {
  const message = `正在写入PDF（${output.getPageCount()}页，请耐心等待）…`;
  let percent = 95;
  const tick = () => report({ type: 'page', percent: Math.min(99, percent++), stage: 'finalize', message });
  tick();
  const timer = setInterval(tick, SAVE_TICK_MS);
  try {
    throwIfAborted(cancelSignal);
    const bytes = await output.save();
    report({ type: 'done', percent: 100, stage: 'finalize', message: 'PDF 生成完成' });
    return bytes;
  } finally {
    clearInterval(timer);
  }
}
