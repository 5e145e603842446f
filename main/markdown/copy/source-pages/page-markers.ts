// Marks where each page of the source begins, so that whoever is asked about the copy can cite pages. A number that
// can't be proved is never written.
import { canonicalPageNumbers } from '#main/canonical/sidecar/canonical-pages.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import type { MarkdownPageSpan } from '../records/render-candidate.ts';
import { isVerifiablePageLabel } from './page-text.ts';

export const SOURCE_PAGE_NOTICE = [
  '【页码与引用说明】',
  '“原文第 N 页”为来源定位标记，不属于正文；PDF 按原文件的顺序页定位，Office 文档使用能可靠对应正文的原有页码。',
  '分页不表示段落、条款或表格结束。回答时请引用支持结论的具体页码；依据跨页时列出相关页码。',
  '未标明可靠页码的内容，请勿推测或编造页码。“系统定位说明”为转换时添加的说明，不属于原文。',
].join('\n');

const UNLABELLED = '【系统定位说明：以下内容无可核验的原文页码】';
const WITHOUT_TEXT = '【系统定位说明：本页未提取到可导出的正文，请回原文件核对。】';

interface SourcePagesReport {
  status: 'preserved' | 'partial' | 'unavailable';
  labeledPages: number;
  message: string;
  reasonCode?: UnavailableReason;
}

type UnavailableReason =
  | 'no-verifiable-labels'
  | 'office-body-unverified'
  | 'office-no-page-fields'
  | 'office-pagination-unavailable'
  | 'source-provenance-unavailable'
  | 'page-spans-unavailable'
  | 'page-spans-invalid';

export interface MarkedMarkdown {
  markdown: string;
  report: SourcePagesReport;
}

export function addSourcePageMarkers(
  markdown: string,
  pageSpans: readonly MarkdownPageSpan[],
  request: MarkdownExportRequest,
): MarkedMarkdown {
  const spans = [...pageSpans].sort((a, b) => a.start - b.start);
  const reason =
    labelProblem(request) ??
    provenanceProblem(request) ??
    (spans.length === 0 ? 'page-spans-unavailable' : undefined) ??
    (areSound(spans, markdown) ? undefined : 'page-spans-invalid');
  if (reason) return withoutMarkers(markdown, reason);

  const labels = pageLabels(spans, request);
  const labeledPages = [...labels.values()].filter(isVerifiablePageLabel).length;
  if (labeledPages === 0) return withoutMarkers(markdown, 'no-verifiable-labels');
  const textOfPage = new Map(
    spans.map(({ pageNumber, start, end }) => [pageNumber, markdown.slice(start, end).trim()]),
  );
  const repeated = repeatedLabels(labels.values());
  const pages = [...labels].flatMap(([pageNumber, label]) => [
    ...markersOf(pageNumber, label, repeated),
    textOfPage.get(pageNumber) ?? WITHOUT_TEXT,
  ]);
  const isPartial = labeledPages < labels.size;
  return {
    markdown: `${[SOURCE_PAGE_NOTICE, ...pages].join('\n\n').trimEnd()}\n`,
    report: {
      status: isPartial ? 'partial' : 'preserved',
      labeledPages,
      message: isPartial
        ? `已保留 ${labeledPages} 页原文页码；其余内容已标明无可核验页码。`
        : `已保留 ${labeledPages} 页原文页码，可供 AI 引用和回查。`,
    },
  };
}

function withoutMarkers(markdown: string, reasonCode: UnavailableReason): MarkedMarkdown {
  const message = '未能保留可核验的原文页码，未生成推算页码。';
  return { markdown, report: { status: 'unavailable', labeledPages: 0, message, reasonCode } };
}

function labelProblem(request: MarkdownExportRequest): UnavailableReason | undefined {
  const { sourceKind, sourcePageLabels, officeSourcePages } = request;
  if (sourceKind !== 'docx' || sourcePageLabels?.length) return undefined;
  if (!officeSourcePages) return 'office-pagination-unavailable';
  if (officeSourcePages.length === 0) return 'office-no-page-fields';
  return officeSourcePages.every(({ label }) => label === null)
    ? 'no-verifiable-labels'
    : 'office-body-unverified';
}

function provenanceProblem(request: MarkdownExportRequest): UnavailableReason | undefined {
  const { canonicalDocument, sourceKind } = request;
  const isKnown =
    hasProvenance(canonicalDocument) &&
    (!sourceKind.endsWith('-pdf') || canonicalDocument.units.every(isBlankOrOnPage));
  return isKnown ? undefined : 'source-provenance-unavailable';
}

function hasProvenance(document: CanonicalDocumentSidecar | undefined): document is CanonicalDocumentSidecar {
  if (!document?.units.length) return false;
  const contracts: unknown = document.extractionMeta?.sourceContracts;
  return Array.isArray(contracts) && !contracts.includes('markdown-export-fallback');
}

function isBlankOrOnPage({ text, pageNumber, anchors }: CanonicalSidecarUnit): boolean {
  if (text.trim() === '') return true;
  return isPageNumber(pageNumber ?? anchors?.find((anchor) => anchor.pageNumber !== undefined)?.pageNumber);
}

function isPageNumber(value: unknown): boolean {
  return Number.isInteger(value) && (value as number) > 0;
}

/** Every page once, in the order of the text, with nothing between them. */
function areSound(spans: readonly MarkdownPageSpan[], markdown: string): boolean {
  const seen = new Set<number>();
  let cursor = 0;
  for (const { pageNumber, start, end } of spans) {
    const isPlaced = Number.isInteger(start) && Number.isInteger(end) && start >= cursor && end > start;
    if (!isPlaced || end > markdown.length || !isPageNumber(pageNumber) || seen.has(pageNumber)) return false;
    if (markdown.slice(cursor, start).trim() !== '') return false;
    seen.add(pageNumber);
    cursor = end;
  }
  return markdown.slice(cursor).trim() === '';
}

/** In page order: the pages of the Markdown and those of the source that gave none. */
function pageLabels(
  spans: readonly MarkdownPageSpan[],
  { sourceKind, canonicalDocument, sourcePageLabels = [] }: MarkdownExportRequest,
): Map<number, string | null> {
  const labelOfPage = new Map(sourcePageLabels.map(({ pageNumber, label }) => [pageNumber, label]));
  const pages = new Set([
    ...spans.map(({ pageNumber }) => pageNumber),
    ...canonicalPageNumbers(canonicalDocument),
  ]);
  return new Map(
    [...pages]
      .sort((a, b) => a - b)
      .map((page) => [page, sourceKind === 'docx' ? (labelOfPage.get(page) ?? null) : String(page)]),
  );
}

function repeatedLabels(labels: Iterable<string | null>): ReadonlySet<string | null> {
  const seen = new Set<string | null>();
  return new Set([...labels].filter((label) => seen.size === seen.add(label).size));
}

function markersOf(pageNumber: number, label: string | null, repeated: ReadonlySet<string | null>): string[] {
  if (!isVerifiablePageLabel(label)) return [UNLABELLED];
  const marker = `-----------原文第 ${label} 页------------`;
  const order = `【系统定位说明：此处对应原文件顺序第 ${pageNumber} 页；原文存在重复页码，请同时注明顺序页。】`;
  return repeated.has(label) ? [marker, order] : [marker];
}
