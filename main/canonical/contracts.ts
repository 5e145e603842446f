// The two format-neutral records of an input's text: what a format adapter reads from a file, and the
// canonical document that normalisation makes of it. Both live in memory only.
import type { Rect } from '#shared/geometry/boxes.ts';
import type { OffsetMap, VectorTableCell } from '#shared/pdf/source-page.ts';
import {
  PROJECTION_LINEAGES,
  PROJECTION_REGION_KINDS,
  type StructureProjection,
} from '#shared/pdf/structure-projection.ts';
import { createRecordSchema, type JsonSchema } from './record-schema.ts';

/**
 * A document that carries this as its version needs it to fit the contractVersion pattern below,
 * so 1.0 would be refused.
 */
export const SOURCE_CONTRACT_VERSION = '1.0.0';
export const NORMALIZATION_SPEC_VERSION = '1.0.0';

/**
 * This list and those below feed both the types, through typeof, and the schemas, through oneOf,
 * so a value added here is legal in both. Without as const the derived type would widen to string.
 */
export const UNIT_ROLES = [
  'body',
  'hidden_ocr',
  'watermark',
  'annotation',
  'uncertain_ocr',
  'auxiliary',
  'unknown',
] as const;
const QUALITY_SOURCES = ['native_text', 'ocr', 'visual', 'import'] as const;
const WARNING_CODES = [
  'low-confidence',
  'ocr-degraded',
  'hidden-text-conflict',
  'anchor-unresolved',
  'page-render-failed',
  'watermark-separated',
  'text-layer-poor',
  'sparse-text',
  'manual-rotation-applied',
  'legacy-format-shim',
] as const;
const DOCUMENT_FORMATS = ['pdf', 'docx', 'md', 'xlsx', 'image'] as const;
export const ASSEMBLY_POLICIES = ['linear-v1', 'pdf-layout-aware-v1'] as const;
/**
 * The one key that sidecars may have: SidecarMap is typed by it, and the schema refuses other
 * keys.
 */
export const WATERMARK_SIDECAR = 'pdf.watermarks';

export type UnitRole = (typeof UNIT_ROLES)[number];
type QualitySource = (typeof QUALITY_SOURCES)[number];
export type WarningCode = (typeof WARNING_CODES)[number];
export type DocumentFormat = (typeof DOCUMENT_FORMATS)[number];
export type AssemblyPolicy = (typeof ASSEMBLY_POLICIES)[number];

export interface AnchorCharBox {
  text: string;
  /**
   * Two corners, unlike the x, y, width and height that the schema asks of rect: a character 10
   * wide at x 5 has left 5 and right 15.
   */
  bbox: [left: number, top: number, right: number, bottom: number];
  confidence?: number;
}

/** Leads from a unit back into the file. */
export interface SourceAnchor {
  /**
   * The schema lets it start at 0, whereas pageNumber in the structure projection starts at 1.
   */
  pageId?: number;
  rect?: Rect;
  charBoxes?: AnchorCharBox[];
  cellRef?: { sheet: string; row: number; col: number };
  structureRef?: { path: string[] };
  /** The cell of a table drawn with lines. */
  tableCell?: VectorTableCell;
  /** However close it stands to the text before it. */
  startsCell?: boolean;
  /**
   * The schema accepts an end at or before the start. checkTextSpan refuses that, and also a span
   * beside page geometry or without a structureRef.
   */
  textSpan?: { start: number; end: number };
}

/**
 * Where sidecars are given at all, the watermark entry is required. The schema looks at its
 * version and leaves the payload unread.
 */
type SidecarMap = Record<typeof WATERMARK_SIDECAR, { version: number; payload: unknown }>;

interface UnitQuality {
  qualitySource?: QualitySource;
  confidence?: number;
  warningCodes?: WarningCode[];
  warnings?: string[];
}

export interface SourceUnit extends UnitQuality {
  /** Unique within the document: the stable address of the unit. */
  unitId: string;
  role: UnitRole;
  rawText: string;
  /**
   * Has to equal rawText when offsetMap is marked as identity; a changed text needs segments that
   * cover it from 0 to its length.
   */
  normalizedText: string;
  anchors: SourceAnchor[];
  /** From normalizedText to rawText. */
  offsetMap: OffsetMap;
  meta?: Record<string, unknown>;
  sidecars?: SidecarMap;
}

