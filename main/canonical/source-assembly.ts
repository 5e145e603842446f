// Joins the units of a source document into one canonical text in which each unit holds a known range.
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import type { OffsetMap, VectorTableCell } from '#shared/pdf/source-page.ts';
import {
  type AssemblyPolicy,
  type CanonicalDocument,
  type CanonicalUnit,
  NORMALIZATION_SPEC_VERSION,
  SOURCE_CONTRACT_VERSION,
  type SourceDocument,
  type SourceUnit,
  type UnitRole,
} from './contracts.ts';
import { arrangeTextRows } from './pdf/text-rows.ts';
import { composeOffsetMaps, normalizeText, offsetMapFromSegments } from './text-normalisation.ts';

/**
 * First element of a structureRef path whose second element is the number of a watermark group;
 * toLayoutUnit reads it back.
 */
export const TEXT_GROUP = 'text-group';

export interface LayoutUnit {
  unitId: string;
  role: UnitRole;
  text: string;
  pageId: number;
  /**
   * Body units without a rectangle can't be arranged in rows and follow those that can.
   */
  rect?: Rect;
  characters?: Point[][];
  /** Neighbouring watermark units of one group are one text. */
  textGroup?: number;
  cell?: VectorTableCell;
  startsCell?: boolean;
}

/**
 * A half-open range in UTF-16 code units: slicing the assembled text from start to end gives the
 * unit's text.
 */
interface Placement {
  unitId: string;
  start: number;
  end: number;
}

export interface AssembledText {
  text: string;
  placements: Placement[];
}

const ASSEMBLY_VERSION = '1.0.0';
// Secondary texts follow the body of their page in this order; any other role comes last.
const SECONDARY_ROLES: UnitRole[] = ['watermark', 'uncertain_ocr', 'annotation'];

export function normalizeSourceDocument(
  source: SourceDocument,
  options: { assemblyPolicy?: AssemblyPolicy } = {},
): CanonicalDocument {
  // Reading order is rebuilt from positions only on request; by default the units stay in the
  // order of the source.
  const policy = options.assemblyPolicy ?? 'linear-v1';
  // Empty units go before the joining, since they would otherwise add a separator for nothing.
  const normalized = source.units.map(toCanonicalUnit).filter((unit) => unit.text !== '');
  const { text, placements } =
    policy === 'linear-v1' ? joinLines(normalized) : assemblePdfLayoutAware(normalized.map(toLayoutUnit));
  return {
    version: SOURCE_CONTRACT_VERSION,
    format: source.format,
    globalText: text,
    units: placeUnits(normalized, placements),
    provenance: { ...source.provenance, normalization: { specVersion: NORMALIZATION_SPEC_VERSION } },
    assembly: { policy, version: ASSEMBLY_VERSION },
    ...(source.sidecars && { sidecars: source.sidecars }),
    ...(source.diagnostics && { diagnostics: source.diagnostics }),
  };
}

/**
 * The global range stays 0 to 0 until placeUnits fills it in, because it depends on all the units
 * before this one. Optional fields are copied only when present, so absent ones don't appear as
 * undefined keys.
 */
function toCanonicalUnit(unit: SourceUnit): CanonicalUnit {
  // The adapter's text is normalised once more here, so the result needs a map of its own, which
  // is then composed with the one the unit brought along.
  const { text, segments } = normalizeText(unit.normalizedText);
  // A text that only lost its end counts as unchanged, but the unit's own map still covers that end.
  const shortened = !unit.offsetMap.identity && text.length < unit.normalizedText.length;
  const ownMap: OffsetMap = shortened ? { identity: false, segments } : offsetMapFromSegments(text, segments);
  return {
    unitId: unit.unitId,
    role: unit.role,
    text,
    offsetMap: composeOffsetMaps(ownMap, unit.offsetMap),
    globalStart: 0,
    globalEnd: 0,
    anchors: unit.anchors,
    ...(unit.qualitySource && { qualitySource: unit.qualitySource }),
    ...(unit.confidence !== undefined && { confidence: unit.confidence }),
    ...(unit.warningCodes && { warningCodes: unit.warningCodes }),
    ...(unit.warnings && { warnings: unit.warnings }),
  };
}

/**
 * Only the first anchor counts for the layout. Its character boxes are given as left, top, right
 * and bottom: 10, 20, 16, 32 becomes a box 6 wide and 12 high before its corners are taken.
 */
function toLayoutUnit(unit: CanonicalUnit): LayoutUnit {
  const [anchor] = unit.anchors;
  const [kind, group] = anchor?.structureRef?.path ?? [];
  return {
    unitId: unit.unitId,
    role: unit.role,
    text: unit.text,
    pageId: anchor?.pageId ?? 0,
    rect: anchor?.rect,
    characters: anchor?.charBoxes?.map(({ bbox: [x, y, right, bottom] }) =>
      cornersOf({ x, y, width: right - x, height: bottom - y }),
    ),
    textGroup: kind === TEXT_GROUP ? Number(group) : undefined,
    cell: anchor?.tableCell,
    startsCell: anchor?.startsCell,
  };
}

