import type { StrategyRouter } from '#main/engine/routing/document-type-router.ts';
import { buildMaterialRoute, type MaterialRoute } from '#main/engine/routing/material-route.ts';
import { readMarkdownDocument } from '#main/markdown/markdown-thread.ts';
import { runDocxTask } from '#main/office/docx-thread.ts';
import { DocxCompatibilityError } from '#main/office/reading/docx-error.ts';
import { PdfTypeClassifier } from '#main/pdf/text/pdf-type-classifier.ts';
import { extractTextOnly } from '#main/pdf/text/text-layer.ts';
import { openPicture } from '#main/visual/masks/picture-canvas.ts';
import type { DocumentType } from '#shared/document-type.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { resolveInputDocumentKind } from '#shared/file-kinds.ts';
import type { DocumentKind } from './document-options.ts';

type RouteErrorCode = 'FILE_ENCRYPTED' | 'TEXT_EMPTY' | 'FILE_INVALID' | 'FILE_READ_FAILED';

export type RouteAnswer =
  | { success: true; route: MaterialRoute; processingTime: number }
  | { success: false; error: string; errorCode?: RouteErrorCode; processingTime: number };

/** The beginning of a document tells its type; only a Word file has to be read whole. */
const MAX_ROUTE_CHARS = 6000;

/** Each opens the document: the user hears of a damaged one before he confirms anything. */
const ROUTE_TEXTS: Record<DocumentKind, (bytes: Uint8Array, fileName: string) => Promise<string>> = {
  docx: (bytes) => runDocxTask('routeText', { bytes }),
  async markdown(bytes, fileName) {
    return (await readMarkdownDocument(fileName, bytes)).scanText.slice(0, MAX_ROUTE_CHARS);
  },
  async image(bytes) {
    await openPicture(bytes);
    // It is routed by its name alone.
    return '';
  },
  async pdf(bytes) {
    const { type } = await new PdfTypeClassifier().classify(bytes);
    if (type !== 'text') return '';
    return (await extractTextOnly(bytes, { maxPages: 1, maxChars: MAX_ROUTE_CHARS })).fullText;
  },
};

/** Answers the document type of a file without detecting anything in it. */
export async function detectRouteOnly(
  router: StrategyRouter,
  bytes: Uint8Array,
  fileName: string,
  overrideDocType?: DocumentType,
): Promise<RouteAnswer> {
  const startedAt = Date.now();
  const elapsed = () => Date.now() - startedAt;
  const kind = resolveInputDocumentKind(fileName);
  if (kind === 'unsupported') {
    const error = 'detect-route-only 仅支持 Word/WPS 文档、PDF、图片与 Markdown';
    return { success: false, error, processingTime: elapsed() };
  }
  try {
    const text = await ROUTE_TEXTS[kind](bytes, fileName);
    const { detection } = router.selectStrategy(text, fileName, overrideDocType);
    const route = buildMaterialRoute(detection, {
      fileName,
      overrideDocType,
      ...(kind === 'image' && { hint: 'screenshot' }),
    });
    return { success: true, route, processingTime: elapsed() };
  } catch (error) {
    const failure = { error: messageOf(error, 'route-only 检测失败'), errorCode: readErrorCode(error) };
    return { success: false, ...failure, processingTime: elapsed() };
  }
}

function readErrorCode(error: unknown): RouteErrorCode {
  const code = codeOf(error);
  if (code === 'ENCRYPTED' || code === 'PDF_ENCRYPTED') return 'FILE_ENCRYPTED';
  if (code === 'TEXT_EMPTY') return code;
  return error instanceof DocxCompatibilityError ? 'FILE_INVALID' : 'FILE_READ_FAILED';
}
