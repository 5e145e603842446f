// The paragraphs and table cells of a Word file as units of its reviewed text. Everything is checked against that text
// and against the pages: a document that doesn't fit keeps the units that it has.
import { attribute, isElement, parseXml, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { DocxPackage } from '#main/office/reading/docx-package.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { type ListLabeller, listLabeller } from './list-labels.ts';
import { BULLET, isBodyUnit, type OfficeUnitPlace } from './office-unit.ts';
import { compactForPageMatch, isIgnored } from './page-text.ts';
import { listPlaceOf, type ParagraphStyles, readParagraphStyles } from './paragraph-styles.ts';
import { childOf, columnsBefore, nearest, settingOf } from './word-elements.ts';

/** A paragraph outside tables, or a table cell. */
interface OfficeRecord {
  text: string;
  place: OfficeUnitPlace;
}

/**
 * One for the whole document, since the labeller's counts run on from paragraphs into table cells
 * and out again.
 */
interface Story {
  styles: ParagraphStyles;
  labelOf: ListLabeller;
}

const CHARACTERS: Readonly<Record<string, string>> = { 'w:tab': '\t', 'w:br': '\n', 'w:cr': '\n' };
/** What the reviewed text of a paragraph doesn't hold either. */
const UNREAD: ReadonlySet<string> = new Set([
  'w:txbxContent',
  'w:drawing',
  'w:pict',
  'w:del',
  'w:moveFrom',
  'w:instrText',
  'w:rt',
]);
const OFF = /^(?:0|false|off)$/i;

/**
 * Undefined means that the file, the pages and the reviewed text disagree. Without units or a
 * source buffer there is nothing to compare, and the document comes back as it was.
 */
export function buildOfficeParagraphDocument(
  request: MarkdownExportRequest,
): CanonicalDocumentSidecar | undefined {
  const { canonicalDocument, sourceBuffer, originalText, officeSourcePages = [] } = request;
  if (!canonicalDocument || !sourceBuffer) return canonicalDocument;
  const records = readRecords(sourceBuffer, request.matches);
  if (!records) return undefined;
  const text = records.map((record) => compactForPageMatch(record.text)).join('');
  const textOfPages = officeSourcePages.map((page) => compactForPageMatch(page.text)).join('');
  // An empty file must not pass as equal to empty pages.
  if (text === '' || text !== textOfPages) return undefined;
  const units = placeRecords(records, text, originalText);
  if (!units) return undefined;
  // Headers, comments and the like aren't read from the file here; they keep their units and
  // follow the new ones.
  const others = canonicalDocument.units.filter((unit) => !isBodyUnit(unit));
  return {
    ...canonicalDocument,
    text: originalText,
    units: [...units, ...others].map((unit, order) => ({ ...unit, order })),
  };
}

/** None when the file can't be read, or has tables whose cells don't stand in plain rows. */
function readRecords(docx: Uint8Array, matches: readonly PIIMatch[]): OfficeRecord[] | undefined {
  try {
    const parts = new DocxPackage(docx);
    const body = parseXml(parts.readXml('word/document.xml') ?? '').root;
    const story: Story = {
      styles: readParagraphStyles(parts.readXml('word/styles.xml')),
      labelOf: listLabeller(maskedNumbering(parts.readXml('word/numbering.xml'), matches)),
    };
    const blocks = nearest(body, 'w:p', 'w:tbl');
    const tables = blocks.filter(({ tag }) => tag === 'w:tbl');
    // One such table gives up the whole file, since its cells would have no certain row or order.
    if (tables.some((table) => nearest(table, 'w:tc').some(isMergedOrNested))) return undefined;
    // Counts tables alone, so paragraphs between them leave no gaps.
    let tableIndex = 0;
    return blocks.flatMap((block) =>
      block.tag === 'w:p' ? [readParagraph(block, story)] : readTable(block, tableIndex++, story),
    );
  } catch {
    return undefined;
  }
}

/** The words around the numbers of a list can name somebody: 张三证据1 */
function maskedNumbering(xml: string | undefined, matches: readonly PIIMatch[]): string | undefined {
  // An empty original is left out because replaceAll would put the mask between all characters.
  const inDrawings = matches.filter(({ original, meta }) => original && meta?.region === 'drawing');
  return inDrawings.reduce((masked, { original, masked: mask, meta }) => {
    const written = typeof meta?.pseudonym === 'string' ? meta.pseudonym : mask;
    // The replacement is a function so that a "$&" in the mask stays literal. Markup characters
    // become "*", as the result is still to be parsed as XML.
    return masked?.replaceAll(original, () => (written ?? '').replace(/[<>&"]/g, '*'));
  }, xml);
}

function isMergedOrNested(cell: XmlElement): boolean {
  return childOf(childOf(cell, 'w:tcPr'), 'w:vMerge') !== undefined || nearest(cell, 'w:tbl').length > 0;
}

function readParagraph(paragraph: XmlElement, { styles, labelOf }: Story): OfficeRecord {
  const properties = childOf(paragraph, 'w:pPr');
  const { headingLevel, isTitle, list } = styles(settingOf(properties, 'w:pStyle'));
  // The paragraph's own list setting goes before that of its style.
  const listPlace = listPlaceOf(properties) ?? list;
  // Also a paragraph without text is counted.
  const label = listPlace && labelOf(listPlace);
  return {
    text: textOf(paragraph),
    place: {
      ...(label && { label: label.isBullet ? BULLET : label.text }),
      ...(headingLevel && { sourceHeadingLevel: headingLevel }),
      ...(isTitle && { sourceTitle: true }),
    },
  };
}

function readTable(table: XmlElement, tableIndex: number, story: Story): OfficeRecord[] {
  return nearest(table, 'w:tr').flatMap((row, rowIndex) => {
    const header = childOf(childOf(row, 'w:trPr'), 'w:tblHeader');
    // The bare element switches the header on; only a value such as "0", "false" or "off" switches
    // it off.
    const repeatHeader = header !== undefined && !OFF.test(attribute(header, 'val') ?? '');
    let colIndex = columnsBefore(row);
    return nearest(row, 'w:tc').map((cell): OfficeRecord => {
      // A missing, unreadable or zero span counts as 1, so that the next cell always moves on.
      // After a cell of span 2 in column 0 comes column 2.
      const colSpan = Math.max(1, Number(settingOf(childOf(cell, 'w:tcPr'), 'w:gridSpan')) || 1);
      const paragraphs = nearest(cell, 'w:p').map((paragraph) => readParagraph(paragraph, story));
      // Only the first paragraph's number becomes the cell's label, but all of them have been read
      // by now, which keeps the counts right.
      const { label } = paragraphs[0]?.place ?? {};
      const place = { label, tableIndex, rowIndex, colIndex, rowSpan: 1, colSpan, repeatHeader };
      colIndex += colSpan;
      return { text: paragraphs.map(({ text }) => text).join('\n'), place };
    });
  });
}

function textOf(element: XmlElement): string {
  // Must come before the descent: deleted text and text boxes hold ordinary runs that would be
  // read otherwise.
  if (UNREAD.has(element.tag)) return '';
  if (element.tag === 'w:t') return element.children.join('');
  return CHARACTERS[element.tag] ?? element.children.filter(isElement).map(textOf).join('');
}

/** Gives every record its stretch of the reviewed text, which begins with `text` but for blanks and the like. */
function placeRecords(
  records: readonly OfficeRecord[],
  text: string,
  originalText: string,
): CanonicalSidecarUnit[] | undefined {
  // Holds, for each compacted character, its offset in the reviewed text. In "付款方式\n\n甲方" the
  // character 甲 is number 4 and stands at 6. The walk ends with the body's text, so labelled lines
  // behind it aren't compared.
  const places: number[] = [];
  for (let at = 0; at < originalText.length && places.length < text.length; at++) {
    const character = originalText[at];
    if (isIgnored(character)) continue;
    if (compactForPageMatch(character) !== text[places.length]) return undefined;
    places.push(at);
  }
  if (places.length < text.length) return undefined;
  let cursor = 0;
  return records.flatMap(({ text: recordText, place }, index) => {
    const { length } = compactForPageMatch(recordText);
    // Empty records give no unit but still use up an index, so the ids can have gaps.
    if (length === 0 && !isNumberedCell(place)) return [];
    // A function because it is read before and after the cursor moves. For 付款方式 the cursor goes
    // from 0 to 4, which gives 0 to 4, and the next record starts at 6. A cell with only a number
    // gets an empty stretch where the text before it ended.
    const end = () => (cursor > 0 ? places[cursor - 1] + 1 : 0);
    const start = length > 0 ? places[cursor] : end();
    cursor += length;
    return [officeUnit(`office-source-${index}`, place, originalText, start, end())];
  });
}

/** The first column of many a table holds nothing but the numbers that the word processor counts. */
const isNumberedCell = ({ label, tableIndex }: OfficeUnitPlace) => !!label && tableIndex !== undefined;

function officeUnit(
  unitId: string,
  place: OfficeUnitPlace,
  originalText: string,
  start: number,
  end: number,
): CanonicalSidecarUnit {
  const isCell = place.tableIndex !== undefined;
  const kind = isCell ? 'table_cell' : 'paragraph';
  // The text is cut from the reviewed text and not from the file, so it matches its offsets
  // exactly. The order is set later, when all units are together.
  return {
    unitId,
    order: 0,
    text: originalText.slice(start, end),
    kind,
    sourceRegion: isCell ? 'table' : 'body',
    globalStart: start,
    globalEnd: end,
    structure: { kind, docx: { ...place } },
    quality: { source: 'native_text' },
    anchors: [{ anchorId: `${unitId}-anchor`, status: 'ok', coordinateSpace: 'docx_text', start, end }],
  };
}
