// The titles, headings, paragraphs and tables of a Word file, page by page.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { numberedItemOf, typedHeadingLevel, withLabel } from '../layout/text-tests.ts';
import type { StructureLayoutBlock } from '../records/structure-layout.ts';
import { BULLET, type OfficeUnitPlace, officePlaceOf } from './office-unit.ts';

interface LayoutUnit {
  unit: CanonicalSidecarUnit;
  pageNumber: number;
  place: OfficeUnitPlace;
  /** Only of a unit in a table. */
  tableIndex?: number;
}

export function buildOfficeStructureLayout({
  units,
}: Pick<CanonicalDocumentSidecar, 'units'>): StructureLayoutBlock[] {
  const items = [...units].sort((a, b) => a.order - b.order).map(toLayoutUnit);
  const tables = new Map<number | undefined, LayoutUnit[]>();
  const runs: LayoutUnit[][] = [];
  for (const item of items) {
    const run = runs.at(-1);
    if (run && isSameTable(item, run[0])) run.push(item);
    else runs.push([item]);
    const table = tables.get(item.tableIndex);
    if (table) table.push(item);
    else tables.set(item.tableIndex, [item]);
  }
  const blocks: StructureLayoutBlock[] = [];
  let position = 0;
  for (const run of runs) {
    const [first] = run;
    const blockId = `office-${first.pageNumber}-${position}`;
    position += run.length;
    const table = tables.get(first.tableIndex) ?? run;
    blocks.push(
      first.tableIndex === undefined
        ? textBlock(first, blockId, blocks.at(-1))
        : tableBlock(run, table, blockId),
    );
  }
  return blocks;
}

function toLayoutUnit(unit: CanonicalSidecarUnit): LayoutUnit {
  const place = officePlaceOf(unit);
  const isCell = unit.sourceRegion === 'table' && Number.isInteger(place.tableIndex);
  return {
    unit,
    pageNumber: canonicalUnitPageNumber(unit),
    place,
    ...(isCell && { tableIndex: place.tableIndex }),
  };
}

/** And on the same page. */
function isSameTable(item: LayoutUnit, other: LayoutUnit): boolean {
  return (
    item.tableIndex !== undefined &&
    item.tableIndex === other.tableIndex &&
    item.pageNumber === other.pageNumber
  );
}

function textBlock(
  { unit, pageNumber, place }: LayoutUnit,
  blockId: string,
  previous: StructureLayoutBlock | undefined,
): StructureLayoutBlock {
  const label = labelOf(place);
  const block = { blockId, pageNumber, unitIds: [unit.unitId], ...(label && { label }) };
  if (place.sourceTitle) return { ...block, kind: 'title' };
  const isWhole = place.sourceParagraphId === undefined || place.sourceParagraphId === unit.unitId;
  const text = withLabel(label, unit.text);
  const headingLevel = place.sourceHeadingLevel ?? (isWhole ? typedHeadingLevel(text) : undefined);
  if (headingLevel) return { ...block, kind: 'heading', headingLevel };
  return { ...block, kind: isListItem(label, previous) ? 'list' : 'paragraph' };
}

/** Readers count the items of a list themselves, so a number that they would change stays text. */
function isListItem(label: string, previous: StructureLayoutBlock | undefined): boolean {
  const number = numberedItemOf(label)?.number;
  const before = previous?.kind === 'list' ? numberedItemOf(previous.label ?? '')?.number : undefined;
  return label === BULLET || (!!number && (!before || Number(number) === Number(before) + 1));
}

/** The rest of a paragraph that a page break cuts has none. */
function labelOf({ label = '', sourceFragmentIndex = 0 }: OfficeUnitPlace): string {
  return sourceFragmentIndex === 0 ? label : '';
}

/** `run` is what stands on one page of the whole `table`. */
function tableBlock(
  run: readonly LayoutUnit[],
  table: readonly LayoutUnit[],
  blockId: string,
): StructureLayoutBlock {
  const { pageNumber, tableIndex } = run[0];
  const header = repeatedHeaderOf(run, table);
  const units = [...header, ...run];
  const block = { blockId, pageNumber, unitIds: units.map(({ unit }) => unit.unitId) };
  const colCount = table.reduce(
    (most, { place }) => Math.max(most, (place.colIndex ?? 0) + spanOf(place)),
    0,
  );
  const isPlaced = units.every(
    ({ place }) => Number.isInteger(place.rowIndex) && Number.isInteger(place.colIndex),
  );
  if (!isPlaced || !Number.isInteger(colCount)) return { ...block, kind: 'paragraph' };
  const rows = [...new Set(units.map(rowOf))].sort((a, b) => a - b);
  const cells = units.map((item) => {
    const rowIndex = rows.indexOf(rowOf(item));
    const { colIndex = 0, rowSpan = 1 } = item.place;
    const label = labelOf(item.place);
    return {
      rowIndex,
      colIndex,
      rowSpan: Math.min(Math.max(1, rowSpan), rows.length - rowIndex),
      colSpan: spanOf(item.place),
      unitIds: [item.unit.unitId],
      ...(label && { label }),
    };
  });
  return {
    ...block,
    kind: 'table',
    sourceTableId: `office-table-${tableIndex}`,
    repeatedHeader: header.length > 0,
    splitTableRow: run.some(({ place }) => (place.sourceFragmentIndex ?? 0) > 0),
    table: { rowCount: rows.length, colCount, cells },
  };
}

/** The first row, where the table goes on from an earlier page and writes its header again. */
function repeatedHeaderOf(run: readonly LayoutUnit[], table: readonly LayoutUnit[]): LayoutUnit[] {
  const goesOn = run.every((item) => rowOf(item) > 0);
  const header = goesOn ? table.filter((item) => rowOf(item) === 0) : [];
  return header.every(({ place }) => place.repeatHeader) ? header : [];
}

function rowOf({ place }: LayoutUnit): number {
  return place.rowIndex ?? 0;
}

function spanOf({ colSpan = 1 }: OfficeUnitPlace): number {
  return Math.max(1, colSpan);
}
