/*
 * Builds one flat list of text units for a Word document, with counts and notices for the user.
 * `readDocxPartUnits` runs first, on the file's bytes, and its result goes into
 * `buildDocxStructuredInput`, which adds units for body paragraphs, table cells and recognised
 * picture lines. Body units and placed picture lines carry offsets; units of parts and text boxes
 * name only the part they came from. Offsets hold only if the texts passed in are already
 * normalised, and no state outlives a call.
 */
import { buildTableCellUnits } from '#main/canonical/document-tables/word/cell-units.ts';
import type { TableCell } from '#main/canonical/document-tables/word/docx-tables.ts';
import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import {
  type AnchorStatus,
  DOCX_REGIONS,
  DOCX_STRUCTURED_INPUT_VERSION,
  type DocxRegion,
  type DocxStructuredInput,
  type DocxStructuredUnit,
  type DocxUnitKind,
  type DocxUnsupportedRegion,
} from '#shared/docx/structured-input.ts';
import { DocxPackage } from './docx-package.ts';
import { type PartRole, readPartRoles } from './part-roles.ts';
import { joinParagraphs, readStory, type StoryParagraph } from './story.ts';
import { normalizeDocxText } from './text-form.ts';

export interface DocxStructuredInputSource {
  /** From `readDocxPartUnits`. */
  partUnits: readonly DocxStructuredUnit[];
  /**
   * Their text may also stand in `bodyText`, and then it appears in the record as a body unit too.
   */
  tableCells: TableCell[];
  /** In the form of `normalizeDocxText`. */
  bodyText: string;
  /**
   * True brings the notices for header and footer even if neither gave a unit.
   */
  hasHeaderFooter: boolean;
  /** In the same form, as it stands in the scanned text. */
  imageText: string;
  /** Where the picture text begins in the scanned text, or -1. */
  imageRegionStart: number;
  /**
   * The order counts: a picture's index becomes its `imageId`, and the lines are searched for in
   * `imageText` from front to back.
   */
  ocrImageInfos: readonly DocxOcrImageInfo[];
  /** Pictures that nobody has looked at yet. */
  unreadImageCount?: number;
  /** Pictures of whose text much was misread or missed. */
  unclearImageCount?: number;
}

/**
 * `nextCursor` is there in both cases, so a caller can go on searching after a miss.
 */
type AnchorResult =
  | { anchorStatus: 'ok'; start: number; end: number; nextCursor: number }
  | { anchorStatus: 'missing'; nextCursor: number };

/**
 * The common first half of each reason; it ends in a comma because the entries below complete the
 * sentence.
 */
const APPROXIMATE_ANCHORS = '已进入结构化 sidecar，但当前主要提供近似锚点，';
/**
 * The notices come out in this order. Footnotes and endnotes have no entry, though their units are
 * approximate as well.
 */
const APPROXIMATE_REGIONS: readonly (readonly [DocxRegion, string])[] = [
  ['header', `${APPROXIMATE_ANCHORS}尚未接入正式命中定位。`],
  ['footer', `${APPROXIMATE_ANCHORS}尚未接入正式命中定位。`],
  ['comment', `${APPROXIMATE_ANCHORS}尚未接入正式命中定位。`],
  ['textbox', `${APPROXIMATE_ANCHORS}且文本框与正文可能有重复文本。`],
];

/**
 * A role without an entry has no region: such a part gives no unit of its own and is read only for
 * its text boxes.
 */
const REGION_OF_ROLE: Partial<Record<PartRole, DocxRegion>> = {
  header: 'header',
  footer: 'footer',
  footnotes: 'footnote',
  endnotes: 'endnote',
  comments: 'comment',
};
/**
 * Tested against the lower-cased name, so the pattern needs no other case.
 */
const WORD_XML = /^word\/.*\.xml$/;

/**
 * Looks for the normalised needle at or behind the cursor. A hit moves the cursor to its end, so a
 * repeated line finds its next occurrence and not the same one again. A miss leaves the cursor
 * where it was, and later lines can still be found: in “[图片OCR] 张三 李四” the line 李 四 is found at 11
 * to 13, and after a failed 王五 the search goes on from 13.
 */
function findAnchorFromCursor(text: string, needle: string, cursor: number): AnchorResult {
  const from = Math.max(0, cursor);
  const wanted = normalizeDocxText(needle).trim();
  const start = text && wanted ? text.indexOf(wanted, from) : -1;
  if (start < 0) return { anchorStatus: 'missing', nextCursor: text && wanted ? cursor : from };
  const end = start + wanted.length;
  return { anchorStatus: 'ok', start, end, nextCursor: end };
}

