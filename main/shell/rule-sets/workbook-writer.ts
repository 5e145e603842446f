// Writes plain spreadsheet workbooks: every cell is text, so that no program takes a rule for a formula or a number.
import { packZip } from '#main/base/zip/zip-writer.ts';

const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const MAIN_NAMESPACE = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const CONTENT_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

const FONT = '<sz val="11"/><name val="Microsoft YaHei"/>';
const STYLES = [
  `${XML}<styleSheet xmlns="${MAIN_NAMESPACE}">`,
  `<fonts count="2"><font>${FONT}</font><font><b/>${FONT}</font></fonts>`,
  '<fills count="2"><fill><patternFill patternType="none"/></fill>',
  '<fill><patternFill patternType="gray125"/></fill></fills>',
  '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>',
  '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
  '<cellXfs count="2"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>',
  '<xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/></cellXfs></styleSheet>',
].join('');

/** What XML can't hold, and text that a reader would take for such a character's escape. */
const NEEDS_ESCAPE =
  /[\u0000-\u0008\u000b-\u001f\ufffe\uffff]|[\ud800-\udbff](?![\udc00-\udfff])|(?<![\ud800-\udbff])[\udc00-\udfff]|_(?=x[0-9A-Fa-f]{4}_)/g;

export interface Sheet {
  name: string;
  /** The first row is set in bold. */
  rows: readonly (readonly string[])[];
  choices?: readonly CellChoices[];
}

/** Cells that offer a list to choose from; other content is refused. */
interface CellChoices {
  /** B2:B1000 */
  cells: string;
  options: readonly string[];
}

export function createWorkbook(sheets: readonly Sheet[]): Promise<Uint8Array> {
  const numbers = sheets.map((_, index) => index + 1);
  const worksheets = sheets.map((sheet, index) => [`xl/worksheets/sheet${index + 1}.xml`, worksheet(sheet)]);
  const parts: Record<string, string> = {
    '[Content_Types].xml': contentTypes(numbers),
    '_rels/.rels': relationships([['officeDocument', 'xl/workbook.xml']]),
    'xl/workbook.xml': workbook(sheets),
    'xl/_rels/workbook.xml.rels': relationships([
      ...numbers.map((number): [string, string] => ['worksheet', `worksheets/sheet${number}.xml`]),
      ['styles', 'styles.xml'],
    ]),
    'xl/styles.xml': STYLES,
    ...Object.fromEntries(worksheets),
  };
  return packZip(Object.entries(parts).map(([name, data]) => ({ name, data })));
}

function contentTypes(numbers: readonly number[]): string {
  const override = (part: string, type: string) =>
    `<Override PartName="/xl/${part}" ContentType="${CONTENT_TYPE}.${type}+xml"/>`;
  return [
    `${XML}<Types xmlns="${PACKAGE}/content-types">`,
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>',
    '<Default Extension="xml" ContentType="application/xml"/>',
    override('workbook.xml', 'sheet.main'),
    ...numbers.map((number) => override(`worksheets/sheet${number}.xml`, 'worksheet')),
    override('styles.xml', 'styles'),
    '</Types>',
  ].join('');
}

function relationships(targets: readonly (readonly [type: string, target: string])[]): string {
  const items = targets.map(
    ([type, target], index) =>
      `<Relationship Id="rId${index + 1}" Type="${RELATIONSHIPS}/${type}" Target="${target}"/>`,
  );
  return `${XML}<Relationships xmlns="${PACKAGE}/relationships">${items.join('')}</Relationships>`;
}

function workbook(sheets: readonly Sheet[]): string {
  const items = sheets.map(
    ({ name }, index) => `<sheet name="${escapeXml(name)}" sheetId="${index + 1}" r:id="rId${index + 1}"/>`,
  );
  return `${XML}<workbook xmlns="${MAIN_NAMESPACE}" xmlns:r="${RELATIONSHIPS}"><sheets>${items.join('')}</sheets></workbook>`;
}

function worksheet({ rows, choices = [] }: Sheet): string {
  const data = rows.map((texts, rowIndex) => {
    const style = rowIndex === 0 ? ' s="1"' : '';
    const cells = texts.map((text, column) => {
      const reference = `${String.fromCharCode(65 + column)}${rowIndex + 1}`;
      return `<c r="${reference}"${style} t="inlineStr"><is><t xml:space="preserve">${escapeXml(text)}</t></is></c>`;
    });
    return `<row r="${rowIndex + 1}">${cells.join('')}</row>`;
  });
  return `${XML}<worksheet xmlns="${MAIN_NAMESPACE}"><sheetData>${data.join('')}</sheetData>${validations(choices)}</worksheet>`;
}

function validations(choices: readonly CellChoices[]): string {
  if (choices.length === 0) return '';
  const items = choices.map(
    ({ cells, options }) =>
      `<dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="${cells}"><formula1>${escapeXml(`"${options.join(',')}"`)}</formula1></dataValidation>`,
  );
  return `<dataValidations count="${choices.length}">${items.join('')}</dataValidations>`;
}

function escapeXml(text: string): string {
  return text
    .replace(NEEDS_ESCAPE, (match) => `_x${match.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`)
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}
