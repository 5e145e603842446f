// Which units of a document a Markdown text lacks. It may show them in another order than the document lists them, so
// there are several ways to look; the one that misses least is right.

import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { layoutItemsFromUnits } from '../layout/layout-items.ts';
import { groupLayoutRows } from '../layout/layout-rows.ts';
import { buildSensitiveBoundaryIndex } from '../layout/sensitive-boundary.ts';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import { blockCoverageMissing } from './block-coverage.ts';
import { type ExpectedUnit, structureForm } from './expected-units.ts';
import { readMarkdown } from './verification-text.ts';

/** The texts of a candidate, letters and digits only. */
interface CandidateTexts {
  /** For units of other pages. */
  whole: string;
  pages: ReadonlyMap<number, string>;
}

export interface MissingUnits {
  missing: ExpectedUnit[];
  /** What the look at each block found, where there are blocks. */
  missingInBlocks?: ExpectedUnit[];
}

export function findMissingUnits(
  candidate: MarkdownRenderCandidate,
  document: CanonicalDocumentSidecar,
  units: readonly ExpectedUnit[],
): MissingUnits {
  const reading = readMarkdown(candidate);
  const pages = new Map(
    candidate.pageSpans.map(({ pageNumber, start, end }) => [
      pageNumber,
      structureForm(reading.textBetween(start, end)),
    ]),
  );
  const hasAllPages = units.every(({ pageNumber }) => pages.has(pageNumber));
  const texts: CandidateTexts = { whole: hasAllPages ? '' : structureForm(reading.text), pages };
  let missing = missingInOrder(units, texts);
  const take = (found: ExpectedUnit[]) => {
    if (found.length < missing.length) missing = found;
  };
  if (missing.length > 0 && hasPlaces(document)) take(missingInOrder(inVisualOrder(units, document), texts));
  if (missing.length > 0 && texts.pages.size > 0) take(resolveMissingByCharacters(units, texts.pages));
  const missingInBlocks = blockCoverageMissing(candidate, units);
  if (missingInBlocks) take(missingInBlocks);
  return { missing, missingInBlocks };
}

function missingInOrder(units: readonly ExpectedUnit[], { whole, pages }: CandidateTexts): ExpectedUnit[] {
  const cursors = new Map<number | undefined, number>();
  return units.filter(({ pageNumber, text }) => {
    const page = pages.has(pageNumber) ? pageNumber : undefined;
    const at = (pages.get(pageNumber) ?? whole).indexOf(text, cursors.get(page));
    if (at >= 0) cursors.set(page, at + text.length);
    return at < 0;
  });
}

const hasPlaces = ({ units }: CanonicalDocumentSidecar) =>
  units.some(({ anchors }) => anchors.some(({ rects }) => rects?.length));

/** Line by line, from left to right. */
function inVisualOrder(units: readonly ExpectedUnit[], document: CanonicalDocumentSidecar): ExpectedUnit[] {
  const rows = groupLayoutRows(layoutItemsFromUnits(document), buildSensitiveBoundaryIndex([]));
  rows.sort((a, b) => a.pageNumber - b.pageNumber || a.y - b.y || a.order - b.order);
  const places = new Map(rows.flatMap(({ items }) => items).map(({ unitId }, place) => [unitId, place]));
  const placeOf = ({ unitId, order }: ExpectedUnit) => places.get(unitId) ?? order;
  return [...units].sort((a, b) => placeOf(a) - placeOf(b));
}

/** Whatever the order: a page needs each text as often as the document has it, and enough characters for all. */
function resolveMissingByCharacters(
  units: readonly ExpectedUnit[],
  pages: ReadonlyMap<number, string>,
): ExpectedUnit[] {
  return [...groupBy(units, ({ pageNumber }) => pageNumber)].flatMap(([pageNumber, ofPage]) =>
    missingOnPage(ofPage, pages.get(pageNumber) ?? ''),
  );
}

function missingOnPage(units: readonly ExpectedUnit[], pageText: string): ExpectedUnit[] {
  const missing = new Set(
    [...groupBy(units, ({ text }) => text)].flatMap(([text, equals]) =>
      equals.slice(countUpTo(equals.length, text, pageText)),
    ),
  );
  const lacking = new Map<string, number>();
  const change = (text: string, by: number) => {
    for (const character of text) lacking.set(character, (lacking.get(character) ?? 0) + by);
  };
  for (const unit of units) if (!missing.has(unit)) change(unit.text, 1);
  change(pageText, -1);
  for (const unit of units) {
    if (missing.has(unit) || ![...unit.text].some((character) => lacking.get(character)! > 0)) continue;
    missing.add(unit);
    change(unit.text, -1);
  }
  return [...missing];
}

function countUpTo(most: number, text: string, pageText: string): number {
  let count = 0;
  for (
    let at = pageText.indexOf(text);
    at >= 0 && count < most;
    at = pageText.indexOf(text, at + text.length)
  ) {
    count++;
  }
  return count;
}