// A paragraph with a line break of its own holds single line feeds.
const BLOCK = /[^\n]+(?:\n[^\n]+)*/g;
/**
 * For a text without blank lines, where `BLOCK` would take everything as a single paragraph.
 */
const LINE = /[^\n]+/g;

/** The paragraphs of the body text. Blank lines part them, except in the text of the compatibility reader. */
export function buildDocxBodyUnits(bodyText: string): DocxStructuredUnit[] {
  const units: DocxStructuredUnit[] = [];
  // With a blank line somewhere, 甲\n乙\n\n丙 gives 甲\n乙 and 丙; without one, 甲\n乙 gives two units.
  for (const { 0: piece, index } of bodyText.matchAll(bodyText.includes('\n\n') ? BLOCK : LINE)) {
    const text = piece.trim();
    if (!text) continue;
    // Adds the length of the leading blanks: for “ 乙” at index 2 that is 2 + 2 - 1 = 3. The end
    // follows from the trimmed text, so blanks at either side lie outside the span.
    const start = index + piece.length - piece.trimStart().length;
    const span = { start, end: start + text.length };
    // Counts the units made so far, so that pieces of mere white space leave no gap in the
    // numbers.
    const paragraphIndex = units.length;
    units.push({
      unitId: `body-${paragraphIndex}`,
      sourceRegion: 'body',
      kind: 'paragraph',
      text,
      anchorStatus: 'ok',
      ...span,
      structure: { paragraphIndex },
      anchor: { paragraphIndex, ...span },
    });
  }
  return units;
}

export function buildDocxStructuredInput(source: DocxStructuredInputSource): DocxStructuredInput {
  const units = [
    ...buildDocxBodyUnits(source.bodyText),
    ...buildTableCellUnits(source.tableCells),
    ...source.partUnits,
    ...buildImageUnits(source),
  ];
  // Holds only regions that occur, which is why the diagnostics below fall back to 0.
  const regionCounts: Partial<Record<DocxRegion, number>> = {};
  for (const { sourceRegion } of units) regionCounts[sourceRegion] = (regionCounts[sourceRegion] ?? 0) + 1;
  return {
    schemaVersion: DOCX_STRUCTURED_INPUT_VERSION,
    supportedRegions: [...DOCX_REGIONS],
    unsupportedRegions: listUnsupportedRegions(source, regionCounts),
    units,
    diagnostics: {
      hasHeaderFooter: source.hasHeaderFooter,
      unitCount: units.length,
      regionCounts,
      bodyParagraphCount: regionCounts.body ?? 0,
      tableCellCount: regionCounts.table ?? 0,
      textboxCount: regionCounts.textbox ?? 0,
      imageLineCount: regionCounts.image ?? 0,
    },
  };
}

/**
 * A notice says that a region is handled with limits; the region may well have units in the
 * record. Without either image count there is no picture notice.
 */
function listUnsupportedRegions(
  { hasHeaderFooter, unreadImageCount = 0, unclearImageCount = 0 }: DocxStructuredInputSource,
  regionCounts: Partial<Record<DocxRegion, number>>,
): DocxUnsupportedRegion[] {
  const notices = APPROXIMATE_REGIONS.filter(
    ([region]) => regionCounts[region] || (hasHeaderFooter && (region === 'header' || region === 'footer')),
  ).map(([region, reason]) => ({ region, reason, userVisible: true }));
  const pictures = [
    unreadImageCount > 0 && `有 ${unreadImageCount} 张图片尚未识别文字，其中可能有敏感信息，请人工核查。`,
    unclearImageCount > 0 && `有 ${unclearImageCount} 张图片不够清晰，文字未能可靠识别，请人工检查。`,
  ];
  // Both sentences share one notice. The filter is needed because `join` would write a false entry
  // out as the word “false”.
  const reason = pictures.filter(Boolean).join('');
  if (reason) notices.push({ region: 'image', reason, userVisible: true });
  return notices;
}

interface WordPart {
  /** As stored. */
  name: string;
  /**
   * Undefined for a part that is here only because of its text boxes.
   */
  region: DocxRegion | undefined;
  /**
   * Those inside text boxes are among them, so a header's unit includes the text of its boxes.
   */
  paragraphs: StoryParagraph[];
}

