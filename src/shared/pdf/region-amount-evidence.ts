// Writes amounts that the user accepted from a selected page region into the canonical document, so that the
// export finds each masked text with its place. The back end and the review page run the same code.

import { charBoxesBounds, scaleRect } from '../geometry/box-math.ts';
import type { Rect, SourceCharBox } from '../geometry/boxes.ts';
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarPage,
  type CanonicalSidecarUnit,
  type PdfRegionEvidence,
  type RegionAmountSpan,
} from './canonical-sidecar.ts';
import { pageOfUnit, withAllUnits } from './packed-units.ts';
import {
  charBoxFromRect,
  isRegionAmountText,
  locateNormalizedAmount,
  normalizedCharIndex,
  normalizeRegionAmount,
  regionOverlap,
  regionRectArea,
  regionRectsCoincide,
  validRegionRect,
} from './region-amount-rules.ts';
import { locateSourceBlockSpan } from './span-location.ts';

const PENDING_CONTRACT = 'pdf-region-pending-v1';

/** Where an amount stands in a unit, and the character boxes that showed it. */
interface AmountPlace {
  start: number;
  end: number;
  boxes?: { first: number; last: number };
}

export function mergePdfRegionEvidence(
  document: CanonicalDocumentSidecar | null | undefined,
  evidence: readonly PdfRegionEvidence[],
): CanonicalDocumentSidecar | null {
  if (evidence.length === 0) return document ?? null;
  const records = (document?.pdfRegionEvidence ?? []).map((entry) => ({ ...entry }));
  if (!document || document.extractionMeta?.sourceContracts?.includes(PENDING_CONTRACT)) {
    for (const entry of evidence) recordEvidence(records, entry, false);
    return pendingDocument(records);
  }

  const whole = withAllUnits(document);
  const copy: CanonicalDocumentSidecar = {
    ...whole,
    units: whole.units.map((unit) => ({
      ...unit,
      anchors: (unit.anchors ?? []).map((anchor) => ({ ...anchor })),
    })),
    pages: [...(document.pages ?? [])],
  };
  for (const entry of evidence) {
    if (!entry.text || !validRegionRect(entry.bbox) || !(entry.pageWidth > 0 && entry.pageHeight > 0))
      continue;
    recordEvidence(records, entry, placeAmount(copy, entry));
  }
  const { offsetMap: _staleMap, ...result } = copy;
  return {
    ...result,
    normalizedText: copy.text,
    units: copy.units
      .sort((a, b) => a.globalStart - b.globalStart)
      .map((unit, order) => ({ ...unit, order })),
    pdfRegionEvidence: records,
  };
}

/** Keeps the evidence until there is a document that it can go into. */
function pendingDocument(pdfRegionEvidence: PdfRegionEvidence[]): CanonicalDocumentSidecar {
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileType: 'pdf',
    text: '',
    units: [],
    pages: [],
    pdfRegionEvidence,
    extractionMeta: {
      builtAt: new Date().toISOString(),
      builderVersion: PENDING_CONTRACT,
      adapter: 'pdf-ocr-pages',
      sourceContracts: [PENDING_CONTRACT],
    },
  };
}

function recordEvidence(records: PdfRegionEvidence[], entry: PdfRegionEvidence, resolved: boolean): void {
  const share = (record: PdfRegionEvidence): Rect =>
    scaleRect(record.bbox, 1 / record.pageWidth, 1 / record.pageHeight);
  const copy = { ...entry, bbox: { ...entry.bbox }, resolved };
  const known = records.findIndex(
    (record) => record.pageNumber === entry.pageNumber && regionRectsCoincide(share(record), share(entry)),
  );
  if (known >= 0) records[known] = copy;
  else records.push(copy);
}

