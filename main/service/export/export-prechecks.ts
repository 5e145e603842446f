// What stops an export before a wrong file is written.

import type {
  DesensitizationApplyRequest,
  MarkdownExportReport,
  ReviewInputSnapshot,
} from '#bridge/contract/export.ts';
import { sha256 } from '#main/base/sha256.ts';
import { maskPdfText } from '#main/markdown/copy/exporter/masked-text.ts';
import { normalizeReviewedMatchCoordinates } from '#main/markdown/copy/review/match-coordinates.ts';
import { createMarkdownDiagnosticId } from '#main/markdown/markdown-commit.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import type { CanonicalDocumentSidecar, PdfRegionEvidence } from '#shared/pdf/canonical-sidecar.ts';
import { mergePdfRegionEvidence } from '#shared/pdf/region-amount-evidence.ts';
import { normalizeRegionAmount, sharedRegionShare } from '#shared/pdf/region-amount-rules.ts';
import { isRejectedEntity, isUserSource } from '#shared/workspace/finding-origin.ts';

const SHA256_HEX = /^[0-9a-f]{64}$/;
/** The share of the larger box from which two boxes show the same amount. */
const SAME_AMOUNT_SHARE = 0.8;

type Sha256 = (data: string | Uint8Array) => string;

// The review that a Markdown export rests on

interface ReviewInputs {
  sourceRefId?: string;
  documentText?: string;
  canonicalDocument?: unknown;
  pageRotations?: unknown;
  deletedPageNumbers?: unknown;
}

function staleReview(message: string): Error {
  const markdownReport: MarkdownExportReport = {
    status: 'failed',
    issueCode: 'MD-E108',
    diagnosticId: createMarkdownDiagnosticId(),
    title: '审查资料需要重新确认',
    message: '本次导出资料与审查版本不一致。审查进度已保留，请返回审查后重新导出。',
  };
  return codedError('MARKDOWN_REVIEW_STALE', message, { markdownReport });
}

function assertReviewSnapshotCurrent(
  snapshot: ReviewInputSnapshot,
  inputs: ReviewInputs,
  hash: Sha256 = sha256,
): void {
  const current: ReviewInputSnapshot = {
    version: 1,
    sourceRefId: inputs.sourceRefId ?? '',
    textSha256: hash(inputs.documentText ?? ''),
    canonicalSha256: hash(JSON.stringify(inputs.canonicalDocument ?? null)),
    scopeSha256: hash(JSON.stringify([inputs.pageRotations ?? null, inputs.deletedPageNumbers ?? []])),
  };
  const isCurrent = (Object.keys(current) as (keyof ReviewInputSnapshot)[]).every(
    (field) => snapshot[field] === current[field],
  );
  if (!isCurrent) throw staleReview('审查内容与本次导出资料不一致，请返回审查后重新导出。');
}

function assertReviewedSource(
  reviewSource: NonNullable<CanonicalDocumentSidecar['reviewSource']>,
  sourceBytes: Uint8Array,
): void {
  const { version, sourceSha256 } = reviewSource;
  const isSame = version === 1 && SHA256_HEX.test(sourceSha256) && sourceSha256 === sha256(sourceBytes);
  if (!isSame) throw staleReview('源文件与已保存审查资料不一致，请重新识别并审查。');
}

export function hasReviewToCheck(request: DesensitizationApplyRequest): boolean {
  return !!request.reviewSnapshot || !!request.reviewCanonicalDocument?.reviewSource;
}

/** Takes the request as it came: the page took its fingerprints of just these values. */
export function assertReviewCurrent(request: DesensitizationApplyRequest, sourceBytes: Uint8Array): void {
  const { reviewCanonicalDocument, reviewSnapshot } = request;
  const reviewSource = reviewCanonicalDocument?.reviewSource;
  if (reviewSource) assertReviewedSource(reviewSource, sourceBytes);
  if (!reviewSnapshot) return;
  assertReviewSnapshotCurrent(reviewSnapshot, {
    sourceRefId: request.sourceRef?.id,
    documentText: request.reviewDocumentText,
    canonicalDocument: reviewCanonicalDocument,
    pageRotations: request.pageRotations,
    deletedPageNumbers: request.deletedPageNumbers,
  });
}

// The text of a PDF that leaves as text

export function regionEvidenceOf(matches: readonly PIIMatch[]): PdfRegionEvidence[] {
  return matches.flatMap(({ meta }) => meta?.regionAmountEvidence ?? []);
}

