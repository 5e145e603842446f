// Takes the pages that the user deleted out of a PDF's text, and moves the matches of the other pages along, and what he
// left readable there.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import {
  matchBoxes,
  matchOffsets,
  matchPageNumbers,
  requireMatchPageNumber,
  singleMatchPageNumber,
  withMatchOffsets,
} from '#shared/geometry/mask-geometry.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';

const LABEL_LENGTH = 24;

interface PlacedUnit {
  unit: CanonicalSidecarUnit;
  page: number;
  isKept: boolean;
  /** In the text without the deleted pages. */
  newStart: number;
}

export interface RemainingPages {
  document: CanonicalDocumentSidecar;
  matches: PIIMatch[];
  keptMatches: PIIMatch[];
}

export function withoutDeletedPages(
  document: CanonicalDocumentSidecar | undefined,
  matches: readonly PIIMatch[],
  deletedPageNumbers: readonly number[],
  keptMatches: readonly PIIMatch[] = [],
): RemainingPages {
  if (!document?.units?.length) {
    throw unmapped('PDF 已删除页面，但 canonical 文档缺失，无法安全导出 Word 文档（.docx）或 Markdown 文档');
  }
  const deleted = new Set(deletedPageNumbers);
  const placed = placeUnits(document.units, deleted);
  const kept = placed.filter(({ isKept }) => isKept);
  if (kept.length === 0) {
    throw codedError('PDF_NO_REMAINING_PAGES', 'PDF 至少保留一页，不能导出全部页面均已删除的文档');
  }

  const text = kept.map(({ unit }) => unit.text).join('\n');
  const { normalizedText: _normalized, offsetMap: _offsets, ...rest } = document;
  return {
    document: {
      ...rest,
      text,
      units: kept.map(({ unit, newStart }, order) => ({
        ...unit,
        order,
        globalStart: newStart,
        globalEnd: newStart + unit.text.length,
        context: {
          ...unit.context,
          prevUnitId: kept[order - 1]?.unit.unitId,
          nextUnitId: kept[order + 1]?.unit.unitId,
        },
        anchors: (unit.anchors ?? []).map((anchor) => ({
          ...anchor,
          ...(anchor.rects && { rects: anchor.rects.map((rect) => ({ ...rect })) }),
        })),
      })),
      pages: document.pages?.filter(({ pageNumber }) => !deleted.has(pageNumber)),
      pdfRegionEvidence: document.pdfRegionEvidence?.filter(({ pageNumber }) => !deleted.has(pageNumber)),
      warnings: [...(document.warnings ?? []), `deleted-pages:${deletedPageNumbers.join(',')}`],
    },
    matches: matches.flatMap((match) => moveMatch(match, placed, deleted) ?? []),
    keptMatches: keptMatches.flatMap((match) => moveKept(match, placed, deleted, text) ?? []),
  };
}

function unmapped(message: string): Error {
  return codedError('PDF_TEXT_PAGE_MAPPING_REQUIRED', message);
}

function placeUnits(units: readonly CanonicalSidecarUnit[], deleted: ReadonlySet<number>): PlacedUnit[] {
  let length = 0;
  return [...units]
    .sort((a, b) => a.globalStart - b.globalStart || a.order - b.order)
    .map((unit) => {
      const page = singleMatchPageNumber(unit);
      if (page === undefined) {
        const id = unit.unitId || '(unknown)';
        throw unmapped(`PDF canonical 单元 ${id} 缺少可靠原始页码，无法安全删页导出`);
      }
      const isKept = !deleted.has(page);
      const newStart = length;
      if (isKept) length += unit.text.length + 1;
      return { unit, page, isKept, newStart };
    });
}

/** The match as it stands in the new text: what is left of one that ran over the end of its page. */
function moveMatch(
  match: PIIMatch,
  units: readonly PlacedUnit[],
  deleted: ReadonlySet<number>,
): PIIMatch | undefined {
  const pages = matchPageNumbers(match);
  const remaining = pages.filter((page) => !deleted.has(page));
  if (pages.length > 0 && remaining.length === 0) return undefined;

  const span = matchOffsets(match);
  const covered = span ? unitsWithin(units, span.start, span.end) : [];
  if (pages.length === 0 && covered.length === 0) {
    const label = (match.original || match.text || '').slice(0, LABEL_LENGTH);
    throw unmapped(`敏感项“${label}”缺少可靠页码映射，无法安全删页导出`);
  }
  const kept = covered.filter(({ isKept }) => isKept);
  if (pages.length === 0 && kept.length === 0) return undefined;
  const onKeptPages = remaining.length < pages.length ? withBoxesOnPages(match, remaining) : match;
  // A span that was counted in another text doesn't agree with the page.
  const isOwn = pages.length === 0 || kept.some(({ page }) => pages.includes(page));
  if (!span || kept.length === 0 || !isOwn) return onKeptPages;
  const first = kept[0];
  const last = kept.at(-1)!;
  const start = first.newStart + Math.max(0, span.start - first.unit.globalStart);
  const end = last.newStart + Math.min(last.unit.text.length, span.end - last.unit.globalStart);
  const moved = withMatchOffsets(onKeptPages, start, Math.max(start, end));
  // It keeps its whole text, by which the copy is searched for places without a mark.
  return kept.length < covered.length ? { ...moved, meta: { ...moved.meta, isCutOff: true } } : moved;
}

/** A deleted page permits nothing on the others, nor does the part of a text that stood on it. */
function moveKept(
  match: PIIMatch,
  units: readonly PlacedUnit[],
  deleted: ReadonlySet<number>,
  text: string,
): PIIMatch | undefined {
  const span = matchOffsets(match);
  const hasPage =
    matchPageNumbers(match).length > 0 || (span && unitsWithin(units, span.start, span.end).length > 0);
  // One from nowhere is no reason to refuse the export: it masks nothing.
  const moved = hasPage ? moveMatch(match, units, deleted) : match;
  const rest = moved && matchOffsets(moved);
  if (!span || !rest || rest.end - rest.start === span.end - span.start) return moved;
  return { ...moved, original: text.slice(rest.start, rest.end), meta: {} };
}

function withBoxesOnPages(match: PIIMatch, pages: readonly number[]): PIIMatch {
  const [pageNumber] = pages;
  const bboxes = matchBoxes(match).filter((box) => pages.includes(requireMatchPageNumber(box, match)));
  const { bbox: _box, bboxes: _boxes, ...fields } = match;
  return { ...fields, pageNumber, meta: { ...match.meta, pageNumber, bbox: bboxes[0], bboxes } };
}

/** The units are in the order of the text, so the first one is found by halving. */
function unitsWithin(units: readonly PlacedUnit[], start: number, end: number): PlacedUnit[] {
  let low = 0;
  let high = units.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (units[middle].unit.globalEnd <= start) low = middle + 1;
    else high = middle;
  }
  const found: PlacedUnit[] = [];
  for (let index = low; index < units.length && units[index].unit.globalStart < end; index += 1) {
    if (units[index].unit.globalEnd > start) found.push(units[index]);
  }
  return found;
}
