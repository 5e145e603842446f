import type { DocumentType } from '#main/engine/routing/document-type-router.ts';
import {
  buildMaterialRoute,
  type MaterialRoute,
  resolveInputDocumentKind,
} from '#main/engine/routing/material-route.ts';
import type { DesensitizationEngine } from './desensitization-engine.ts';
import { hasPipelineService, pipelineService } from './pipeline-services.ts';

export type RouteErrorCode = 'FILE_ENCRYPTED' | 'TEXT_EMPTY' | 'FILE_INVALID' | 'FILE_READ_FAILED';

export type RouteAnswer =
  | { success: true; route: MaterialRoute; processingTime: number }
  | { success: false; error: string; errorCode?: RouteErrorCode; processingTime: number };

export type RouteDetectionHost = Pick<DesensitizationEngine, 'whenReady' | 'router' | 'pdfClassifier'>;

type RouteFileKind = Exclude<ReturnType<typeof resolveInputDocumentKind>, 'unsupported'>;

/** The beginning of a document tells its type; only a Word file has to be read whole. */
const MAX_ROUTE_CHARS = 6000;
const UNREADABLE_ZIP = /end of central directory|is this a zip file|jszip|not a zip|invalid zip/i;

const TEXT_READERS: Record<
  RouteFileKind,
  (engine: RouteDetectionHost, bytes: Uint8Array, fileName: string) => string | Promise<string>
> = {
  docx: async (_engine, bytes) => {
    const { text } = await pipelineService('office').extractDocxText(bytes);
    return pipelineService('text').normalizeForMatch(text) ?? '';
  },
  pdf: async ({ pdfClassifier }, bytes) => {
    const { type } = await pdfClassifier.classify(bytes);
    if (type !== 'text') return '';
    const limits = { maxPages: 1, maxChars: MAX_ROUTE_CHARS };
    return (await pipelineService('pdf').extractTextOnly(bytes, limits)).fullText ?? '';
  },
  image: () => '',
  markdown: async (_engine, bytes, fileName) =>
    (await pipelineService('markdown').readScanText(fileName, bytes)).slice(0, MAX_ROUTE_CHARS),
};

/** Answers the document type of a file without detecting anything in it. */
export async function detectRouteOnly(
  engine: RouteDetectionHost,
  bytes: Uint8Array,
  fileName: string,
  overrideDocType?: DocumentType,
): Promise<RouteAnswer> {
  await engine.whenReady();
  const startedAt = Date.now();
  const elapsed = () => Date.now() - startedAt;
  const kind = resolveInputDocumentKind(fileName);
  if (kind === 'unsupported') {
    const error = 'detect-route-only 仅支持 Word/WPS 文档、PDF、图片与 Markdown';
    return { success: false, error, processingTime: elapsed() };
  }
  try {
    const text = await TEXT_READERS[kind](engine, bytes, fileName);
    const { detection } = engine.router.selectStrategy(text, fileName, overrideDocType);
    const route = buildMaterialRoute(detection, {
      fileName,
      overrideDocType,
      ...(kind === 'image' && { hint: 'screenshot' }),
    });
    return { success: true, route, processingTime: elapsed() };
  } catch (error) {
    return { success: false, ...describeReadError(error), processingTime: elapsed() };
  }
}

function describeReadError(error: unknown): { error: string; errorCode: RouteErrorCode } {
  const message = error instanceof Error ? error.message : 'route-only 检测失败';
  const isUnreadableZip = UNREADABLE_ZIP.test(message);
  return {
    error: isUnreadableZip ? '无法读取该 Word/WPS 文档：文件格式无效、扩展名不正确或内容已损坏。' : message,
    errorCode: readErrorCode(error, message, isUnreadableZip),
  };
}

function readErrorCode(error: unknown, message: string, isUnreadableZip: boolean): RouteErrorCode {
  const docxCode = hasPipelineService('office') && pipelineService('office').docxCompatibilityCode(error);
  if (docxCode) {
    if (docxCode === 'ENCRYPTED') return 'FILE_ENCRYPTED';
    return docxCode === 'TEXT_EMPTY' ? 'TEXT_EMPTY' : 'FILE_INVALID';
  }
  if (/password|encrypted/i.test(message)) return 'FILE_ENCRYPTED';
  return isUnreadableZip ? 'FILE_INVALID' : 'FILE_READ_FAILED';
}
