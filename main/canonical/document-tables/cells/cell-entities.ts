// Finds sensitive values in table cells, from the structure of the tables and from the name model.

import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { oncePer } from '#main/base/lazily.ts';
import type { NameSearch } from '#main/engine/name-search.ts';
import { applyFinalEntityFpGate } from '#main/engine/names/dropped/gate.ts';
import { headerInPlainWords } from '#main/entities/fields/header-words.ts';
import { withoutHeadingMarks } from '#main/entities/fields/heading-marks.ts';
import { fieldOfLabel } from '#main/entities/fields/labelled-fields.ts';
import { isListedWord } from '#main/entities/fields/listed-words.ts';
import { isRoomNumber } from '#main/entities/fields/room-numbers.ts';
import { headingsOfNameParts, mayBeNamePart } from '#main/entities/fields/split-names.ts';
import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import { isLoneSurname } from '#main/entities/people/surnames.ts';
import { isAbortError } from '#shared/abort-error.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import { CODE_LIKE_ENTITY_TYPES } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { numericTable } from '../numbers/table-numbers.ts';
import { anchorTableMatchesToBody } from '../table-anchoring.ts';
import { TableFindings } from '../table-findings.ts';
import { type GridCell, nearestLeft, type TableGrid, tableGrids } from '../table-grid.ts';
import { labelReader, toLabelKey } from '../table-labels.ts';
import { finishTableMatches } from '../table-match-merge.ts';
import { type TableCell, tableCellKey } from '../word/docx-tables.ts';
import { type CellField, cellFields, cellsOfWords, deniedNames } from './cell-fields.ts';
import { detectNerTableCellEntities, type NerCellOptions } from './ner-cells.ts';
import { readColumnProfiles, STRUCTURE_RULES } from './structure-rules.ts';

/** Numbers with a format of their own, which need no label. */
const isIdentifier = ({ type }: PIIMatch) =>
  type === 'case_number' || CODE_LIKE_ENTITY_TYPES.has(normalizeEntityType(type));
/**
 * Stands in for whatever confidence the scan or matchOf gave, so all matches of scanCellFormats
 * weigh the same.
 */
const FORMAT_CONFIDENCE = 0.95;
/**
 * A shorter text is dropped before the room-number question too: 12 yields nothing here, while 201
 * goes on.
 */
const SHORTEST_IDENTIFIER = 3;
/**
 * A cell of exactly 200 characters is still scanned, one of 201 isn't.
 */
const LONGEST_SCANNED_CELL = 200;

export interface TableDetectionOptions extends NerCellOptions {
  /** Places each match in the body text. */
  anchorToBodyText?: boolean;
  /** Also judges whole columns by the shape of their values. */
  enableColumnProfile?: boolean;
  /** Without it a long cell is read with the text only. On a page, its lines break numbers and mail addresses there. */
  scansLongCells?: boolean;
}

/**
 * Runs the structure rules on each grid, then the format scan, then the name model, and merges the
 * results at the end. The order matters: the format scan leaves out what the rules have found. If
 * the model fails, the findings of the first two steps are still returned.
 */
export async function detectTableCellEntities(
  cells: readonly TableCell[],
  bodyText: string,
  sourceKind: string,
  search: NameSearch,
  {
    anchorToBodyText = true,
    enableColumnProfile = false,
    scansLongCells = false,
    onProgress,
    confirmedSemanticCellKeys,
  }: TableDetectionOptions = {},
): Promise<PIIMatch[]> {
  // An empty body ends the work only if matches are to be anchored in it; without anchoring, the
  // cells are enough.
  if (cells.length === 0 || (anchorToBodyText && !bodyText)) return [];
  const labels = labelReader();
  // The rules run in this order and write into one TableFindings per grid, so column profiles come
  // after the fixed rules.
  const rules = enableColumnProfile ? [...STRUCTURE_RULES, readColumnProfiles] : STRUCTURE_RULES;
  const structural = tableGrids(cells).flatMap((grid) => {
    const table = numericTable(grid);
    const findings = new TableFindings(table, sourceKind);
    for (const rule of rules) rule(table, findings, labels);
    return applyFinalEntityFpGate([...findings.matches]).filter(isInTable);
  });
  const longest = scansLongCells ? Number.POSITIVE_INFINITY : LONGEST_SCANNED_CELL;
  structural.push(...scanCellFormats(cells, structural, sourceKind, longest));
  // Holds whole cell texts. A match of the model is dropped if it covers the entire cell, while a
  // name within a longer text has another key and stays.
  const denied = new Set(deniedNames(cells).map((value) => valueKey(value.valueCell, value)));
  // Kept so that the catch below can tell an error thrown by the caller's own callback from a
  // failure of the model.
  let callerError: unknown = null;
  const tellCaller: NerCellOptions['onProgress'] = (done, total) => {
    try {
      onProgress?.(done, total);
    } catch (error) {
      callerError = error;
      throw error;
    }
  };
  const nerOptions = { onProgress: tellCaller, confirmedSemanticCellKeys };
  const read = await detectNerTableCellEntities(cells, sourceKind, labels, nerOptions).catch(
    (error: unknown): PIIMatch[] => {
      // Cancelling and the caller's own error must reach the caller. Swallowed here, they would
      // look like a search that found no names.
      if (isAbortError(error) || error === callerError) throw error;
      // What the structure shows stays, and whoever reviews it is told.
      search.hasOnlyRules = true;
      appendCrashLog(`names in tables not searched format=${sourceKind} code=${crashLogCode(error)}`);
      return [];
    },
  );
  const ofWords = new Map(cellsOfWords(cells).map((found) => [tableCellKey(found.cell), found]));
  const isListed = (match: PIIMatch) => {
    const listed = ofWords.get(tableCellKey(match.meta));
    return listed !== undefined && isListedWord(listed.heading, listed.cell.text, match);
  };
  // Denied values and listed words are held against the model's matches alone; what the structure
  // or a format showed isn't filtered by them.
  const ner = applyFinalEntityFpGate(read).filter(
    (match) => isInTable(match) && !denied.has(valueKey(match.meta, match)) && !isListed(match),
  );
  const place = (matches: readonly PIIMatch[]) => anchorTableMatchesToBody(bodyText, matches, cells);
  return finishTableMatches(structural, ner, anchorToBodyText ? place : undefined);
}