interface SourceProvenance {
  file: { name: string; hash: string };
  producer: { adapterId: string; adapterVersion: string; ocrProviderId?: string };
  /**
   * Optional in a source document and required in a canonical one, which narrows this type and its
   * schema alike.
   */
  normalization?: { specVersion: string };
}

export interface DocumentDiagnostics {
  /**
   * The schema takes whole numbers from 0, so a measured 12.5 has to be rounded first.
   */
  elapsedMs: number;
  rssBytes: number;
}

export interface SourceDocument {
  version: string;
  format: DocumentFormat;
  units: SourceUnit[];
  provenance: SourceProvenance;
  sidecars?: SidecarMap;
  diagnostics?: DocumentDiagnostics;
}

export interface CanonicalUnit extends UnitQuality {
  unitId: string;
  role: UnitRole;
  /**
   * The slice of globalText from globalStart to globalEnd must be exactly this text. The rawText
   * that offsetMap leads to stays with the source unit.
   */
  text: string;
  /** From text to the source unit's rawText. */
  offsetMap: OffsetMap;
  /** The unit's range in the global text. */
  globalStart: number;
  globalEnd: number;
  anchors: SourceAnchor[];
}

export interface CanonicalDocument {
  version: string;
  format: DocumentFormat;
  /**
   * May hold characters between the units, such as separators; conformance compares just the
   * ranges that units claim.
   */
  globalText: string;
  /** In the order of their globalStart. */
  units: CanonicalUnit[];
  provenance: SourceProvenance & { normalization: { specVersion: string } };
  assembly?: { policy: AssemblyPolicy; version: string };
  sidecars?: SidecarMap;
  diagnostics?: DocumentDiagnostics;
  structureProjection?: StructureProjection;
}

const text: JsonSchema = { type: 'string' };
const filledText: JsonSchema = { type: 'string', minLength: 1 };
const number: JsonSchema = { type: 'number' };
/**
 * For offsets, indexes and sizes: 0 passes, while -1 and 3.5 do not.
 */
const count: JsonSchema = { type: 'integer', minimum: 0 };
const share: JsonSchema = { type: 'number', minimum: 0, maximum: 1 };
const oneOf = (values: readonly string[]): JsonSchema => ({ type: 'string', enum: [...values] });
/**
 * An empty list passes unless minItems is given.
 */
const listOf = (items: JsonSchema, minItems = 0): JsonSchema => ({ type: 'array', items, minItems });

/**
 * The keys of the first argument double as the list of required names. Nothing is said of other
 * properties, so unknown ones pass unless the caller adds additionalProperties, as sidecars does.
 */
function record(required: Record<string, JsonSchema>, optional: Record<string, JsonSchema> = {}): JsonSchema {
  return { type: 'object', required: Object.keys(required), properties: { ...required, ...optional } };
}

// Three dot-separated runs of digits: 1.0.0
const contractVersion: JsonSchema = { type: 'string', pattern: '^[0-9]+\\.[0-9]+\\.[0-9]+$' };

const box = record({ x: number, y: number, width: number, height: number });

/**
 * Segments are demanded just where identity is false: an identity map may omit them, while a false
 * one with an empty list fails. That they join without gap or overlap is beyond the schema and
 * left to the conformance run.
 */
const offsetMap: JsonSchema = {
  ...record({ identity: { type: 'boolean' } }),
  if: { properties: { identity: { const: false } } },
  // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
  then: record({
    segments: listOf(
      record({ normalizedStart: count, normalizedEnd: count, rawStart: count, rawEnd: count }),
      1,
    ),
  }),
};

/**
 * With no field required, an empty object passes as an anchor. Which fields belong together is
 * judged in the conformance run.
 */