/** The masked text, once every match is known to have its place in it. */
export function assertPdfTextAnchors(
  originalText: string,
  canonicalDocument: CanonicalDocumentSidecar | undefined,
  matches: readonly PIIMatch[],
): string {
  const document = mergePdfRegionEvidence(canonicalDocument, regionEvidenceOf(matches));
  if (!document) {
    throw new Error('PDF_TEXT_ANCHOR_REQUIRED: 无法获得 PDF 原文位置，请重新识别后导出。');
  }
  const text = document.text || originalText;
  const accepted = withoutRepeatedAmounts(matches.filter(isAccepted));
  const kept = normalizeReviewedMatchCoordinates(accepted, text, document);
  const { sanitization, text: maskedText } = maskPdfText(text, document, kept);
  if (sanitization.complete) return maskedText;

  const unresolved = new Set(
    sanitization.ledger.entries.flatMap(({ status, operationIds }) =>
      status === 'unresolved' ? operationIds : [],
    ),
  );
  const pages = sanitization.operations
    .filter(({ operationId, pageNumber }) => unresolved.has(operationId) && pageNumber !== undefined)
    .map(({ pageNumber }) => pageNumber!);
  const shown = [...new Set(pages)].sort((a, b) => a - b).join('、');
  throw new Error(
    shown
      ? `PDF_TEXT_ANCHOR_REQUIRED: 第 ${shown} 页的手章遮挡无法定位文字，请调整框选后重试。`
      : 'PDF_TEXT_ANCHOR_REQUIRED: 部分标注无法精确定位原文，请重新框选补录后导出。',
  );
}

function isAccepted(match: PIIMatch): boolean {
  const { deleted, rejected } = match as { deleted?: unknown; rejected?: unknown };
  return !deleted && !rejected && !isRejectedEntity(match);
}

/** The same amount may have been found in the text and again in a region that the user selected. */
function withoutRepeatedAmounts(matches: readonly PIIMatch[]): PIIMatch[] {
  const seen = new Map<string, PIIMatch[]>();
  return matches.filter((match) => {
    const key = `${match.type} ${normalizeRegionAmount(match.original || match.text || '')}`;
    const earlier = seen.get(key) ?? [];
    seen.set(key, earlier);
    const isRepeated = earlier.some((other) => showSamePlace(other, match));
    earlier.push(match);
    return !isRepeated;
  });
}

function amountBoxes(match: PIIMatch): PageBox[] {
  const region = match.meta?.regionAmountSourceBbox;
  return region ? [region] : [...matchBoxes(match)];
}

function showSamePlace(first: PIIMatch, second: PIIMatch): boolean {
  const sizes = [first, second].map(({ meta }) => ({
    width: Number(meta?.ocrImageWidth),
    height: Number(meta?.ocrImageHeight),
  }));
  const isComparable = sizes.every(({ width, height }) => width > 0 && height > 0);
  const placesOf = (match: PIIMatch, size: { width: number; height: number }) =>
    amountBoxes(match)
      .filter((box): box is PageBox => isValidRect(box))
      .map((box) => ({
        page: box.pageNumber ?? match.pageNumber ?? 1,
        x: isComparable ? box.x / size.width : box.x,
        y: isComparable ? box.y / size.height : box.y,
        width: isComparable ? box.width / size.width : box.width,
        height: isComparable ? box.height / size.height : box.height,
      }));
  const others = placesOf(second, sizes[1]);
  return placesOf(first, sizes[0]).some((box) =>
    others.some((other) => other.page === box.page && sharedRegionShare(box, other) >= SAME_AMOUNT_SHARE),
  );
}

// Matches without a place on the page

/** Found by the detectors, but nobody knows where: masking would leave them readable. */
function unlocatedAutomaticMatches(matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.filter(({ meta, bbox, bboxes }) => {
    if (meta?.anchorStatus !== 'missing') return false;
    const isManual =
      meta.userAdjusted === true ||
      meta.rangeAdjusted === true ||
      meta.manual === true ||
      isUserSource(meta.operationSource);
    const boxes = [meta.bbox, bbox, ...(meta.bboxes ?? []), ...(bboxes ?? [])];
    return !isManual && !boxes.some((box) => box && box.width > 0 && box.height > 0);
  });
}

export function assertAllEntitiesLocated(matches: readonly PIIMatch[], label: string): void {
  const { length } = unlocatedAutomaticMatches(matches);
  if (length === 0) return;
  throw codedError(
    'UNLOCATED_ENTITIES_BLOCK_EXPORT',
    `${label}：有 ${length} 个实体未定位（缺少有效坐标），已停止导出。请在审查页手动框选或取消对应项后再导出。`,
  );
}
