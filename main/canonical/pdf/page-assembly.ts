// Passes the pages of a text PDF through the canonical contracts and back.
import type { SourceCharBox } from '#shared/geometry/boxes.ts';
import type {
  PdfSourcePage,
  PdfSourceRole,
  PdfSourceSegment,
  PdfTextBlock,
} from '#shared/pdf/source-page.ts';
import { runCanonicalDocumentConformance } from '../conformance.ts';
import {
  type AnchorCharBox,
  type CanonicalUnit,
  type DocumentDiagnostics,
  NORMALIZATION_SPEC_VERSION,
  SOURCE_CONTRACT_VERSION,
  type SourceDocument,
  type SourceUnit,
  type UnitRole,
  WATERMARK_SIDECAR,
  type WarningCode,
} from '../contracts.ts';
import { normalizeSourceDocument, TEXT_GROUP } from '../source-assembly.ts';
import { takeFreeId } from '../unit-ids.ts';

const ADAPTER_ID = 'pdf';
const ADAPTER_VERSION = '1.0.0';
/** Pages that are checked on their own have no file behind them. */
export const INTERNAL_FILE_HASH = '0'.repeat(64);

/**
 * These roles pass through in both directions. Any other role becomes 'unknown' on the way in and
 * undefined on the way back.
 */
const BLOCK_ROLES: PdfSourceRole[] = ['body', 'watermark', 'uncertain_ocr', 'annotation'];
/**
 * A warning without an entry here yields no code, but its text still travels in the unit's
 * warnings.
 */
const PAGE_WARNING_CODES: Record<string, WarningCode | undefined> = {
  native_visual_text_conflict: 'hidden-text-conflict',
};

export interface PdfPagesInput {
  pages: readonly PdfSourcePage[];
  fileName: string;
  fileHash: string;
  ocrProviderId?: string;
  diagnostics?: DocumentDiagnostics;
}

/** The id that a block has as long as no other block of the document has it too. */
export function pdfBlockId(pageNumber: number, block: PdfTextBlock, blockIndex: number): string {
  // An empty sourceId counts as missing: the first block of page 3 is then p3:block0.
  return block.sourceId || `p${pageNumber}:block${blockIndex}`;
}

/**
 * Turns one block into one unit with a single anchor. The text goes in unchanged as both raw and
 * normalised text, which is why the offset map is the identity. The id is reserved in usedIds, so
 * calls for one document must share that set.
 */
function pdfBlockToSourceUnit(
  page: Pick<PdfSourcePage, 'pageNumber' | 'sourceWarnings'>,
  block: PdfTextBlock,
  blockIndex: number,
  usedIds: Set<string>,
): SourceUnit | undefined {
  // Blocks without text yield no unit, but they still count in blockIndex, so a generated id names
  // the place in page.textBlocks.
  if (!block.text) return undefined;
  const { pageNumber, sourceWarnings: warnings = [] } = page;
  const charBoxes = (block.sourceCharBoxes ?? []).flatMap(anchorCharBox);
  const warningCodes = warnings.flatMap((warning) => PAGE_WARNING_CODES[warning] ?? []);
  // Optional fields are left out instead of being set to undefined. Group 0 is kept, because only
  // undefined means that there is no group.
  return {
    unitId: takeFreeId(pdfBlockId(pageNumber, block, blockIndex), usedIds, 2),
    role: unitRole(block),
    rawText: block.text,
    normalizedText: block.text,
    offsetMap: { identity: true },
    anchors: [
      {
        pageId: pageNumber,
        rect: { x: block.x, y: block.y, width: block.width, height: block.height },
        ...(charBoxes.length > 0 && { charBoxes }),
        ...(block.sourceGroup !== undefined && {
          structureRef: { path: [TEXT_GROUP, String(block.sourceGroup)] },
        }),
        ...(block.vectorTableCell && { tableCell: block.vectorTableCell }),
        ...(block.startsCell && { startsCell: true }),
      },
    ],
    ...((block.qualitySource === 'native_text' || block.qualitySource === 'ocr') && {
      qualitySource: block.qualitySource,
    }),
    ...(warningCodes.length > 0 && { warningCodes }),
    ...(warnings.length > 0 && { warnings }),
  };
}

function unitRole({ sourceRole }: PdfTextBlock): UnitRole {
  return sourceRole && BLOCK_ROLES.includes(sourceRole) ? sourceRole : 'unknown';
}

/**
 * Reduces the points of a character to an upright box of left, top, right and bottom. Points with
 * a coordinate that is not finite are ignored: (10, 5), (NaN, 8) and (30, 20) give 10, 5, 30, 20.
 * With fewer than two usable points the character is dropped through the empty array.
 */
function anchorCharBox({ char, bbox }: SourceCharBox): AnchorCharBox[] {
  const points = bbox.filter(([x, y]) => Number.isFinite(x) && Number.isFinite(y));
  if (points.length < 2) return [];
  const xs = points.map(([x]) => x);
  const ys = points.map(([, y]) => y);
  return [{ text: char, bbox: [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)] }];
}

/**
 * Keeps the block beside its unit, because the unit does not carry fonts, advances and the like.
 */
interface UnitOfBlock {
  unit: SourceUnit;
  block: PdfTextBlock;
}

function unitsOfPages(pages: readonly PdfSourcePage[]): UnitOfBlock[] {
  // One set for all pages: ids must be unique in the whole document, not just on a page.
  const usedIds = new Set<string>();
  return pages.flatMap((page) =>
    page.textBlocks.flatMap((block, blockIndex) => {
      const unit = pdfBlockToSourceUnit(page, block, blockIndex, usedIds);
      return unit ? [{ unit, block }] : [];
    }),
  );
}

