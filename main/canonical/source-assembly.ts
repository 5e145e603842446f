// Joins the units of a source document into one canonical text in which each unit holds a known range.
import type { Rect } from '../../src/shared/pdf/page-geometry.ts';
import type { OffsetMap } from '../../src/shared/pdf/source-page.ts';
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
import { composeOffsetMaps, normalizeText, offsetMapFromSegments } from './text-normalisation.ts';
import { layoutTextRows } from './text-rows.ts';

export const TEXT_GROUP = 'text-group';

export interface LayoutUnit {
  unitId: string;
  role: UnitRole;
  text: string;
  pageId: number;
  rect?: Rect;
  /** Neighbouring watermark units of one group are one text. */
  textGroup?: number;
}

export interface Placement {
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
  const policy = options.assemblyPolicy ?? 'linear-v1';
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

function toCanonicalUnit(unit: SourceUnit): CanonicalUnit {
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

function toLayoutUnit(unit: CanonicalUnit): LayoutUnit {
  const [anchor] = unit.anchors;
  const [kind, group] = anchor?.structureRef?.path ?? [];
  return {
    unitId: unit.unitId,
    role: unit.role,
    text: unit.text,
    pageId: anchor?.pageId ?? 0,
    rect: anchor?.rect,
    textGroup: kind === TEXT_GROUP ? Number(group) : undefined,
  };
}

function placeUnits(units: CanonicalUnit[], placements: Placement[]): CanonicalUnit[] {
  const placementOf = new Map(placements.map((placement) => [placement.unitId, placement]));
  return units
    .map((unit) => {
      const placement = placementOf.get(unit.unitId);
      return placement ? { ...unit, globalStart: placement.start, globalEnd: placement.end } : unit;
    })
    .sort((a, b) => a.globalStart - b.globalStart);
}

/** Appends blocks of text and notes the range of every unit in them. */
class TextAssembly {
  readonly placements: Placement[] = [];
  private readonly pieces: string[] = [];
  length = 0;

  /** The separator stands between two texts only, never at the beginning. */
  separate(separator: string): void {
    if (this.length > 0) this.write(separator);
  }

  write(text: string): void {
    this.pieces.push(text);
    this.length += text.length;
  }

  place(unitId: string, text: string): void {
    const start = this.length;
    this.write(text);
    this.placements.push({ unitId, start, end: this.length });
  }

  include(assembled: AssembledText): void {
    const offset = this.length;
    this.write(assembled.text);
    for (const { unitId, start, end } of assembled.placements) {
      this.placements.push({ unitId, start: start + offset, end: end + offset });
    }
  }

  finish(): AssembledText {
    return { text: this.pieces.join(''), placements: this.placements };
  }
}

function joinLines(units: CanonicalUnit[]): AssembledText {
  const assembly = new TextAssembly();
  for (const unit of units) {
    assembly.separate('\n');
    assembly.place(unit.unitId, unit.text);
  }
  return assembly.finish();
}

export function assemblePdfLayoutAware(units: readonly LayoutUnit[]): AssembledText {
  const pages = new Map<number, LayoutUnit[]>();
  for (const unit of units) {
    const page = pages.get(unit.pageId);
    if (page) page.push(unit);
    else pages.set(unit.pageId, [unit]);
  }
  const assembly = new TextAssembly();
  let first = true;
  for (const [, page] of [...pages].sort(([a], [b]) => a - b)) {
    if (!first) assembly.write('\n');
    first = false;
    assembly.include(layoutPdfPageUnits(page));
  }
  return assembly.finish();
}

export function layoutPdfPageUnits(units: readonly LayoutUnit[]): AssembledText {
  const assembly = new TextAssembly();
  const body = units.filter((unit) => unit.role === 'body');
  const rows = layoutTextRows(body.filter(hasRect));
  assembly.include({
    text: rows.text,
    placements: rows.placements.map(({ item, start, end }) => ({ unitId: item.unitId, start, end })),
  });
  for (const unit of body) {
    if (hasRect(unit)) continue;
    assembly.separate('\n');
    assembly.place(unit.unitId, unit.text);
  }

  let openGroup: LayoutUnit | undefined;
  for (const unit of secondaryUnits(units)) {
    const continues = unit.role === 'watermark' && openGroup && openGroup.textGroup === unit.textGroup;
    if (!continues) assembly.separate('\n\n');
    assembly.place(unit.unitId, unit.text);
    openGroup = unit.role === 'watermark' ? unit : undefined;
  }
  return assembly.finish();
}

function hasRect(unit: LayoutUnit): unit is LayoutUnit & { rect: Rect } {
  return unit.rect !== undefined;
}

function secondaryUnits(units: readonly LayoutUnit[]): LayoutUnit[] {
  const rest = units.filter((unit) => unit.role !== 'body' && !SECONDARY_ROLES.includes(unit.role));
  return [...SECONDARY_ROLES.flatMap((role) => units.filter((unit) => unit.role === role)), ...rest];
}
