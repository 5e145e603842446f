// A new workbook that holds the masked values and nothing else of the source: no formula, picture, comment or cache.
import { groupBy } from '#shared/group-by.ts';
import { clamp } from '#shared/numbers.ts';
import { excelAddress, excelPosition, tableCellKey } from '#shared/tables/cell-address.ts';
import type { SheetCell, TableSheet } from '#shared/tables/workbook.ts';
import type { TableMasks } from '../output/table-masks.ts';
import type { TableSource } from '../table-source.ts';
import { readsAsNumber } from '../xlsx/number-format.ts';
import { CONTENT_TYPES_PART, relationshipsPath, WORKBOOK_PART } from '../xlsx/package-parts.ts';
import { demandFitsCell, type PartContent, workbookArchive } from '../xlsx/write-xlsx.ts';
import { textElement, xmlEscape } from '../xlsx/xml-escape.ts';
import { type ChartValue, chartPart, drawingPart, RELATIONSHIPS } from './chart-parts.ts';
import { type ChartCells, collectValueCharts, type ValueChartSpec } from './chart-sources.ts';
import { SPREADSHEET, ValueStyles } from './value-styles.ts';
import { VALUE_THEME } from './value-theme.ts';

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DEFAULT_WIDTH = 130;
/**
 * Whole numbers from 1 to 999,999,999 without leading zeros: '12' passes, '0' and '007' don't.
 */
const SHEET_ID = /^[1-9]\d{0,8}$/;

/**
 * What the steps of one export share. `styles` changes as cells are written, so the sheets and the
 * stylesheet must use the same instance.
 */
interface Writing {
  source: TableSource;
  masks: TableMasks;
  styles: ValueStyles;
  signal: AbortSignal | undefined;
}

/** For a source that has passed the check for this format. */
export async function* valueWorkbookChunks(
  source: TableSource,
  masks: TableMasks,
  signal?: AbortSignal,
): AsyncGenerator<Uint8Array> {
  const writing = { source, masks, styles: new ValueStyles(), signal };
  const { sheets, date1904 } = source.book;
  const charts = await collectValueCharts(source);
  // The values for charts are gathered in a pass of their own, before any part is composed.
  const valuesOf = await chartValues(charts, writing);
  const parts = new Map<string, PartContent>();
  const overrides: string[] = [];
  // Registers a part together with its content type and, if it points to others, its
  // relationships. The Map keeps the order of these calls, and the stylesheet depends on coming
  // after the sheets.
  const add = (name: string, type: string, content: PartContent, ...relationships: Relationship[]) => {
    parts.set(name, content);
    overrides.push(
      `<Override PartName="/${name}" ContentType="application/vnd.openxmlformats-officedocument.${type}+xml"/>`,
    );
    if (relationships.length > 0) parts.set(relationshipsPath(name), relationshipsPart(relationships));
  };

  parts.set('_rels/.rels', relationshipsPart([['rId1', 'officeDocument', WORKBOOK_PART]]));
  // A restore finds each cell's own originals by the id of its sheet.
  const keepsIds = sheets.every(({ id }) => SHEET_ID.test(id));
  const names = masks.sheetNames(source.book);
  // Ids are kept for all sheets or for none. If a single one were replaced by its position, it
  // could collide with an id that was kept. The `rId` numbers must match the relationships given
  // to the workbook part below.
  const listed = sheets.map(
    ({ id, hidden }, index) =>
      `<sheet name="${xmlEscape(names[index])}" sheetId="${keepsIds ? id : index + 1}" r:id="rId${index + 1}"${hidden ? ' state="hidden"' : ''}/>`,
  );
  add(
    WORKBOOK_PART,
    'spreadsheetml.sheet.main',
    `<workbook xmlns="${SPREADSHEET}" xmlns:r="${RELATIONSHIPS}">${date1904 ? '<workbookPr date1904="1"/>' : ''}<sheets>${listed.join('')}</sheets></workbook>`,
    ...sheets.map(
      (_, index): Relationship => [`rId${index + 1}`, 'worksheet', `worksheets/sheet${index + 1}.xml`],
    ),
    ['styles', 'styles', 'styles.xml'],
    ['theme', 'theme', 'theme/theme1.xml'],
  );
  add('xl/theme/theme1.xml', 'theme', VALUE_THEME);
  for (const [index, sheet] of sheets.entries()) {
    // Charts are numbered through the whole workbook, not within a sheet: if the first and third
    // belong to this one, the result is 1 and 3. The loop over `charts` below names the parts by
    // the same numbers.
    const shown = charts.flatMap(({ sheetId }, place) => (sheetId === sheet.id ? [place + 1] : []));
    const drawing = `drawings/drawing${index + 1}.xml`;
    // `sheetPart` refers to this relationship by the id 'drawing'.
    const toDrawing: Relationship[] = shown.length > 0 ? [['drawing', 'drawing', `../${drawing}`]] : [];
    // Passed as a function, so the cells of a sheet are read when its content is asked for and
    // needn't all be held as XML.
    add(
      `xl/worksheets/sheet${index + 1}.xml`,
      'spreadsheetml.worksheet',
      () => sheetPart(sheet, shown.length > 0, writing),
      ...toDrawing,
    );
    if (shown.length === 0) continue;
    const toCharts = shown.map(
      (number): Relationship => [`chart${number}`, 'chart', `../charts/chart${number}.xml`],
    );
    add(`xl/${drawing}`, 'drawing', drawingPart(shown, sheet.rows), ...toCharts);
  }
  for (const [index, chart] of charts.entries()) {
    // Composed at once, which works because `valuesOf` already has its cells.
    add(`xl/charts/chart${index + 1}.xml`, 'drawingml.chart', chartPart(chart, index + 1, valuesOf));
  }
  // Composed when the archive reaches it, after the sheets have asked for their styles.
  add('xl/styles.xml', 'spreadsheetml.styles', async function* () {
    yield writing.styles.part();
  });
  // Must come after the last `add`: the overrides are joined into text here, and a part added
  // later would have no content type.
  parts.set(
    CONTENT_TYPES_PART,
    `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>` +
      `<Default Extension="xml" ContentType="application/xml"/>${overrides.join('')}</Types>`,
  );
  yield* workbookArchive(parts);
}

