// Which texts of a document its Markdown has to show.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { withoutRadicals } from '#shared/pdf/radicals.ts';
import { barPartsOf } from '../layout/block-texts.ts';
import { pageNumberNoiseUnitIds } from '../layout/page-number-noise.ts';
import { numberedItemOf } from '../layout/text-tests.ts';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import type { ReplacedSpans } from '../records/sanitization.ts';
import type { StructureLayoutBlock } from '../records/structure-layout.ts';

/** Or a piece of a unit, where its masks may have become others. */
export interface ExpectedUnit {
  /** In the document's list. */
  index: number;
  unitId: string;
  order: number;
  pageNumber: number;
  /** Its letters and digits. */
  text: string;
}

const NO_LETTERS = /[^\p{L}\p{N}]+/gu;
const LEADING_NUMBER = /^[\d\s]+/;

/** What is left of a text whatever its layout. */
export const structureForm = (text: string): string =>
  withoutRadicals(text).normalize('NFKC').toLowerCase().replace(NO_LETTERS, '');

/** In reading order. */
export function expectedUnitsOf(
  candidate: MarkdownRenderCandidate,
  document: CanonicalDocumentSidecar,
  layout: readonly StructureLayoutBlock[],
  unsureSpans: ReplacedSpans = new Map(),
): ExpectedUnit[] {
  const omitted = omittedPageNumbers(candidate, document);
  const renumbered = renumberedItems(candidate, document, layout);
  return document.units
    .flatMap((unit, index) => {
      const { unitId, order } = unit;
      const place = { index, unitId, order, pageNumber: canonicalUnitPageNumber(unit) };
      const [first, ...others] = textsBetween(unit.text, unsureSpans.get(unitId));
      const texts = [renumbered.has(unitId) ? withoutListNumber(first) : first, ...others];
      return texts.map((text): ExpectedUnit => ({ ...place, text: structureForm(text) }));
    })
    .filter(({ unitId, text }) => text !== '' && !omitted.has(unitId))
    .sort(inReadingOrder);
}

export const inReadingOrder = (a: ExpectedUnit, b: ExpectedUnit): number =>
  a.order - b.order || a.index - b.index;

function textsBetween(text: string, spans: readonly TextSpan[] = []): string[] {
  let next = 0;
  const texts = [...spans]
    .sort((a, b) => a.start - b.start)
    .map(({ start, end }) => {
      const before = text.slice(next, start);
      next = Math.max(next, end);
      return before;
    });
  return [...texts, text.slice(next)];
}

/** What a renderer says of itself counts only where the document agrees. */
function omittedPageNumbers(
  { omittedPageNumberUnitIds: claimed = [] }: MarkdownRenderCandidate,
  document: CanonicalDocumentSidecar,
): Set<string> {
  if (claimed.length === 0) return new Set();
  const noise = pageNumberNoiseUnitIds(document);
  return new Set(claimed.filter((unitId) => noise.has(unitId)));
}

/** "1、甲方" written as "1. 甲方": the number became a sign of the list. */
function renumberedItems(
  { listMarkerReserializedUnitIds: claimed = [] }: MarkdownRenderCandidate,
  { units }: CanonicalDocumentSidecar,
  layout: readonly StructureLayoutBlock[],
): Set<string> {
  if (claimed.length === 0) return new Set();
  const texts = new Map(units.map(({ unitId, text }) => [unitId, text]));
  const openers = layout.flatMap(({ kind, unitIds }) => {
    const parts = unitIds.map((unitId) => texts.get(unitId) ?? '');
    // "1. 电话 | 传真" is a row of a table to the layout, and an item to a converter.
    if (kind === 'table')
      return unitIds.filter((_, at) => barPartsOf(parts[at]) && numberedItemOf(parts[at]));
    return kind === 'list' && [parts[0] ?? '', parts.join('')].some(numberedItemOf) ? [unitIds[0]] : [];
  });
  const confirmed = new Set(openers);
  return new Set(claimed.filter((unitId) => confirmed.has(unitId)));
}

const withoutListNumber = (text: string): string =>
  numberedItemOf(text)?.rest ?? text.replace(LEADING_NUMBER, '');
