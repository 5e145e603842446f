// Turns the structured text of a DOCX file into a source document.
import type {
  DocxStructuredInput,
  DocxStructuredUnit,
  DocxUnsupportedRegion,
} from '#shared/docx/structured-input.ts';
import { type ConformanceReport, runSourceDocumentConformance } from './conformance.ts';
import {
  type DocumentDiagnostics,
  SOURCE_CONTRACT_VERSION,
  type SourceAnchor,
  type SourceDocument,
  type SourceUnit,
  type UnitRole,
} from './contracts.ts';
import { takeFreeId } from './unit-ids.ts';

const DOCX_FORMAT_ADAPTER_ID = 'docx';
const DOCX_FORMAT_ADAPTER_VERSION = '1.0.0';

export interface DocxAdapterInput {
  sidecar: DocxStructuredInput;
  fileName: string;
  fileHash: string;
  ocrProviderId?: string;
  diagnostics?: Partial<DocumentDiagnostics>;
}

export type DocxSourceDocument = SourceDocument & { warnings: string[] };

const REGIONS: Record<string, { role: UnitRole; path: string[] } | undefined> = {
  body: { role: 'body', path: ['doc-part', 'body'] },
  table: { role: 'body', path: ['doc-part', 'body', 'table'] },
  header: { role: 'annotation', path: ['doc-part', 'header'] },
  footer: { role: 'annotation', path: ['doc-part', 'footer'] },
  footnote: { role: 'annotation', path: ['doc-part', 'footnote'] },
  endnote: { role: 'annotation', path: ['doc-part', 'endnote'] },
  comment: { role: 'annotation', path: ['doc-part', 'comment'] },
  textbox: { role: 'annotation', path: ['doc-part', 'textbox'] },
  image: { role: 'uncertain_ocr', path: ['doc-part', 'body'] },
};

const CONFLICTING_REGIONS = new Set(['header', 'footer', 'comment']);

export function docxSidecarToSourceDocument(input: DocxAdapterInput): DocxSourceDocument {
  const { sidecar, fileName, fileHash, ocrProviderId, diagnostics } = input;
  const usedIds = new Set<string>();
  return {
    version: SOURCE_CONTRACT_VERSION,
    format: 'docx',
    units: sidecar.units.map((unit) => toSourceUnit(unit, usedIds)),
    provenance: {
      file: { name: fileName, hash: fileHash },
      producer: {
        adapterId: DOCX_FORMAT_ADAPTER_ID,
        adapterVersion: DOCX_FORMAT_ADAPTER_VERSION,
        ...(ocrProviderId && { ocrProviderId }),
      },
    },
    warnings: (sidecar.unsupportedRegions ?? []).map(regionWarning),
    diagnostics: { elapsedMs: diagnostics?.elapsedMs ?? 0, rssBytes: diagnostics?.rssBytes ?? 0 },
  };
}

export function docxSidecarToSourceDocumentChecked(input: DocxAdapterInput): {
  document: DocxSourceDocument;
  report: ConformanceReport;
} {
  const document = docxSidecarToSourceDocument(input);
  return { document, report: runSourceDocumentConformance(document) };
}

function regionWarning({ region, reason, userVisible }: DocxUnsupportedRegion): string {
  const code = CONFLICTING_REGIONS.has(region) ? 'hidden-text-conflict' : 'unmapped-text-provenance';
  return `[${code}] DOCX ${region}: ${reason}${userVisible ? '（用户可见）' : ''}`;
}

function toSourceUnit(unit: DocxStructuredUnit, usedIds: Set<string>): SourceUnit {
  const zipPath = unit.anchor?.zipPath;
  return {
    unitId: takeFreeId(unit.unitId, usedIds, 1),
    role: REGIONS[unit.sourceRegion]?.role ?? 'unknown',
    rawText: unit.text,
    normalizedText: unit.text,
    anchors: anchorsOf(unit),
    // No segment can lead back from an empty text; the contract refuses such a unit.
    offsetMap: unit.text ? { identity: true } : { identity: false, segments: [] },
    qualitySource: unit.kind === 'ocr_line' ? 'ocr' : 'native_text',
    ...(zipPath && { meta: { docxZipPath: zipPath } }),
  };
}

function anchorsOf(unit: DocxStructuredUnit): SourceAnchor[] {
  const { start, end } = unit;
  const path = REGIONS[unit.sourceRegion]?.path;
  const anchors: SourceAnchor[] = [];
  if (start !== undefined && end !== undefined) anchors.push({ textSpan: { start, end } });
  if (path) anchors.push({ structureRef: { path } });
  return anchors.length > 0 ? anchors : [{ textSpan: { start: 0, end: unit.text.length } }];
}