/** The parts with text of their own, and those that can hold text boxes. */
function readWordParts(docx: DocxPackage): WordPart[] {
  const roles = readPartRoles(docx);
  const parts: WordPart[] = [];
  // The order of the names decides the numbers in the unit ids.
  for (const name of docx.names) {
    const role = roles.get(name);
    // XML below word/ is let through without a role, since it may still hold a text box.
    if (!role && !WORD_XML.test(name.toLowerCase())) continue;
    const region = role && REGION_OF_ROLE[role];
    const xml = docx.readXml(name) ?? '';
    // The plain search for the element's name spares parsing parts that have neither a region nor
    // a text box.
    if (region || xml.includes('txbxContent')) parts.push({ name, region, paragraphs: readStory(xml) });
  }
  return parts;
}

/** The units of headers, notes, comments and text boxes. */
export function readDocxPartUnits(bytes: Uint8Array): DocxStructuredUnit[] {
  // The parts are read once and serve both builders.
  const parts = readWordParts(new DocxPackage(bytes));
  return [...buildPartUnits(parts), ...buildTextboxUnits(parts)];
}

/**
 * Makes one unit for a whole part, so all footnotes of a file share one. The number in the id runs
 * on across regions.
 */
function buildPartUnits(parts: readonly WordPart[]): DocxStructuredUnit[] {
  const units: DocxStructuredUnit[] = [];
  for (const { name, region, paragraphs } of parts) {
    // Undefined without a region and empty without text; either way the part is passed over.
    const text = region && joinParagraphs(paragraphs);
    if (!text) continue;
    units.push({
      unitId: `${region}-${units.length + 1}`,
      sourceRegion: region,
      kind: `${region}_part` as DocxUnitKind,
      text,
      anchorStatus: 'approximate',
      anchor: { partName: name },
    });
  }
  return units;
}

function buildTextboxUnits(parts: readonly WordPart[]): DocxStructuredUnit[] {
  const units: DocxStructuredUnit[] = [];
  for (const { name, region, paragraphs } of parts) {
    // The text of these boxes already stands in the unit of the header or footer.
    if (region === 'header' || region === 'footer') continue;
    for (const box of groupByTextbox(paragraphs)) {
      const text = joinParagraphs(box);
      if (!text) continue;
      // Starts at 1 and runs on across parts; boxes without text take no number.
      const textboxIndex = units.length + 1;
      units.push({
        unitId: `textbox-${textboxIndex}`,
        sourceRegion: 'textbox',
        kind: 'textbox',
        text,
        anchorStatus: 'approximate',
        anchor: { partName: name, textboxIndex },
      });
    }
  }
  return units;
}

/**
 * Box numbers are compared within one part only, as the caller passes one part at a time. The map
 * keeps insertion order, so the boxes come in the order of their first paragraphs.
 */
function groupByTextbox(paragraphs: readonly StoryParagraph[]): Iterable<StoryParagraph[]> {
  const boxes = new Map<number, StoryParagraph[]>();
  for (const paragraph of paragraphs) {
    // Compared with undefined, so that a box numbered 0 would still count.
    if (paragraph.textbox === undefined) continue;
    const box = boxes.get(paragraph.textbox);
    if (box) box.push(paragraph);
    else boxes.set(paragraph.textbox, [paragraph]);
  }
  return boxes.values();
}

function buildImageUnits(source: DocxStructuredInputSource): DocxStructuredUnit[] {
  if (!source.imageText || source.ocrImageInfos.length === 0) return [];
  const units: DocxStructuredUnit[] = [];
  // One cursor for all pictures: the same line in two pictures gets two successive places.
  let cursor = 0;
  for (const [imageId, { path, lines }] of source.ocrImageInfos.entries()) {
    // Starts anew for each picture and counts only lines with text.
    let ocrLineIndex = 0;
    for (const line of lines) {
      const text = normalizeDocxText(line.text).trim();
      if (!text) continue;
      const found = findAnchorFromCursor(source.imageText, line.text, cursor);
      cursor = found.nextCursor;
      const anchorStatus: AnchorStatus = found.anchorStatus;
      // A line that was found keeps the status ok even when the region's start is -1, but then it
      // gets no offsets, as they would count from nowhere.
      const isPlaced = found.anchorStatus === 'ok' && source.imageRegionStart >= 0;
      units.push({
        unitId: `image-${imageId + 1}-${ocrLineIndex}`,
        sourceRegion: 'image',
        kind: 'ocr_line',
        text,
        anchorStatus,
        ...(isPlaced && {
          start: source.imageRegionStart + found.start,
          end: source.imageRegionStart + found.end,
        }),
        structure: { imageId, ocrLineIndex, sourceImagePath: path },
        anchor: { sourceImagePath: path, bbox: line.bbox },
      });
      ocrLineIndex++;
    }
  }
  return units;
}
