// Measures how far normalisation and assembly changed the text of a PDF. The figures go to the task metrics;
// detection doesn't depend on them.

import type { NORMALIZATION_CATEGORIES } from '#main/engine/diagnostic-counters.ts';
import type { OffsetSegment, PdfSourcePage } from '#shared/pdf/source-page.ts';
import { runCanonicalDocumentConformance } from './conformance.ts';
import { NORMALIZATION_SPEC_VERSION } from './contracts.ts';
import { INTERNAL_FILE_HASH, pdfBlockId, pdfPagesToSourceDocument } from './pdf/page-assembly.ts';
import { assemblePdfLayoutAware, normalizeSourceDocument } from './source-assembly.ts';
import { isCjk, isZeroWidth, normalizeText } from './text-normalisation.ts';

type NormalizationCategory = (typeof NORMALIZATION_CATEGORIES)[number];
type CategoryCounts = Partial<Record<NormalizationCategory, number>>;

interface DualRunPage {
  pageNumber: number;
  units: number;
  changed: number;
  categories: CategoryCounts;
  assemblyDelta: boolean;
  oldTextLength: number;
  newTextLength: number;
}

interface DualRunSample {
  unitId: string;
  pageNumber: number;
  categories: NormalizationCategory[];
  oldLength: number;
  newLength: number;
}

export interface NormalizationDualRunReport {
  specVersion: string;
  generatedAt: string;
  conformancePassed: boolean;
  pages: DualRunPage[];
  changedUnits: DualRunSample[];
  totals: {
    pages: number;
    units: number;
    unitsChanged: number;
    categories: CategoryCounts;
    assemblyDeltaPages: number;
    canonicalDeltaPages: number;
  };
}

const MAX_SAMPLES = 50;

/** Why normalisation dropped the raw characters [start, end). */
export function classifyNormalizationGap(text: string, start: number, end: number): NormalizationCategory {
  if (start <= 0 || end >= text.length) return 'r5-boundary-trim';
  const gap = text.slice(start, end);
  if (/^[\r\n]+$/.test(gap)) return 'r4-newline';
  if ([...gap].some(isZeroWidth)) return 'r1-zero-width';
  if (/^\s+$/.test(gap)) {
    return isCjk(characterBefore(text, start)) || isCjk(text.slice(end, end + 2))
      ? 'r3-cjk-space'
      : 'r2-collapse';
  }
  return 'other';
}

function characterBefore(text: string, offset: number): string {
  return [...text.slice(Math.max(0, offset - 2), offset)].at(-1) ?? '';
}

function changesOf(text: string, segments: readonly OffsetSegment[]): NormalizationCategory[] {
  const categories = new Set<NormalizationCategory>();
  let covered = 0;
  for (const { rawStart, rawEnd } of segments) {
    if (rawStart > covered) categories.add(classifyNormalizationGap(text, covered, rawStart));
    covered = rawEnd;
  }
  if (covered < text.length) categories.add(classifyNormalizationGap(text, covered, text.length));
  return [...categories];
}

function comparePage(page: PdfSourcePage, samples: DualRunSample[]): DualRunPage {
  const { pageNumber } = page;
  const categories: CategoryCounts = {};
  let units = 0;
  let changed = 0;
  for (const [blockIndex, block] of page.textBlocks.entries()) {
    if (!block.text) continue;
    units++;
    const normalized = normalizeText(block.text);
    const isChanged = normalized.text !== block.text;
    const found: NormalizationCategory[] = isChanged
      ? changesOf(block.text, normalized.segments)
      : ['identical'];
    for (const category of found) categories[category] = (categories[category] ?? 0) + 1;
    if (!isChanged) continue;
    changed++;
    if (samples.length < MAX_SAMPLES) {
      samples.push({
        unitId: pdfBlockId(pageNumber, block, blockIndex),
        pageNumber,
        categories: found,
        oldLength: block.text.length,
        newLength: normalized.text.length,
      });
    }
  }
  const assembled = assemblePdfLayoutAware(
    page.textBlocks
      .filter((block) => block.text)
      .map((block, index) => ({
        unitId: pdfBlockId(pageNumber, block, index),
        role: block.sourceRole ?? 'body',
        text: block.text,
        pageId: pageNumber,
        rect: block,
        textGroup: block.sourceGroup,
        cell: block.vectorTableCell,
      })),
  );
  return {
    pageNumber,
    units,
    changed,
    categories,
    assemblyDelta: assembled.text !== page.text,
    oldTextLength: page.text.length,
    newTextLength: assembled.text.length,
  };
}

function passesConformance(pages: readonly PdfSourcePage[]): boolean {
  try {
    const source = pdfPagesToSourceDocument({
      pages,
      fileName: 'dual-run-shadow.pdf',
      fileHash: INTERNAL_FILE_HASH,
    });
    const document = normalizeSourceDocument(source, { assemblyPolicy: 'pdf-layout-aware-v1' });
    return runCanonicalDocumentConformance(document).passed;
  } catch {
    return false;
  }
}

export function runNormalizationDualRunShadow(
  fusedPages: readonly PdfSourcePage[],
  finalPages?: readonly PdfSourcePage[],
): NormalizationDualRunReport {
  const changedUnits: DualRunSample[] = [];
  const pages = fusedPages.map((page) => comparePage(page, changedUnits));
  const categories: CategoryCounts = {};
  for (const page of pages) {
    for (const [category, count] of Object.entries(page.categories) as [NormalizationCategory, number][]) {
      categories[category] = (categories[category] ?? 0) + count;
    }
  }
  const sum = (count: (page: DualRunPage) => number): number =>
    pages.reduce((total, page) => total + count(page), 0);
  return {
    specVersion: NORMALIZATION_SPEC_VERSION,
    generatedAt: new Date().toISOString(),
    conformancePassed: passesConformance(fusedPages),
    pages,
    changedUnits,
    totals: {
      pages: pages.length,
      units: sum((page) => page.units),
      unitsChanged: sum((page) => page.changed),
      categories,
      assemblyDeltaPages: sum((page) => Number(page.assemblyDelta)),
      canonicalDeltaPages: (finalPages ?? []).filter(
        (page, index) => index < fusedPages.length && page.text !== fusedPages[index].text,
      ).length,
    },
  };
}
