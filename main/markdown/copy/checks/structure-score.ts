// How much of a document a Markdown text keeps: its texts, which the gate wants to the last one, and its headings,
// tables and lists, by which the better of two candidates is chosen.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { plainTextOf } from '#main/markdown/syntax-tree.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { isFiniteNumber } from '#shared/unknown-values.ts';
import { buildCanonicalStructureLayout } from '../layout/structure-layout.ts';
import { startsList } from '../layout/text-tests.ts';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import type { ReplacedSpans } from '../records/sanitization.ts';
import type { StructureLayoutBlock } from '../records/structure-layout.ts';
import { compactMatchText } from '../text-forms.ts';
import { expectedUnitsOf } from './expected-units.ts';
import { findMissingUnits } from './missing-units.ts';
import { penaltiesOf } from './structure-penalties.ts';
import { nodesOf } from './syntax-nodes.ts';
import { readMarkdown } from './verification-text.ts';

export interface MarkdownStructureScore {
  /** Higher is better; can be negative. */
  score: number;
  unitCoverage: number;
  expectedHeadingCount: number;
  matchedHeadingCount: number;
  expectedTableCount: number;
  actualTableCount: number;
  expectedListCount: number;
  actualListCount: number;
  headingCoverage: number;
  tableCoverage: number;
  listCoverage: number;
  /** "hard-wrap-pairs:3" */
  penalties: string[];
  /** In the document's list of units. */
  missingUnitIndexes: number[];
  /** The same by what each block shows, where that can be told. */
  missingBlockUnitIndexes?: number[];
}

interface Structure {
  headings: string[];
  tableCount: number;
  listCount: number;
}

const CONTENT_POINTS = 60;
const HEADING_POINTS = 24;
const TABLE_POINTS = 12;
const LIST_POINTS = 6;
const TITLE_POINTS = 5;
/** "# 合同", "**合同**" */
const TITLE = /^(?:#{1,2}\s|\*\*.+\*\*)/;
const HEADING_SIGNS = /[*_#>|`]/g;

/** @param unsureSpans What the Markdown may lack of the document's units: masks that it writes in another way. */
export function scoreMarkdownStructure(
  candidate: MarkdownRenderCandidate,
  document: CanonicalDocumentSidecar,
  layout: readonly StructureLayoutBlock[] = buildCanonicalStructureLayout(document),
  unsureSpans?: ReplacedSpans,
): MarkdownStructureScore {
  const actual = actualStructure(candidate);
  const expected = expectedStructure(document, layout);
  const units = expectedUnitsOf(candidate, document, layout, unsureSpans);
  const { missing, missingInBlocks } = findMissingUnits(candidate, document, units);
  const matchedHeadingCount = countShared(expected.headings, actual.headings);
  const known = new Set(expected.headings.map(headingForm));
  const { penalties, change } = penaltiesOf({
    lines: candidate.markdown.split(/\r?\n/),
    unexpectedHeadings: actual.headings.filter((text) => !known.has(headingForm(text))),
  });
  if (expected.tableCount > 0 && actual.tableCount !== expected.tableCount) {
    penalties.push(`table-count:${actual.tableCount}/${expected.tableCount}`);
  }
  const kept = {
    unitCoverage: shareOf(units.length - missing.length, units.length),
    headingCoverage: shareOf(matchedHeadingCount, expected.headings.length),
    tableCoverage: shareOf(actual.tableCount, expected.tableCount),
    listCoverage: shareOf(actual.listCount, expected.listCount),
  };
  const points =
    CONTENT_POINTS * kept.unitCoverage +
    (expected.headings.length > 0 ? HEADING_POINTS * kept.headingCoverage : 0) +
    (TITLE.test(candidate.markdown.trimStart()) ? TITLE_POINTS : 0) +
    TABLE_POINTS * closeness(actual.tableCount, expected.tableCount) +
    (expected.listCount > 0 ? LIST_POINTS * kept.listCoverage : 0) +
    change;
  return {
    score: document.units.length > 0 ? Math.round(1000 * points) / 1000 : 0,
    ...kept,
    expectedHeadingCount: expected.headings.length,
    matchedHeadingCount,
    expectedTableCount: expected.tableCount,
    actualTableCount: actual.tableCount,
    expectedListCount: expected.listCount,
    actualListCount: actual.listCount,
    penalties: document.units.length > 0 ? penalties : [],
    missingUnitIndexes: [...new Set(missing.map(({ index }) => index))],
    ...(missingInBlocks && { missingBlockUnitIndexes: missingInBlocks.map(({ index }) => index) }),
  };
}

function actualStructure(candidate: MarkdownRenderCandidate): Structure {
  const { tree, sidecar } = readMarkdown(candidate).parsed;
  const nodes = nodesOf(tree);
  return {
    headings: nodes.filter(({ type }) => type === 'heading').map(plainTextOf),
    tableCount: sidecar.tables.length,
    // "（1）甲方" needs no sign of a list to be read as an item.
    listCount:
      nodes.filter(({ type }) => type === 'listItem').length +
      tree.children.filter((node) => node.type === 'paragraph' && startsList(plainTextOf(node))).length,
  };
}

function expectedStructure(
  document: CanonicalDocumentSidecar,
  layout: readonly StructureLayoutBlock[],
): Structure {
  const texts = new Map(document.units.map(({ unitId, text }) => [unitId, text]));
  const blocksOf = (kind: StructureLayoutBlock['kind']) => layout.filter((block) => block.kind === kind);
  return {
    headings: blocksOf('heading')
      .map(({ unitIds, label = '' }) => label + unitIds.map((unitId) => texts.get(unitId) ?? '').join(''))
      .filter(headingForm),
    tableCount: Math.max(countSourceTables(document), blocksOf('table').length),
    listCount: blocksOf('list').length,
  };
}

/** Ruled tables; without any, the pages that have something like a table. */
function countSourceTables({ units }: CanonicalDocumentSidecar): number {
  const ruled = units.flatMap((unit) => {
    const tableId = unit.structure?.pdf?.vectorTableCell?.tableId;
    return isFiniteNumber(tableId) ? `${canonicalUnitPageNumber(unit)}:${tableId}` : [];
  });
  const pages = units.filter(({ sourceRegion }) => sourceRegion === 'table').map(canonicalUnitPageNumber);
  return new Set(ruled).size || new Set(pages).size;
}

/** Blanks and emphasis make no other heading. */
const headingForm = (text: string) => compactMatchText(text).replace(HEADING_SIGNS, '');

/** How many of some headings others hold too, each of them counting once. */
function countShared(headings: readonly string[], others: readonly string[]): number {
  const left = new Map<string, number>();
  for (const form of others.map(headingForm)) left.set(form, (left.get(form) ?? 0) + 1);
  return headings.map(headingForm).filter((form) => {
    const count = left.get(form) ?? 0;
    left.set(form, count - 1);
    return count > 0;
  }).length;
}

const shareOf = (found: number, expected: number) => (expected > 0 ? Math.min(1, found / expected) : 1);

/** Too many are as wrong as too few. */
const closeness = (found: number, expected: number) =>
  expected > 0 ? Math.max(0, 1 - Math.abs(found - expected) / expected) : 0;
