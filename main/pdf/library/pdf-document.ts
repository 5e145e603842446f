// Opening a PDF in this process.
import { SoftMaskFilterFactory } from '#main/canonical/pdf/soft-mask-filter-factory.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { isObject } from '#shared/unknown-values.ts';
import { fontOwner } from './instructed-fonts.ts';
import { standInForLargePictures } from './large-pictures.ts';
import {
  getPdfDecoderFolder,
  getPdfDocumentResourceParams,
  loadPdfLibrary,
  type PdfDocument,
} from './pdf-library.ts';
import { MAX_PICTURE_PIXELS, refuseHugePictures } from './picture-sizes.ts';
import { RoundingCanvasFactory } from './soft-mask-canvas.ts';

/** What a caller tells the user about a file that does not open. */
export interface OpenFailureTexts {
  encrypted: string;
  /** The library's own message follows it. */
  damaged: string;
}

/**
 * Ready for reading and for drawing; the caller ends it with `destroy`. A damaged cross-reference table is rebuilt
 * by the library in a second attempt of its own.
 */
export async function openPdfDocument(bytes: Uint8Array): Promise<PdfDocument> {
  refuseHugePictures(bytes);
  const library = await loadPdfLibrary();
  const resources = getPdfDocumentResourceParams();
  const opening = library.getDocument({
    // The library takes the bytes that it gets away from their owner.
    data: new Uint8Array(bytes),
    ...resources,
    wasmUrl: getPdfDecoderFolder(),
    // Allowed to choose, the library leaves Times and Helvetica to the system, whose stand-ins may be wider, so
    // that the letters run into one another. Fonts of which it has no copy are drawn with the system's either way.
    useSystemFonts: !resources.standardFontDataUrl,
    // Offers each embedded font to `InstructedFontFace` before its outlines are drawn.
    disableFontFace: false,
    ownerDocument: fontOwner as never,
    isEvalSupported: false,
    isImageDecoderSupported: true,
    maxImageSize: MAX_PICTURE_PIXELS,
    CanvasFactory: RoundingCanvasFactory,
    FilterFactory: SoftMaskFilterFactory,
    verbosity: library.VerbosityLevel.ERRORS,
  });
  try {
    const document = await opening.promise;
    standInForLargePictures(document);
    return document;
  } catch (error) {
    await opening.destroy().catch(() => undefined);
    throw error;
  }
}

/** Opens a PDF for one question, and closes it again. */
export async function askPdf<T>(
  bytes: Uint8Array,
  question: (document: PdfDocument) => T | Promise<T>,
  failureTexts?: OpenFailureTexts,
): Promise<T> {
  const document = await openPdfDocument(bytes).catch((cause: unknown) => {
    if (!failureTexts || codeOf(cause) === 'PDF_PICTURE_TOO_LARGE') throw cause;
    const isEncrypted = isObject(cause) && cause.name === 'PasswordException';
    throw isEncrypted
      ? codedError('PDF_ENCRYPTED', failureTexts.encrypted, { cause })
      : codedError('PDF_UNREADABLE', failureTexts.damaged + messageOf(cause), { cause });
  });
  try {
    return await question(document);
  } finally {
    await document.destroy().catch(() => undefined);
  }
}

/** The wanted pages that the document has, or all of them when none is named. */
export function chooseTargetPages(pageCount: number, pageNumbers?: readonly number[] | null): number[] {
  if (pageNumbers?.length) return normalizePageNumberList(pageNumbers, pageCount);
  return Array.from({ length: pageCount }, (_, index) => index + 1);
}

export function getPdfTargetPageNumbers(bytes: Uint8Array, pageNumbers?: number[] | null): Promise<number[]> {
  return askPdf(bytes, ({ numPages }) => chooseTargetPages(numPages, pageNumbers));
}

/** What the author of a PDF allows, or null when the file can't tell. */
export async function tryGetPdfPermissions(bytes: Uint8Array): Promise<{ permissions?: number[] } | null> {
  try {
    return await askPdf(bytes, async (document) => {
      const permissions = await document.getPermissions().catch(() => null);
      return permissions ? { permissions } : {};
    });
  } catch {
    return null;
  }
}