/** And not in its headings on an earlier page. */
const isInTable = ({ meta: { rowIndex = 0 } }: PIIMatch): boolean => rowIndex >= 0;

/**
 * Taken from tableCellKey, so that a table cell and the meta of a match both fit and give
 * comparable keys.
 */
type CellPlace = Parameters<typeof tableCellKey>[0];

/**
 * The type is part of the key, so a text denied as name_cn can still be reported in the same cell
 * as another type.
 */
const valueKey = (cell: CellPlace, { type, original }: { type: string; original: string }): string =>
  `${tableCellKey(cell)}:${type}:${original}`;

/** What a label has announced already as the same type isn't reported again. */
function scanCellFormats(
  cells: readonly TableCell[],
  found: readonly PIIMatch[],
  sourceKind: string,
  longest: number,
): PIIMatch[] {
  // Starts with the structural findings and grows with each match reported below, so a value that
  // occurs twice in one cell is reported once, with its first position.
  const known = new Set(found.map(({ type, original, meta }) => `${tableCellKey(meta)}:${type}:${original}`));
  const matches: PIIMatch[] = [];
  const read = identifierReader();
  for (const grid of tableGrids(cells)) {
    const fields = cellFields(grid);
    const ofNameParts = headingsOfNameParts(Array.from(fields.values(), ({ label }) => label.compact));
    for (const gridCell of grid.cells) {
      const { cell, text } = gridCell;
      if (cell.isMergedContinuation || text.length > longest) continue;
      const { tableId, rowIndex, colIndex } = cell;
      const isNamePart = isNamePartAlone(fields.get(cell), ofNameParts);
      // A cell taken for part of a name is reported whole and isn't scanned for identifiers.
      const ownFindings = isNamePart
        ? [matchOf(text, 'name_cn', 'given_name')]
        : findIdentifiers(grid, gridCell, read);
      for (const { type, original, position, meta } of ownFindings) {
        // Trimmed for the comparison only; the match keeps its text as found, which its offsets in
        // the cell belong to.
        const key = `${tableCellKey(cell)}:${type}:${original.trim()}`;
        // The label alone doesn't keep 欧阳, of which the model makes nothing.
        if (!original.trim() || (known.has(key) && !isNamePart)) continue;
        known.add(key);
        // The position here is a mere placeholder. Where the value stands within its cell goes
        // into cellTextStart and cellTextEnd.
        matches.push({
          type,
          original,
          position: { start: 0, end: 0 },
          confidence: FORMAT_CONFIDENCE,
          meta: {
            source: `table_cell_format_${sourceKind}:${meta.source}`,
            region: 'table',
            tableId,
            rowIndex,
            colIndex,
            cellTextStart: position.start,
            cellTextEnd: position.end,
          },
        });
      }
    }
  }
  return matches;
}

/** A bare number, which may need the text beside or above it to say what it is. */
const BARE_NUMBER = /^(?=(?:[^\d０-９]*[\d０-９]){4})[^，。；：:]{5,40}$/;
/**
 * A longer neighbour is no label at all; it isn't cut down to this length.
 */
const LONGEST_LABEL = 20;
/** A title and the name of a group may stand above the header of a column. */
const HEADER_ROWS = 3;

/**
 * Counts only below a header: behind a label in a form, isUnderHeader is false. A lone surname is
 * enough by itself, but any other part needs a heading that is among those of name parts.
 */