/** The units in the order of their places; they are of this document alone and take the places over. */
function placeUnits(units: CanonicalUnit[], placements: Placement[]): CanonicalUnit[] {
  // Units and placements are matched by id alone, so the ids must be unique within the document.
  const unitOf = new Map<string, CanonicalUnit>();
  for (const unit of units) unitOf.set(unit.unitId, unit);
  // The result follows the assembled text, which under a layout policy can differ from the order
  // of the source.
  return placements.map(({ unitId, start, end }) => {
    const unit = unitOf.get(unitId) as CanonicalUnit;
    unit.globalStart = start;
    unit.globalEnd = end;
    return unit;
  });
}

/** Appends texts page by page and notes the range of each. */
class TextAssembly {
  readonly placements: Placement[] = [];
  private readonly pieces: string[] = [];
  /**
   * The sum of the lengths of the pieces, kept so that offsets are known without joining them.
   */
  private length = 0;
  private pageStart = 0;

  startPage(separator: string): void {
    // The separator is written before the start is noted, so it belongs to neither page and the
    // first text of the page gets no second one.
    this.write(separator);
    this.pageStart = this.length;
  }

  /** Adds a text; the separator stands between two texts of a page only. */
  place(unitId: string, text: string, separator: string): void {
    // For two texts of one character joined by a line break, the first holds 0 to 1 and the second
    // 2 to 3; the separator lies in no range.
    if (this.length > this.pageStart) this.write(separator);
    const start = this.length;
    this.write(text);
    this.placements.push({ unitId, start, end: this.length });
  }

  finish(): AssembledText {
    return { text: this.pieces.join(''), placements: this.placements };
  }

  /**
   * Pieces and length change here alone, which keeps the offsets in step with the text.
   */
  private write(text: string): void {
    this.pieces.push(text);
    this.length += text.length;
  }
}

function joinLines(units: CanonicalUnit[]): AssembledText {
  // No page is started, so the whole document counts as one page and a line break stands between
  // any two units.
  const assembly = new TextAssembly();
  for (const unit of units) assembly.place(unit.unitId, unit.text, '\n');
  return assembly.finish();
}

/**
 * Groups the units by page, then lets layoutPage write the pages in ascending order into one
 * shared assembly, so that offsets run on across pages.
 */
export function assemblePdfLayoutAware(units: readonly LayoutUnit[]): AssembledText {
  const pages = new Map<number, LayoutUnit[]>();
  for (const unit of units) {
    const page = pages.get(unit.pageId);
    if (page) page.push(unit);
    else pages.set(unit.pageId, [unit]);
  }
  const assembly = new TextAssembly();
  // A map keeps the order of insertion, that is, of first appearance, hence the sorting by page
  // number.
  for (const [index, [, page]] of [...pages].sort(([a], [b]) => a - b).entries()) {
    assembly.startPage(index > 0 ? '\n' : '');
    layoutPage(page, assembly);
  }
  return assembly.finish();
}

/**
 * Writes the body in rows, then body units without a place, then the secondary texts. The
 * separators within rows come from arrangeTextRows; secondary texts are set off by a blank line.
 */
function layoutPage(units: readonly LayoutUnit[], assembly: TextAssembly): void {
  const body = units.filter((unit) => unit.role === 'body');
  for (const { item, separator } of arrangeTextRows(body.filter(hasRect))) {
    assembly.place(item.unitId, item.text, separator);
  }
  for (const unit of body) if (!hasRect(unit)) assembly.place(unit.unitId, unit.text, '\n');

  // The watermark placed just before, if any. A unit of the same group joins it without a
  // separator, so 水 and 印 of group 7 read 水印, while one of group 8 starts a new paragraph.
  let openGroup: LayoutUnit | undefined;
  for (const unit of secondaryUnits(units)) {
    const continues = unit.role === 'watermark' && openGroup && openGroup.textGroup === unit.textGroup;
    assembly.place(unit.unitId, unit.text, continues ? '' : '\n\n');
    // Any other role closes the group.
    openGroup = unit.role === 'watermark' ? unit : undefined;
  }
}

function hasRect(unit: LayoutUnit): unit is LayoutUnit & { rect: Rect } {
  return unit.rect !== undefined;
}

/**
 * Filtering role by role keeps the input order within a role. Roles that the list doesn't name are
 * gathered at the end, so no unit is lost.
 */
function secondaryUnits(units: readonly LayoutUnit[]): LayoutUnit[] {
  const rest = units.filter((unit) => unit.role !== 'body' && !SECONDARY_ROLES.includes(unit.role));
  return [...SECONDARY_ROLES.flatMap((role) => units.filter((unit) => unit.role === role)), ...rest];
}