function placeAmount(document: CanonicalDocumentSidecar, entry: PdfRegionEvidence): boolean {
  const page = pageRecord(document, entry);
  const area = scaleRect(
    entry.bbox,
    (page.width || entry.pageWidth) / entry.pageWidth,
    (page.height || entry.pageHeight) / entry.pageHeight,
  );
  const touched = document.units.filter(
    (unit) =>
      pageOfUnit(unit) === entry.pageNumber && rectsOf(unit).some((rect) => regionOverlap(rect, area) > 0),
  );
  if (touched.length === 0) {
    insertUnit(document, entry, area);
    return true;
  }
  for (const unit of touched) {
    const place = findAmount(unit, entry.text, area);
    const inStep =
      Number.isInteger(unit.globalStart) &&
      document.text.slice(unit.globalStart, unit.globalEnd) === unit.text;
    if (!place || !inStep) continue;
    writeAmount(document, unit, entry.text, area, place);
    return true;
  }
  return false;
}

function rectsOf(unit: CanonicalSidecarUnit): Rect[] {
  return unit.anchors.flatMap((anchor) => anchor.rects ?? []);
}

function pageRecord(document: CanonicalDocumentSidecar, entry: PdfRegionEvidence): CanonicalSidecarPage {
  const { pageNumber, pageWidth: width, pageHeight: height } = entry;
  document.pages ??= [];
  let page = document.pages.find((record) => record.pageNumber === pageNumber);
  if (!page) {
    page = {
      pageId: `page-${pageNumber}`,
      pageNumber,
      width,
      height,
      assetType: 'rendered_page',
      coordinateSpace: 'pdf_rendered_page',
    };
    document.pages.push(page);
  }
  return page;
}

const partOf = (unit: CanonicalSidecarUnit) => unit.structure?.ocr ?? unit.structure?.pdf;

function findAmount(unit: CanonicalSidecarUnit, amount: string, area: Rect): AmountPlace | undefined {
  const [rect] = rectsOf(unit);
  if (!rect) return undefined;
  const { charBoxes = [], regionAmountSpans = [] } = partOf(unit) ?? {};
  const block = {
    x: rect.x,
    y: rect.y,
    width: rect.width,
    height: rect.height,
    text: unit.text,
    sourceCharBoxes: charBoxes,
    qualitySource: unit.quality?.source === 'native_text' ? ('native_text' as const) : ('ocr' as const),
  };
  const byText = locateNormalizedAmount(unit.text, amount).find(({ start, end }) => {
    const box = locateSourceBlockSpan(block, start, end);
    if (box && regionRectsCoincide(box, area)) return true;
    return regionAmountSpans.some(
      (span) => span.start === start && span.end === end && regionRectsCoincide(span.bbox, area),
    );
  });
  if (byText) return byText;
  const byBoxes = findByCharacterBoxes(unit.text, charBoxes, area);
  if (byBoxes) return byBoxes;
  return isRegionAmountText(unit.text) && regionRectsCoincide(rect, area)
    ? { start: 0, end: unit.text.length }
    : undefined;
}

/** The characters that lie mostly inside the area, when together they fill it. */
function findByCharacterBoxes(text: string, boxes: SourceCharBox[], area: Rect): AmountPlace | undefined {
  const index = normalizedCharIndex(text);
  const spelt = boxes.map((box) => normalizeRegionAmount(box.char));
  if (boxes.length === 0 || spelt.join('') !== index.text) return undefined;
  let place: Required<AmountPlace> | undefined;
  let offset = 0;
  for (const [position, characters] of spelt.entries()) {
    const from = offset;
    offset += characters.length;
    const bounds = charBoxesBounds([boxes[position]]);
    if (!bounds || characters === '') continue;
    if (regionOverlap(bounds, area) <= Math.max(regionRectArea(bounds), 1e-9) / 2) continue;
    place ??= { start: index.starts[from], end: 0, boxes: { first: position, last: position } };
    place.end = index.ends[offset - 1];
    place.boxes.last = position;
  }
  if (!place) return undefined;
  const bounds = charBoxesBounds(boxes.slice(place.boxes.first, place.boxes.last + 1));
  return bounds && regionRectsCoincide(bounds, area) ? place : undefined;
}