type Relationship = [id: string, kind: string, target: string];

function relationshipsPart(relationships: readonly Relationship[]): string {
  const elements = relationships.map(
    ([id, kind, target]) => `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${kind}" Target="${target}"/>`,
  );
  return `<Relationships xmlns="${PACKAGE}/relationships">${elements.join('')}</Relationships>`;
}

/**
 * What both the sheet and the charts show for a cell that isn't covered. A mask comes first and
 * leaves no number, so the original value can't slip through beside it. An unmasked 12% may give
 * the text '12%' and the number '0.12'.
 */
function outputOf(sheetId: string, cell: SheetCell, masks: TableMasks): ChartValue {
  const masked = masks.maskedText(sheetId, cell);
  if (masked !== undefined) {
    demandFitsCell(masked, { sheetId, cellRef: cell.ref });
    return { text: masked };
  }
  return {
    text: cell.display,
    number: cell.type === 'n' && readsAsNumber(cell.text) ? cell.text : undefined,
  };
}

async function chartValues(
  charts: readonly ValueChartSpec[],
  { source, masks, signal }: Writing,
): Promise<(cells: ChartCells) => ChartValue[]> {
  // A missing name adds an empty list, which `flat` removes.
  const named = charts.flatMap(({ series }) =>
    series.flatMap(({ values, categories, name }) => [values, categories, name ?? []].flat()),
  );
  const found = new Map<string, ChartValue>();
  // Grouping by sheet means one pass for each sheet that charts refer to, however many series
  // share it, and none for the others.
  for (const [sheetId, lists] of groupBy(named, (cells) => cells.sheetId)) {
    const wanted = new Set(lists.flatMap(({ refs }) => refs));
    for await (const { cells } of source.iterate(sheetId, signal)) {
      for (const cell of cells)
        if (wanted.has(cell.ref)) found.set(tableCellKey(sheetId, cell.ref), outputOf(sheetId, cell, masks));
    }
  }
  // A cover wins over whatever was found in the cell. An address without a stored cell yields an
  // empty text, so the result has as many entries as there are addresses.
  return ({ sheetId, refs }) =>
    refs.map((ref) => {
      const { row, col } = excelPosition(ref);
      const cover = masks.coverText(sheetId, row, col);
      return cover === undefined ? (found.get(tableCellKey(sheetId, ref)) ?? { text: '' }) : { text: cover };
    });
}

