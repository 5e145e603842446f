// A PDF is read in several passes, and each gives a canonical document of the pages it handled. Here they
// are combined page by page, compared, and the one that an export uses is picked.

import { clamp } from '#shared/numbers.ts';
import type {
  CanonicalDocumentSidecar,
  CanonicalSidecarPage,
  CanonicalSidecarUnit,
} from '#shared/pdf/canonical-sidecar.ts';
import { PDF_SOURCE_PIPELINE_VERSION } from '#shared/pdf/page-geometry.ts';
import type { PageWatermarkFingerprint } from '#shared/pdf/source-page.ts';
import { textCoverage } from '../text-coverage.ts';
import {
  canonicalPageNumbers,
  canonicalUnitPageNumber,
  isPdfCanonical,
  positivePage,
} from './canonical-pages.ts';

type Sidecar = CanonicalDocumentSidecar;
type MaybeSidecar = Sidecar | null | undefined;

export interface PageMergeOptions {
  /** Pages that the incoming document replaces whatever their scores. */
  replacePageNumbers?: Iterable<number>;
}

const PAGE_MERGE_CONTRACT = 'canonical-page-merge-0.1';
const PARTIAL_PAGES_WARNING = 'partial-pages-merged';
const DEFAULT_TEXT_COVERAGE = 0.98;
const LINE_SEPARATOR = '\n';
const PAGE_SEPARATOR = '\n\n';

const TABLE_CELL_SCORE = 100;
const FONT_SCORE = 5;
const ANCHOR_SCORE = 2;
const STRUCTURE_SCORE = 2;
const NATIVE_TEXT_SCORE = 2;
const PAGE_SCORE = 3;

function unitScore(unit: CanonicalSidecarUnit): number {
  const pdf = unit.structure?.pdf;
  const hasFont =
    (pdf?.fontSize != null && Number.isFinite(Number(pdf.fontSize))) ||
    typeof pdf?.fontName === 'string' ||
    typeof pdf?.isBold === 'boolean';
  return (
    1 +
    (pdf?.vectorTableCell ? TABLE_CELL_SCORE : 0) +
    (hasFont ? FONT_SCORE : 0) +
    (unit.anchors?.length > 0 ? ANCHOR_SCORE : 0) +
    (unit.structure && Object.keys(unit.structure).length > 0 ? STRUCTURE_SCORE : 0)
  );
}

export function canonicalDocumentRichness(document: MaybeSidecar): number {
  if (!document?.units?.length) return -1;
  const pages = document.pages?.length ?? 0;
  return document.units.reduce((score, unit) => score + unitScore(unit), PAGE_SCORE * pages);
}

/** What one document holds of one page. */
interface PageContent {
  units: CanonicalSidecarUnit[];
  record?: CanonicalSidecarPage;
  watermark?: PageWatermarkFingerprint;
}

function contentByPage(document: Sidecar): Map<number, PageContent> {
  const contents = new Map<number, PageContent>(
    canonicalPageNumbers(document).map((page) => [page, { units: [] }]),
  );
  for (const unit of document.units) contents.get(canonicalUnitPageNumber(unit))?.units.push(unit);
  for (const record of document.pages ?? []) {
    const content = contents.get(positivePage(record.pageNumber) ?? 0);
    if (content) content.record ??= record;
  }
  for (const watermark of document.watermarks?.pages ?? []) {
    const content = contents.get(positivePage(watermark.pageNumber) ?? 0);
    if (content) content.watermark ??= watermark;
  }
  return contents;
}

function pageScore({ units, record }: PageContent): number {
  return units.reduce(
    (score, unit) =>
      score + unitScore(unit) + (unit.quality?.source === 'native_text' ? NATIVE_TEXT_SCORE : 0),
    record ? PAGE_SCORE : 0,
  );
}

const isEmpty = (document: MaybeSidecar): boolean => !document?.units?.length && !document?.pages?.length;

function positivePages(pages: Iterable<number> | undefined): Set<number> {
  return new Set([...(pages ?? [])].map(positivePage).filter((page) => page !== undefined));
}

