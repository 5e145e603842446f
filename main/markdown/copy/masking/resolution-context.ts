// What is known of a document before its reviewed texts are looked for, gathered once for all of them.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { OperationAnchor } from '../records/sanitization.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { compactCompareText } from '../text-forms.ts';
import { locateCanonicalUnits, sourceSpanFinder, type UnitSourceRanges } from './source-ranges.ts';
import { searchUnits, type UnitSearch } from './unit-search.ts';

/** One place of a reviewed text; a text that runs over several units has an anchor in each. */
export interface OperationOccurrence {
  operation: ReviewedOperation;
  anchors: OperationAnchor[];
  /** One of several equal places, all of which are masked. */
  overRedacted: boolean;
  /** More of what another occurrence of the operation begins, and has the mask of. */
  isFurther?: true;
}

/** One of these is always given. */
export interface Resolution {
  occurrences?: OperationOccurrence[];
  /** Why it has no place. */
  reason?: string;
  /** The text is nowhere in the document. */
  notPresent?: true;
  /** Boxes that cover no text. */
  visualOnly?: true;
}

export interface ResolutionContext {
  units: readonly CanonicalSidecarUnit[];
  unitsByPage: ReadonlyMap<number, CanonicalSidecarUnit[]>;
  sourceText: string;
  foldedSource(): string;
  sourceRanges: UnitSourceRanges;
  unitsAt: ReturnType<typeof sourceSpanFinder>;
  rankOf(operation: ReviewedOperation): OperationRank;
  document: UnitSearch;
  searchPage(pageNumber: number | undefined): UnitSearch | undefined;
  /** Takes all places of a text that can't be told apart. */
  isConservative: boolean;
}

/** The place of an operation among those of the same text and page. */
interface OperationRank {
  rank: number;
  count: number;
}

/** A single character stands in too many places to be looked for in the whole document. */
const MIN_DOCUMENT_FORM = 2;

export function orderUnits(units: readonly CanonicalSidecarUnit[]): CanonicalSidecarUnit[] {
  return [...units].sort(
    (a, b) => a.order - b.order || canonicalUnitPageNumber(a) - canonicalUnitPageNumber(b),
  );
}

/** @param units In reading order. */
export function buildResolutionContext(
  units: readonly CanonicalSidecarUnit[],
  sourceText: string,
  operations: readonly ReviewedOperation[],
  isConservative: boolean,
): ResolutionContext {
  const unitsByPage = groupBy(units, canonicalUnitPageNumber);
  const sourceRanges = locateCanonicalUnits(units, sourceText);
  const formsByPage = groupBy(operations, ({ pageNumber }) => pageNumber);
  const formsOf = (some: readonly ReviewedOperation[]) => [
    ...new Set(some.map(({ original }) => compactCompareText(original))),
  ];
  const longForms = formsOf(operations).filter((form) => form.length >= MIN_DOCUMENT_FORM);
  const pages = new Map<number, UnitSearch>();
  let foldedSource: string | undefined;
  return {
    units,
    unitsByPage,
    sourceText,
    foldedSource() {
      foldedSource ??= compactCompareText(sourceText);
      return foldedSource;
    },
    sourceRanges,
    unitsAt: sourceSpanFinder(sourceRanges, sourceText),
    rankOf: operationRanks(operations),
    document: searchUnits(units, longForms, 'document-text', sourceRanges),
    searchPage(pageNumber) {
      const onPage = pageNumber !== undefined && unitsByPage.get(pageNumber);
      if (!onPage) return undefined;
      const known =
        pages.get(pageNumber) ??
        searchUnits(onPage, formsOf(formsByPage.get(pageNumber) ?? []), 'page-text', sourceRanges);
      pages.set(pageNumber, known);
      return known;
    },
    isConservative,
  };
}

function operationRanks(
  operations: readonly ReviewedOperation[],
): (operation: ReviewedOperation) => OperationRank {
  const ranks = new Map<ReviewedOperation, OperationRank>();
  const groups = groupBy(
    operations,
    ({ original, pageNumber }) => `${compactCompareText(original)}\0${pageNumber ?? ''}`,
  );
  for (const group of groups.values()) {
    const bySource = [...group].sort(
      (a, b) =>
        (a.sourceStart ?? Number.MAX_SAFE_INTEGER) - (b.sourceStart ?? Number.MAX_SAFE_INTEGER) ||
        a.occurrenceOrder - b.occurrenceOrder,
    );
    for (const [rank, operation] of bySource.entries()) ranks.set(operation, { rank, count: group.length });
  }
  return (operation) => ranks.get(operation) ?? { rank: 0, count: 1 };
}