const isNamePartAlone = (found: CellField | undefined, ofNameParts: ReadonlySet<string>): boolean =>
  found?.isUnderHeader === true &&
  (found.field === '姓名' || found.field === '当事人') &&
  (isLoneSurname(found.cell.compact) ||
    (ofNameParts.has(found.label.compact) && mayBeNamePart(found.cell.compact)));

type IdentifierReader = (text: string) => readonly PIIMatch[];

/** A table says the same in row after row. */
function identifierReader(): IdentifierReader {
  const known = new Map<string, readonly PIIMatch[]>();
  return (text) => {
    let found = known.get(text);
    // An empty list is truthy, so a text without identifiers is scanned once as well. The arrays
    // are shared by all cells with that text and mustn't be changed.
    if (!found) known.set(text, (found = detectStructuredPiiMatches(text).filter(isIdentifier)));
    return found;
  };
}

/**
 * Tries the text by itself first. Only if that finds nothing and there is a digit are the
 * neighbours asked, first for a room number and then as a lead in front of a bare number.
 */
function findIdentifiers(
  grid: TableGrid,
  { cell, text }: GridCell,
  read: IdentifierReader,
): readonly PIIMatch[] {
  if (text.length < SHORTEST_IDENTIFIER) return [];
  const found = read(text);
  if (found.length > 0 || !/[\d０-９]/.test(text)) return found;
  const labels = labelsOf(grid, cell);
  // Has to come before the next test, which a text as short as 201 fails.
  if (isRoomNumber(text) && labels.some((label) => fieldOfLabel(label) === '房号'))
    return [matchOf(text, 'address', 'room_number')];
  // Needs four digits and 5 to 40 characters without a colon or Chinese punctuation: 4521-88
  // passes, 1234 is too short.
  if (!BARE_NUMBER.test(text)) return [];
  for (const label of labels) {
    const lead = `${label}：`;
    // The label is scanned along with the value, so a match that begins inside the label is left
    // out. The first label that yields anything wins, which puts the left neighbour before the
    // headers.
    const announced = read(lead + text).filter(({ position }) => position.start >= lead.length);
    if (announced.length > 0) return announced.map((match) => movedBack(match, lead.length));
  }
  return [];
}

/**
 * Turns offsets in label and value into offsets in the cell: behind 学号：, which has 3 characters, 3
 * to 13 becomes 0 to 10. It returns a copy because the match lies in the reader's cache, where a
 * change would shift it again for the next cell with the same text.
 */
function movedBack(match: PIIMatch, length: number): PIIMatch {
  const { start, end } = match.position;
  return { ...match, position: { start: start - length, end: end - length } };
}

/** Below 课程编号 the labels at the top of the form, as 身份证号, say nothing any more. */
const COURSE_NUMBER = /^(?:课程|课|教学班)(?:编号|编码|代码|序号|号)$/;
const courseHeaders = oncePer((grid: TableGrid) =>
  grid.cells.filter(({ compact }) => COURSE_NUMBER.test(compact)),
);
/**
 * Without a course header the result is minus infinity, so that every row passes the comparison in
 * labelsOf, also the negative ones of an earlier page.
 */
const lastCourseHeader = (grid: TableGrid, { colIndex, rowIndex }: TableCell): number =>
  courseHeaders(grid).findLast(({ cell }) => cell.colIndex === colIndex && cell.rowIndex < rowIndex)?.cell
    .rowIndex ?? Number.NEGATIVE_INFINITY;

/** What stands beside a cell and, from the lowest on, above its column. */
function labelsOf(grid: TableGrid, cell: TableCell): string[] {
  const courseHeader = lastCourseHeader(grid, cell);
  // Takes the first three cells of the column, between the course header and the cell, both
  // excluded. With a course header in row 5, none of rows 0 to 2 is left and only the left
  // neighbour can speak.
  const above = (grid.columns.get(cell.colIndex) ?? [])
    .slice(0, HEADER_ROWS)
    .filter((head) => courseHeader < head.cell.rowIndex && head.cell.rowIndex < cell.rowIndex)
    .reverse();
  return [nearestLeft(grid, cell, () => true), ...above].flatMap((label) => {
    const text = label && label.text.length <= LONGEST_LABEL ? withoutHeadingMarks(label.text) : undefined;
    // A neighbour with a digit in it gives no label, since it may be a value itself.
    return text === undefined || /\d/.test(text) ? [] : headerInPlainWords(toLabelKey(text));
  });
}

/**
 * Covers the whole text. Its confidence of 1 doesn't last: scanCellFormats sets its own and keeps
 * the type, the offsets and the source.
 */
function matchOf(original: string, type: string, source: FindingSource): PIIMatch {
  const position = { start: 0, end: original.length };
  return { type, original, position, confidence: 1, meta: { source } };
}