async function* sheetPart(sheet: TableSheet, hasCharts: boolean, writing: Writing): AsyncGenerator<string> {
  // What the user has hidden, such as a column of costs, stays as hidden as in the source.
  const [hiddenCols, hiddenRows] = [new Set(sheet.hiddenCols), new Set(sheet.hiddenRows)];
  const columns = Array.from({ length: sheet.cols }, (_, col) => {
    // Turns pixels into character widths and keeps them between 8 and 80: the default 130 becomes
    // about 18.6, and 700 becomes 80 instead of 100. A width of 0 or none takes the default.
    const width = clamp((sheet.colWidths[col] || DEFAULT_WIDTH) / 7, 8, 80);
    const hidden = hiddenCols.has(col) ? ' hidden="1"' : '';
    return `<col min="${col + 1}" max="${col + 1}" width="${width}" customWidth="1"${hidden}/>`;
  });
  const rowXml = (row: number, cells: readonly SheetCell[]) =>
    rowElement(sheet, row, cells, hiddenRows.has(row), writing);
  yield `<worksheet xmlns="${SPREADSHEET}" xmlns:r="${RELATIONSHIPS}"><sheetViews><sheetView workbookViewId="0"/></sheetViews><cols>${columns.join('')}</cols><sheetData>`;

  // Reversed so that `pop` takes the lowest row first; this needs the rows in ascending order.
  const covered = writing.masks.coveredRows(sheet.id).reverse();
  // Writes the covered rows that have no stored cells, up to the next stored row. With 2, 5 and 9
  // covered and row 5 next, it writes 2, drops 5 because `rowElement` adds that row's covers
  // itself, and leaves 9 for later. Rows thus stay ascending and none is written twice.
  const coveredRowsBefore = (end: number): string => {
    let xml = '';
    while (covered.length > 0 && covered[covered.length - 1] <= end) {
      const row = covered.pop() as number;
      if (row < end) xml += rowXml(row, []);
    }
    return xml;
  };
  for await (const { cells } of writing.source.iterate(sheet.id, writing.signal)) {
    // Grouping within a block is enough, since a block holds whole rows.
    yield [...groupBy(cells, ({ row }) => row)]
      .map(([row, own]) => coveredRowsBefore(row) + rowXml(row, own))
      .join('');
  }
  const merges = sheet.merges.map(
    ({ r1, c1, r2, c2 }) => `<mergeCell ref="${excelAddress(r1, c1)}:${excelAddress(r2, c2)}"/>`,
  );
  // Flushes the covered rows below the last stored one, which must still go inside `sheetData`.
  yield `${coveredRowsBefore(Number.POSITIVE_INFINITY)}</sheetData>`;
  // The schema fixes the order of data, merges and drawing, and doesn't allow an empty list of
  // merges.
  if (merges.length > 0) yield `<mergeCells count="${merges.length}">${merges.join('')}</mergeCells>`;
  yield `${hasCharts ? '<drawing r:id="drawing"/>' : ''}</worksheet>`;
}

function rowElement(
  sheet: TableSheet,
  row: number,
  stored: readonly SheetCell[],
  isHidden: boolean,
  { masks, styles }: Writing,
): string {
  const byColumn = new Map<number, SheetCell | undefined>(stored.map((cell) => [cell.col, cell]));
  // A covered column without a stored cell gets an undefined entry, so its cover is written too. A
  // stored cell keeps its entry.
  for (const col of masks.coveredColumns(sheet.id, row)) byColumn.set(col, byColumn.get(col));
  // Covered columns were added at the end of the Map, but the cells of a row must ascend.
  const cells = [...byColumn]
    .sort(([a], [b]) => a - b)
    .map(([col, cell]) => {
      const cover = masks.coverText(sheet.id, row, col);
      // Under a cover the cell's own value isn't even asked for.
      const { text, number }: ChartValue =
        cell && cover === undefined ? outputOf(sheet.id, cell, masks) : { text: cover ?? '' };
      const start = `<c r="${excelAddress(row, col)}" s="${styles.indexOf(cell, cover !== undefined)}"`;
      // Writes the stored value rather than the displayed text; the number format of the style
      // shapes how it looks.
      if (number !== undefined) return `${start} t="n"><v>${number}</v></c>`;
      // An empty text would be counted, and cut off what the cell to its left says.
      if (text === '') return `${start}/>`;
      // Stays an error only while the text is the source's own. A masked or covered error cell
      // becomes ordinary text.
      const isError = cell?.type === 'e' && text === cell.text;
      return isError
        ? `${start} t="e"><v>${xmlEscape(text)}</v></c>`
        : `${start} t="inlineStr"><is>${textElement(text)}</is></c>`;
    });
  const height = sheet.rowHeights[row];
  // Pixels become points within 15 to 225: 40 gives 30, and 400 gives 225 instead of 300. Without
  // a height the attribute is left out and the program chooses.
  const size = height ? ` ht="${clamp(0.75 * height, 15, 225)}" customHeight="1"` : '';
  return `<row r="${row + 1}"${size}${isHidden ? ' hidden="1"' : ''}>${cells.join('')}</row>`;
}