export function mergeCanonicalDocumentsByPage(
  base: MaybeSidecar,
  incoming: MaybeSidecar,
  options: PageMergeOptions = {},
): Sidecar | null {
  if (!base || isEmpty(base)) return incoming ?? null;
  if (!incoming || isEmpty(incoming)) return base;
  const richer = canonicalDocumentRichness(incoming) >= canonicalDocumentRichness(base) ? incoming : base;
  if (!isPdfCanonical(base) || !isPdfCanonical(incoming)) return richer;

  const replaced = positivePages(options.replacePageNumbers);
  const basePages = contentByPage(base);
  const incomingPages = contentByPage(incoming);
  const numbers = [...new Set([...basePages.keys(), ...incomingPages.keys()])].sort((a, b) => a - b);
  const chosen = numbers.map((page) => {
    const old = basePages.get(page);
    const fresh = incomingPages.get(page);
    const takesFresh =
      fresh && (!old || replaced.has(page) || fresh.watermark || pageScore(fresh) >= pageScore(old));
    const content = (takesFresh ? fresh : old) as PageContent;
    return { page, ...content, record: content.record ?? old?.record ?? fresh?.record };
  });

  const watermarks = chosen.flatMap(({ watermark }) => (watermark ? [watermark] : []));
  const { offsetMap: _staleMap, watermarks: _oldWatermarks, ...kept } = richer;
  const sourceVersion = incoming.extractionMeta?.pdfSourceVersion ?? base.extractionMeta?.pdfSourceVersion;
  const { pdfSourceVersion: _oldVersion, ...meta } = richer.extractionMeta;
  return {
    ...kept,
    fileName: incoming.fileName || base.fileName,
    fileType: mergedFileType(base, incoming),
    ...joinPages(chosen),
    pages: chosen.flatMap(({ record }) => (record ? [record] : [])),
    ...(watermarks.length > 0 && { watermarks: { version: 1, format: 'pdf', pages: watermarks } }),
    extractionMeta: {
      ...meta,
      builtAt: new Date().toISOString(),
      sourceContracts: distinct([
        ...(base.extractionMeta?.sourceContracts ?? []),
        ...(incoming.extractionMeta?.sourceContracts ?? []),
        PAGE_MERGE_CONTRACT,
      ]),
      ...(watermarks.length > 0 && sourceVersion && { pdfSourceVersion: sourceVersion }),
    },
    warnings: distinct([...(base.warnings ?? []), ...(incoming.warnings ?? []), PARTIAL_PAGES_WARNING]),
  };
}

const distinct = (values: string[]): string[] => [...new Set(values)];

function mergedFileType(base: Sidecar, incoming: Sidecar): string {
  const types = [base.fileType, incoming.fileType];
  return ['mixed', 'scanned_pdf'].find((type) => types.includes(type)) ?? 'pdf';
}

/** The records within the units are never changed in place, so that the old documents and the new one share them. */
function joinPages(
  pages: { page: number; units: CanonicalSidecarUnit[] }[],
): Pick<Sidecar, 'text' | 'normalizedText' | 'units'> {
  const units: CanonicalSidecarUnit[] = [];
  const texts: string[] = [];
  const normalizedTexts: string[] = [];
  let length = 0;
  let previous: CanonicalSidecarUnit | undefined;
  for (const { page, units: pageUnits } of pages) {
    if (pageUnits.length === 0) continue;
    if (previous) length += PAGE_SEPARATOR.length;
    const ordered = [...pageUnits].sort((a, b) => a.order - b.order || a.globalStart - b.globalStart);
    for (const original of ordered) {
      const globalEnd = length + original.text.length;
      const place = { order: units.length, pageNumber: page, globalStart: length, globalEnd };
      const unit = moveUnit(original, place, previous);
      units.push(unit);
      previous = unit;
      length = globalEnd + LINE_SEPARATOR.length;
    }
    length -= LINE_SEPARATOR.length;
    texts.push(ordered.map(({ text }) => text).join(LINE_SEPARATOR));
    normalizedTexts.push(
      ordered.map(({ text, normalizedText }) => normalizedText ?? text).join(LINE_SEPARATOR),
    );
  }
  return { text: texts.join(PAGE_SEPARATOR), normalizedText: normalizedTexts.join(PAGE_SEPARATOR), units };
}