export function pdfPagesToSourceDocument(input: PdfPagesInput): SourceDocument {
  return toDocument(
    input,
    unitsOfPages(input.pages).map(({ unit }) => unit),
  );
}

function toDocument(input: PdfPagesInput, units: SourceUnit[]): SourceDocument {
  const { pages, fileName, fileHash, ocrProviderId, diagnostics } = input;
  // Watermark records travel beside the units in a sidecar, which is absent when no page has any.
  const watermarks = pages.flatMap((page) => page.watermarks ?? []);
  return {
    version: SOURCE_CONTRACT_VERSION,
    format: 'pdf',
    units,
    provenance: {
      file: { name: fileName, hash: fileHash },
      producer: {
        adapterId: ADAPTER_ID,
        adapterVersion: ADAPTER_VERSION,
        ...(ocrProviderId && { ocrProviderId }),
      },
    },
    ...(watermarks.length > 0 && {
      sidecars: { [WATERMARK_SIDECAR]: { version: 1, payload: { pages: watermarks } } },
    }),
    ...(diagnostics && { diagnostics }),
  };
}

/** The page with normalised texts and rebuilt lines; it may be used only when the check passed. */
export function assemblePdfPageLayoutAware(page: PdfSourcePage): {
  page: PdfSourcePage;
  conformancePassed: boolean;
} {
  const sources = unitsOfPages([page]);
  // Units are matched to their blocks by id after normalisation, so the lookup does not depend on
  // their order or number. An id that is not found gives a block without source fields.
  const blockOf = new Map(sources.map(({ unit, block }) => [unit.unitId, block]));
  const document = normalizeSourceDocument(
    toDocument(
      { pages: [page], fileName: 'canonical-page.pdf', fileHash: INTERNAL_FILE_HASH },
      sources.map(({ unit }) => unit),
    ),
    { assemblyPolicy: 'pdf-layout-aware-v1' },
  );
  // The text, the block offsets and the segments all refer to globalText, so they must come from
  // the same document. The page is returned even when the check fails; the caller has to look at
  // conformancePassed.
  return {
    conformancePassed: runCanonicalDocumentConformance(document).passed,
    page: {
      pageNumber: page.pageNumber,
      text: document.globalText,
      rawText: document.globalText,
      textBlocks: document.units.map((unit) =>
        toAssembledBlock(unit, blockOf.get(unit.unitId), page.pageNumber),
      ),
      pageWidth: page.pageWidth,
      pageHeight: page.pageHeight,
      sourceSegments: segmentsOf(document.units, document.globalText),
      sourceVersion: page.sourceVersion,
      sourceWarnings: page.sourceWarnings,
      ...(page.watermarks && { watermarks: page.watermarks }),
      canonicalMeta: {
        assembly: document.assembly,
        normalizationSpecVersion: NORMALIZATION_SPEC_VERSION,
      },
    },
  };
}

/** Fonts, character boxes and assembled members come from the source block and stay as they were. */
function toAssembledBlock(
  unit: CanonicalUnit,
  source: PdfTextBlock | undefined,
  pageNumber: number,
): PdfTextBlock {
  const [anchor] = unit.anchors;
  // The unit's own rectangle wins, then the source block's, then zeros.
  const { x = 0, y = 0, width = 0, height = 0 } = anchor.rect ?? source ?? {};
  const { qualitySource } = unit;
  // Keys that are set to undefined here still exist in the block, so the loop below does not bring
  // back a role or quality that was turned down.
  const block: PdfTextBlock = {
    text: unit.text,
    x,
    y,
    width,
    height,
    pageNumber: anchor.pageId ?? pageNumber,
    sourceId: unit.unitId,
    sourceRole: BLOCK_ROLES.find((role) => role === unit.role),
    qualitySource: qualitySource === 'native_text' || qualitySource === 'ocr' ? qualitySource : undefined,
    sourceOffsetMap: unit.offsetMap,
    textStart: unit.globalStart,
    textEnd: unit.globalEnd,
  };
  // The advances are copied unchanged and belong to the text as drawn, so that text is kept once
  // normalisation has altered it. A drawnText from an earlier pass takes precedence.
  if (source?.advances && source.text !== unit.text) block.drawnText = source.drawnText ?? source.text;
  // Only what is missing is added: a copy of the source that then grows takes several times the memory.
  for (const key in source)
    if (!(key in block)) Object.assign(block, { [key]: source[key as keyof PdfTextBlock] });
  return block;
}

/**
 * Only watermarks are told apart by group. Other units give an empty string, so their groups never
 * split a segment.
 */
function textGroupOf(unit: CanonicalUnit): string {
  const [kind, group] = unit.anchors[0].structureRef?.path ?? [];
  return unit.role === 'watermark' && kind === TEXT_GROUP ? group : '';
}

/**
 * Neighbouring units of one role share a segment. Body units at 0–5 and 6–9 followed by a
 * watermark at 10–12 give 0–9 and 10–12: the separator at 5 lies inside the first segment, the one
 * at 9 in neither.
 */
function segmentsOf(units: readonly CanonicalUnit[], text: string): PdfSourceSegment[] {
  const segments: PdfSourceSegment[] = [];
  let previous: CanonicalUnit | undefined;
  for (const unit of units) {
    const open = segments.at(-1);
    if (open && previous?.role === unit.role && textGroupOf(previous) === textGroupOf(unit)) {
      open.end = unit.globalEnd;
    } else {
      segments.push({ role: unit.role, start: unit.globalStart, end: unit.globalEnd, text: '' });
    }
    previous = unit;
  }
  // The texts are cut last, because the end of a segment moves while units are still being added.
  return segments.map((segment) => ({ ...segment, text: text.slice(segment.start, segment.end) }));
}