const anchor = record(
  {},
  {
    pageId: count,
    rect: box,
    charBoxes: listOf(
      record(
        { text, bbox: { type: 'array', items: number, minItems: 4, maxItems: 4 } },
        { confidence: share },
      ),
    ),
    cellRef: record({ sheet: filledText, row: count, col: count }),
    structureRef: record({ path: listOf(filledText, 1) }),
    tableCell: record({ tableId: count, rowIndex: count, colIndex: count }),
    startsCell: { type: 'boolean' },
    textSpan: record({ start: count, end: count }),
  },
);

/**
 * Spread first, then closed, so a sidecar under another key is refused.
 */
const sidecars: JsonSchema = {
  ...record({ [WATERMARK_SIDECAR]: record({ version: { type: 'integer', minimum: 1 } }) }),
  additionalProperties: false,
};

/**
 * A plain object rather than a finished record, so that both kinds of unit can spread it among
 * their optional fields.
 */
const unitQuality = {
  qualitySource: oneOf(QUALITY_SOURCES),
  confidence: share,
  warningCodes: listOf(oneOf(WARNING_CODES)),
  warnings: listOf(text),
};

/**
 * The minimum of one anchor is what lets the conformance run record anchor-guarantee as true
 * without looking; the canonical unit keeps the same minimum.
 */
const sourceUnit = record(
  {
    unitId: filledText,
    role: oneOf(UNIT_ROLES),
    rawText: text,
    normalizedText: text,
    anchors: listOf(anchor, 1),
    offsetMap,
  },
  { ...unitQuality, meta: { type: 'object' }, sidecars },
);

const canonicalUnit = record(
  {
    unitId: filledText,
    role: oneOf(UNIT_ROLES),
    text,
    offsetMap,
    globalStart: count,
    globalEnd: count,
    anchors: listOf(anchor, 1),
  },
  unitQuality,
);

/**
 * Kept as bare properties because the two documents complete it differently: normalization joins
 * the optional fields of one and the required fields of the other.
 */
const origin = {
  file: record({ name: filledText, hash: { type: 'string', pattern: '^[0-9a-fA-F]{8,128}$' } }),
  producer: record({ adapterId: filledText, adapterVersion: filledText }, { ocrProviderId: filledText }),
};
const normalization = record({ specVersion: filledText });

const diagnostics = record({ elapsedMs: count, rssBytes: count });

const structureProjection = record({
  schemaVersion: filledText,
  sourceFingerprint: filledText,
  pages: listOf(
    record({
      pageNumber: { type: 'integer', minimum: 1 },
      regions: listOf(
        record({
          kind: oneOf(PROJECTION_REGION_KINDS),
          bbox: box,
          confidence: share,
          lineage: oneOf(PROJECTION_LINEAGES),
          unitIds: listOf(text),
        }),
      ),
    }),
  ),
});

/**
 * True when an id repeats: units a, b and a make a set of 2 against a length of 3. It stands
 * beside the schema because JSON Schema has no keyword for uniqueness by one field of the items.
 */
function sharesUnitId(document: { units: { unitId: string }[] }): boolean {
  const ids = new Set<string>();
  for (const unit of document.units) ids.add(unit.unitId);
  return ids.size !== document.units.length;
}

/** For callers outside the application. */
export const ContractVersionSchema = createRecordSchema<string>(contractVersion);

/**
 * An empty list of units passes. The rule on ids works across units, so it is given apart from the
 * record.
 */
export const SourceDocumentSchema = createRecordSchema<SourceDocument>(
  record(
    {
      version: contractVersion,
      format: oneOf(DOCUMENT_FORMATS),
      units: listOf(sourceUnit),
      provenance: record(origin, { normalization }),
    },
    { sidecars, diagnostics },
  ),
  { fails: sharesUnitId, message: 'unitId 在文档内必须唯一（稳定寻址前提）' },
);

export const CanonicalDocumentSchema = createRecordSchema<CanonicalDocument>(
  record(
    {
      version: contractVersion,
      format: oneOf(DOCUMENT_FORMATS),
      globalText: text,
      units: listOf(canonicalUnit),
      provenance: record({ ...origin, normalization }),
    },
    {
      assembly: record({ policy: oneOf(ASSEMBLY_POLICIES), version: filledText }),
      sidecars,
      diagnostics,
      structureProjection,
    },
  ),
  { fails: sharesUnitId, message: 'unitId 在工件内必须唯一' },
);
