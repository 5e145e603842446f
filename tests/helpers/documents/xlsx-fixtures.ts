// Small workbooks written by hand, marks on their cells, and the look through LibreOffice.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { TableBook } from '#shared/tables/workbook.ts';
import { temporaryFolder } from '../temporary-folder.ts';
import { convertWithOffice } from './docx-fixtures.ts';

export const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
export const RELATED = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

export interface WorkbookFixture {
  rows: string;
  /** What stands before the rows in the sheet, and what follows them. */
  before?: string;
  after?: string;
  /** The content of each `si`. */
  strings?: string[];
  names?: string;
  parts?: Record<string, string | Uint8Array>;
}

export function relationships(...list: [kind: string, target: string][]): string {
  const elements = list.map(
    ([kind, target], index) =>
      `<Relationship Id="rId${index + 1}" Type="${RELATED}/${kind}" Target="${target}"${target.includes(':') ? ' TargetMode="External"' : ''}/>`,
  );
  return `<Relationships xmlns="${PACKAGE}/relationships">${elements.join('')}</Relationships>`;
}

/** One sheet, "名单", with the id "1". Style 1 is a bold date. */
export function workbookOf({
  rows,
  before = '',
  after = '',
  strings = [],
  names = '',
  parts,
}: WorkbookFixture): Uint8Array {
  const all = {
    '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/><Default Extension="jpeg" ContentType="image/jpeg"/><Default Extension="bin" ContentType="application/octet-stream"/><Override PartName="/xl/workbook.xml" ContentType="${TYPE}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${TYPE}.worksheet+xml"/></Types>`,
    '_rels/.rels': relationships(['officeDocument', 'xl/workbook.xml']),
    'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATED}"><sheets><sheet name="名单" sheetId="1" r:id="rId1"/></sheets><definedNames>${names}</definedNames></workbook>`,
    'xl/_rels/workbook.xml.rels': relationships(
      ['worksheet', 'worksheets/sheet1.xml'],
      ['styles', 'styles.xml'],
      ['sharedStrings', 'sharedStrings.xml'],
    ),
    'xl/worksheets/sheet1.xml': `<worksheet xmlns="${MAIN}" xmlns:r="${RELATED}">${before}<sheetData>${rows}</sheetData>${after}</worksheet>`,
    'xl/sharedStrings.xml': `<sst xmlns="${MAIN}">${strings.map((content) => `<si>${content}</si>`).join('')}</sst>`,
    'xl/styles.xml': `<styleSheet xmlns="${MAIN}"><fonts><font/><font><b/></font></fonts><fills><fill><patternFill patternType="none"/></fill></fills><cellXfs><xf/><xf numFmtId="14" fontId="1"/></cellXfs></styleSheet>`,
    ...parts,
  };
  return zipSync(
    Object.fromEntries(
      Object.entries(all).map(([name, data]) => [name, typeof data === 'string' ? strToU8(data) : data]),
    ),
  );
}

/** A mark on the first occurrence of a text in a cell. */
export function markOn(
  book: TableBook,
  cellRef: string,
  text: string,
  replacement: string,
  sheet = book.sheets[0],
): TableEntity {
  const start = sheet.cells.find(({ ref }) => ref === cellRef)?.text.indexOf(text) ?? 0;
  return {
    id: `${sheet.id}-${cellRef}-${start}`,
    sheetId: sheet.id,
    cellRef,
    type: 'person',
    text,
    start,
    end: start + text.length,
    target: 'value',
    replacement,
    action: 'pseudonym',
    selected: true,
    deleted: false,
    manual: false,
  };
}

/** Loads a workbook in LibreOffice and saves it: as "xlsx", or its first sheet as "csv" in UTF-8. */
export async function savedByOffice(data: Uint8Array, format: 'xlsx' | 'csv'): Promise<Buffer> {
  const folder = await temporaryFolder();
  await writeFile(join(folder, 'book.xlsx'), data);
  await convertWithOffice(
    folder,
    'book.xlsx',
    format === 'csv' ? 'csv:Text - txt - csv (StarCalc):44,34,76' : format,
    join(folder, 'out'),
  );
  return readFile(join(folder, 'out', `book.${format}`));
}
