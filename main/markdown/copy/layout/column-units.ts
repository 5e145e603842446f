// The text layer of a PDF joins what stands on one line, over the gap between two columns as well. A unit can't be
// in two cells of a table, so such lines are taken apart before anything is masked in them.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { normalizeText } from '#main/canonical/text-normalisation.ts';
import { boundingBoxOfBoxes, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type {
  CanonicalDocumentSidecar,
  CanonicalSidecarUnit,
  PdfUnitStructure,
} from '#shared/pdf/canonical-sidecar.ts';
import type { AssembledMember, OffsetSegment, VectorTableCell } from '#shared/pdf/source-page.ts';

/** The cell of a ruled table that holds a place of a page; the same record for every place in it. */
export type CellFinder = (pageNumber: number, place: Rect) => VectorTableCell | undefined;

const LEAST_GAP = 2;
/** In heights of the text; tables are told by the same gap. */
const COLUMN_GAP = 0.85;

export function splitUnitsAtColumns(
  document: CanonicalDocumentSidecar,
  findCell: CellFinder = () => undefined,
): CanonicalDocumentSidecar {
  const units = document.units.flatMap((unit) => {
    const cellOf = (place: Rect) => findCell(canonicalUnitPageNumber(unit), place);
    return splitUnit(unit, cellOf).map((piece) => withCell(piece, cellOf));
  });
  return { ...document, units };
}

type CellOf = (place: Rect) => VectorTableCell | undefined;

function withCell(unit: CanonicalSidecarUnit, cellOf: CellOf): CanonicalSidecarUnit {
  const pdf = unit.structure?.pdf;
  const place = unit.anchors[0]?.rects?.[0];
  const vectorTableCell = unit.quality?.source === 'native_text' && place && cellOf(place);
  if (!pdf || pdf.vectorTableCell || !vectorTableCell) return unit;
  return { ...unit, structure: { ...unit.structure, pdf: { ...pdf, vectorTableCell } } };
}

function splitUnit(unit: CanonicalSidecarUnit, cellOf: CellOf): CanonicalSidecarUnit[] {
  const pdf = unit.structure?.pdf;
  const columns = columnsOf(pdf?.assemblyMembers ?? [], cellOf);
  // An accepted amount knows its place in the whole text.
  if (!pdf || columns.length < 2 || pdf.regionAmountSpans?.length) return [unit];
  const { text, segments } = normalizeText(columns.flat().map(textOf).join(''));
  if (text !== unit.text) return [unit];

  let rawEnd = 0;
  let start = 0;
  const pieces = columns.map((members, index) => {
    rawEnd += members.map(textOf).join('').length;
    const end = normalizedOffset(segments, rawEnd);
    const piece = pieceOf(unit, pdf, { members, index, start, end, share: index / columns.length });
    start = end;
    return piece;
  });
  return pieces.filter((piece) => piece.text !== '');
}

const textOf = ({ text }: AssembledMember) => text;

export function isColumnGap(left: Rect, right: Rect): boolean {
  return right.x - rightOf(left) > Math.max(LEAST_GAP, COLUMN_GAP * right.height);
}

function columnsOf(members: readonly AssembledMember[], cellOf: CellOf): AssembledMember[][] {
  const columns: AssembledMember[][] = [];
  for (const [index, member] of members.entries()) {
    const previous = members[index - 1];
    if (!previous || isColumnGap(previous, member) || cellOf(previous) !== cellOf(member)) columns.push([]);
    columns.at(-1)!.push(member);
  }
  return columns;
}

/** Where the text up to an offset of the raw text ends after the normalisation. */
function normalizedOffset(segments: readonly OffsetSegment[], rawOffset: number): number {
  const last = segments.findLast(({ rawStart }) => rawStart < rawOffset);
  return last ? Math.min(last.normalizedEnd, last.normalizedStart + rawOffset - last.rawStart) : 0;
}

interface Piece {
  members: AssembledMember[];
  index: number;
  start: number;
  end: number;
  /** How much of the unit stands before it. */
  share: number;
}

function pieceOf(
  unit: CanonicalSidecarUnit,
  { assemblyMembers: _members, advanceRuns: _runs, ...pdf }: PdfUnitStructure,
  { members, index, start, end, share }: Piece,
): CanonicalSidecarUnit {
  const { normalizedText: _normalized, offsetMap: _offsets, ...own } = unit;
  const written = unit.text.slice(start, end);
  const text = written.trim();
  const globalStart = unit.globalStart + start + written.length - written.trimStart().length;
  const globalEnd = globalStart + text.length;
  return {
    ...own,
    unitId: `${unit.unitId}:column-${index}`,
    // Between this unit and the next, whose number stays.
    order: unit.order + share,
    text,
    globalStart,
    globalEnd,
    structure: {
      ...unit.structure,
      pdf: { ...pdf, ...(members.length > 1 && { assemblyMembers: members }) },
    },
    anchors: unit.anchors.map((anchor) => ({
      ...anchor,
      anchorId: `${anchor.anchorId}:column-${index}`,
      start: globalStart,
      end: globalEnd,
      rects: [boundingBoxOfBoxes(members)],
    })),
  };
}
