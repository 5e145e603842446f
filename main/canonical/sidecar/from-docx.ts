import type { DocxStructuredInput, DocxStructuredUnit } from '#shared/docx/structured-input.ts';
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarAnchor,
  type CanonicalSidecarUnit,
  type CanonicalUnitContext,
} from '#shared/pdf/canonical-sidecar.ts';
import { isRecord } from '#shared/unknown-values.ts';
import { extractionMeta, qualityOf, reasonFor } from './sidecar-parts.ts';

export function fromDocxStructuredInput(input: {
  fileName: string;
  /** The text that detection scans; the units carry the text of this document. */
  text?: string;
  sidecar: DocxStructuredInput;
}): CanonicalDocumentSidecar {
  const { fileName, sidecar } = input;
  let globalStart = 0;
  const units = sidecar.units.map((unit, order) => {
    const built = docxUnit(unit, order, globalStart);
    globalStart = built.globalEnd + 1;
    return built;
  });
  const warnings = (sidecar.unsupportedRegions ?? []).map(({ region, reason }) => `${region}:${reason}`);
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileName,
    fileType: 'docx',
    text: units.map((unit) => unit.text).join('\n'),
    units,
    extractionMeta: extractionMeta('docx-structured-input', sidecar.schemaVersion, {
      legacy: { docxStructuredInput: true },
    }),
    ...(warnings.length > 0 && { warnings }),
  };
}

function docxUnit(unit: DocxStructuredUnit, order: number, globalStart: number): CanonicalSidecarUnit {
  const globalEnd = globalStart + unit.text.length;
  const context = docxContext(unit.context);
  // A copy of the text hides what the user covers in a picture.
  const { bbox } = unit.anchor ?? {};
  return {
    unitId: unit.unitId,
    order,
    text: unit.text,
    kind: unit.kind,
    sourceRegion: unit.sourceRegion,
    globalStart,
    globalEnd,
    ...(isRecord(unit.structure) && {
      structure: { kind: unit.kind, docx: { ...unit.structure, ...(bbox !== undefined && { bbox }) } },
    }),
    ...(context && { context }),
    quality: qualityOf(
      unit.sourceRegion === 'image' ? 'ocr' : 'native_text',
      unit.confidence,
      unit.anchorStatus,
    ),
    anchors: [
      {
        anchorId: `${unit.unitId || `docx-unit-${order}`}-anchor`,
        status: unit.anchorStatus,
        coordinateSpace: 'docx_text',
        start: globalStart,
        end: globalEnd,
        ...docxAnchorReason(unit),
      },
    ],
  };
}

function docxAnchorReason(unit: DocxStructuredUnit): Pick<CanonicalSidecarAnchor, 'reason' | 'reasonCode'> {
  const given = unit.anchor?.reason;
  const own = typeof given === 'string' && given !== '' ? { reason: given } : {};
  if (unit.anchorStatus === 'ok') return own;
  if (unit.anchorStatus === 'missing') return { ...reasonFor('missing_docx_anchor'), ...own };
  if (unit.anchorStatus === 'approximate') return { ...reasonFor('approximate_docx_anchor'), ...own };
  return { reasonCode: 'approximate_docx_anchor', ...own };
}

function docxContext(context: unknown): CanonicalUnitContext | undefined {
  if (!isRecord(context)) return undefined;
  const { rowHeaderText, colHeaderText, nearbyLabels, ...extra } = context;
  const built: CanonicalUnitContext = {
    ...(typeof rowHeaderText === 'string' && { rowHeaderText }),
    ...(typeof colHeaderText === 'string' && { colHeaderText }),
    ...(Array.isArray(nearbyLabels) && {
      nearbyLabels: nearbyLabels.filter((label): label is string => typeof label === 'string'),
    }),
    ...(Object.keys(extra).length > 0 && { extra }),
  };
  return Object.keys(built).length > 0 ? built : undefined;
}