function writeAmount(
  document: CanonicalDocumentSidecar,
  unit: CanonicalSidecarUnit,
  amount: string,
  area: Rect,
  { start, end, boxes }: AmountPlace,
): void {
  const coversUnit = start === 0 && end === unit.text.length;
  const change = amount.length - (end - start);
  if (unit.text.slice(start, end) !== amount) {
    replaceText(document, unit.globalStart + start, end - start, amount, unit);
    unit.text = unit.text.slice(0, start) + amount + unit.text.slice(end);
    unit.normalizedText = normalizeRegionAmount(unit.text);
    delete unit.offsetMap;
  }

  const { charBoxes, regionAmountSpans = [], ...part } = partOf(unit) ?? {};
  const kept = regionAmountSpans.flatMap((span): RegionAmountSpan[] => {
    if (span.end <= start) return [span];
    return span.start >= end ? [{ ...span, start: span.start + change, end: span.end + change }] : [];
  });
  let newBoxes = change === 0 ? charBoxes : undefined;
  if (boxes && charBoxes) {
    newBoxes = [
      ...charBoxes.slice(0, boxes.first),
      charBoxFromRect(amount, area),
      ...charBoxes.slice(boxes.last + 1),
    ];
  } else if (coversUnit) {
    newBoxes = [charBoxFromRect(amount, area)];
  }
  unit.structure = {
    ...unit.structure,
    [unit.structure?.ocr ? 'ocr' : 'pdf']: {
      ...part,
      ...(newBoxes && { charBoxes: newBoxes }),
      regionAmountSpans: [...kept, { text: amount, start, end: start + amount.length, bbox: area }],
    },
  };
}

/** Replaces a stretch of the document text and moves everything behind it; the owner grows with it. */
function replaceText(
  document: CanonicalDocumentSidecar,
  position: number,
  length: number,
  text: string,
  owner?: CanonicalSidecarUnit,
): void {
  const change = text.length - length;
  const end = position + length;
  document.text = document.text.slice(0, position) + text + document.text.slice(end);
  for (const unit of document.units) {
    const owns = unit === owner;
    const moves = !owns && unit.globalStart >= end;
    if (moves) unit.globalStart += change;
    if (owns || moves) unit.globalEnd += change;
    for (const anchor of unit.anchors) {
      const follows = moves && anchor.start !== undefined && anchor.start >= end;
      if (anchor.start !== undefined && follows) anchor.start += change;
      if (anchor.end !== undefined && (owns || follows)) anchor.end += change;
    }
  }
}

/** An amount where the document has no text at all becomes a line of its own behind its page. */
function insertUnit(document: CanonicalDocumentSidecar, entry: PdfRegionEvidence, area: Rect): void {
  const { pageNumber, text } = entry;
  const position = endOfPage(document, pageNumber);
  const before = position > 0 && document.text[position - 1] !== '\n' ? '\n' : '';
  const after = position < document.text.length && document.text[position] !== '\n' ? '\n' : '';
  replaceText(document, position, 0, before + text + after);
  const start = position + before.length;
  const end = start + text.length;
  document.units.push({
    unitId: `region-source-${pageNumber}-${area.x.toFixed(3)}-${area.y.toFixed(3)}`,
    order: 0,
    kind: 'ocr_line',
    sourceRegion: 'image',
    pageNumber,
    text,
    globalStart: start,
    globalEnd: end,
    quality: { source: 'ocr' },
    structure: {
      kind: 'ocr_line',
      ocr: {
        charBoxes: [charBoxFromRect(text, area)],
        regionAmountSpans: [{ text, start: 0, end: text.length, bbox: area }],
      },
    },
    anchors: [
      {
        anchorId: `region-anchor-${pageNumber}-${start}`,
        status: 'ok',
        coordinateSpace: 'pdf_text',
        pageNumber,
        start,
        end,
        rects: [area],
      },
    ],
  });
}

function endOfPage(document: CanonicalDocumentSidecar, pageNumber: number): number {
  let end = -1;
  let next = document.text.length;
  for (const unit of document.units) {
    const page = pageOfUnit(unit) ?? 0;
    if (page === pageNumber) end = Math.max(end, unit.globalEnd);
    else if (page > pageNumber) next = Math.min(next, unit.globalStart);
  }
  return end >= 0 ? end : next;
}