/** The unit in its new place, behind another one that learns of it. */
function moveUnit(
  original: CanonicalSidecarUnit,
  place: Required<Pick<CanonicalSidecarUnit, 'order' | 'pageNumber' | 'globalStart' | 'globalEnd'>>,
  previous: CanonicalSidecarUnit | undefined,
): CanonicalSidecarUnit {
  const { prevUnitId: _previous, nextUnitId: _next, ...context } = original.context ?? {};
  if (previous?.context) previous.context.nextUnitId = original.unitId;
  return {
    ...original,
    ...place,
    anchors: (original.anchors ?? []).map((anchor) => ({
      ...anchor,
      pageNumber: place.pageNumber,
      ...(typeof anchor.start === 'number' && { start: place.globalStart }),
      ...(typeof anchor.end === 'number' && { end: place.globalEnd }),
    })),
    context: { ...context, ...(previous && { prevUnitId: previous.unitId }) },
  };
}

/** Pages whose text layer was analysed: recognised text must not replace them. */
export function protectedPages(document: MaybeSidecar): number[] {
  if (document?.extractionMeta?.pdfSourceVersion !== PDF_SOURCE_PIPELINE_VERSION) return [];
  return document.watermarks
    ? document.watermarks.pages.map((record) => record.pageNumber)
    : canonicalPageNumbers(document);
}

export function mergeAccumulatedPdfOcrCanonical(
  accumulated: MaybeSidecar,
  recognised: MaybeSidecar,
  options: PageMergeOptions & { protectedDocument?: MaybeSidecar } = {},
): Sidecar | null {
  const shielded = positivePages([
    ...protectedPages(accumulated),
    ...protectedPages(options.protectedDocument),
  ]);
  if (shielded.size === 0 || !recognised) {
    return mergeCanonicalDocumentsByPage(accumulated, recognised, options);
  }
  const open = new Set(canonicalPageNumbers(recognised).filter((page) => !shielded.has(page)));
  if (open.size === 0) return accumulated ?? null;
  const remaining = {
    ...recognised,
    units: recognised.units.filter((unit) => open.has(canonicalUnitPageNumber(unit))),
    pages: recognised.pages?.filter((record) => open.has(positivePage(record.pageNumber) ?? 0)),
  };
  return mergeCanonicalDocumentsByPage(accumulated, remaining, {
    replacePageNumbers: [...positivePages(options.replacePageNumbers)].filter((page) => open.has(page)),
  });
}

/** The share of an expected text that a document holds, from 0 to 1. */
export function canonicalTextCoverage(document: MaybeSidecar, expected: string): number {
  const units = [...(document?.units ?? [])].sort(
    (a, b) =>
      a.order - b.order ||
      canonicalUnitPageNumber(a) - canonicalUnitPageNumber(b) ||
      a.globalStart - b.globalStart,
  );
  return textCoverage(
    document?.text ?? '',
    units.map((unit) => unit.text),
    expected,
  );
}

export interface CanonicalCandidate<S> {
  document: MaybeSidecar;
  source: S;
}

export interface CanonicalSelection<S> {
  document: Sidecar | null;
  source: S | null;
  richness: number;
  textCoverage: number;
}

export function selectRichestCanonicalDocument<S>(
  candidates: readonly CanonicalCandidate<S>[],
  options: { sourceText?: string; minimumTextCoverage?: number } = {},
): CanonicalSelection<S> {
  const { sourceText } = options;
  const asked = Number(options.minimumTextCoverage ?? Number.NaN);
  const minimum = Number.isFinite(asked) ? clamp(asked, 0, 1) : DEFAULT_TEXT_COVERAGE;
  const rated = candidates.flatMap(({ document, source }) =>
    document
      ? [
          {
            document,
            source,
            richness: canonicalDocumentRichness(document),
            textCoverage: sourceText ? canonicalTextCoverage(document, sourceText) : 1,
          },
        ]
      : [],
  );
  const covering = rated.filter((candidate) => candidate.textCoverage >= minimum);
  const [winner] = (covering.length > 0 ? covering : rated).sort(
    (a, b) => b.richness - a.richness || b.textCoverage - a.textCoverage,
  );
  return winner ?? { document: null, source: null, richness: -1, textCoverage: 0 };
}
