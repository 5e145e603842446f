// Reads the first sheet of a spreadsheet workbook as text. Workbooks come from strangers, so a part is unpacked as a
// stream, up to a limit, and a document type, which no spreadsheet program writes, ends the reading.
import { localName, readXmlStream, XmlError } from '#main/base/xml/xml-reader.ts';
import { type RangedZip, withZipFile } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { withAllDigits } from '#shared/tables/all-digits.ts';

const MIB = 1024 * 1024;
/** Some hundred thousand rows; a few kilobytes can unpack to far more. */
const MAX_PART_BYTES = 64 * MIB;
const SHEET = 'xl/worksheets/sheet1.xml';
const SHARED_STRINGS = 'xl/sharedstrings.xml';
/** Spreadsheet programs keep 15 digits of a number and fill the rest with zeros. */
const EXACT_BELOW = 1e15;
/** How a workbook writes characters that XML has no room for: _x000D_ */
const ESCAPED_CHARACTER = /_x([0-9A-Fa-f]{4})_/g;

const DAMAGED =
  '无法读取该工作簿：文件已损坏、已加密或不是 .xlsx 格式。请用表格软件打开后另存为 .xlsx 再导入。';
const TOO_LARGE = '该工作簿解压后的内容异常庞大，已停止读取。请只保留名单内容，另存为新的 .xlsx 后再导入。';

interface SheetCell {
  text: string;
  /** A number with more digits than a spreadsheet keeps: the text isn't what the user typed. */
  hasLostDigits: boolean;
}

export interface SheetRow {
  /** As the user sees it; 0 when the workbook doesn't say. */
  number: number;
  /** By column letter, without empty cells. */
  cells: ReadonlyMap<string, SheetCell>;
}

/** Rows without any text are left out. Answers nothing when the workbook has no first sheet. */
export async function readFirstSheet(filePath: string): Promise<SheetRow[] | undefined> {
  try {
    return await withZipFile(filePath, {}, async (zip) => {
      const parts = new Map([...zip.entries].map(([name, entry]) => [name.toLowerCase(), entry]));
      const sheet = parts.get(SHEET);
      if (!sheet) return undefined;
      const sharedStrings = parts.get(SHARED_STRINGS);
      return readSheet(zip, sheet, sharedStrings ? await readSharedStrings(zip, sharedStrings) : []);
    });
  } catch (error) {
    // The system says why it can't open a file; the readers only say where they stopped.
    if (!(error instanceof ZipError || error instanceof XmlError)) throw error;
    throw new Error(error.code === 'ZIP_TOO_LARGE' ? TOO_LARGE : DAMAGED, { cause: error });
  }
}

interface PartListener {
  open?(name: string, attributes: Record<string, string>): void;
  /** `text` is what stood in the element itself. */
  close(name: string, text: string): void;
}

async function parsePart(zip: RangedZip, entry: ZipEntry, listener: PartListener): Promise<void> {
  if (entry.size > MAX_PART_BYTES) throw new ZipError('ZIP_TOO_LARGE', entry.name);
  let text = '';
  await readXmlStream(zip.stream(entry), {
    open(name, attributes) {
      text = '';
      listener.open?.(localName(name), attributes);
    },
    text(more) {
      text += more;
    },
    close(name) {
      listener.close(localName(name), text);
      text = '';
    },
  });
}

function unescapeCharacters(text: string): string {
  return text.replace(ESCAPED_CHARACTER, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
}

async function readSharedStrings(zip: RangedZip, entry: ZipEntry): Promise<string[]> {
  const strings: string[] = [];
  let item = '';
  let isReading = false;
  await parsePart(zip, entry, {
    open(name) {
      if (name === 'si') item = '';
      // How a word is spoken stands beside it and is no part of it.
      if (name === 'rPh') isReading = true;
    },
    close(name, text) {
      if (name === 'rPh') isReading = false;
      if (name === 't' && !isReading) item += unescapeCharacters(text);
      if (name === 'si') strings.push(item);
    },
  });
  return strings;
}

async function readSheet(zip: RangedZip, entry: ZipEntry, strings: readonly string[]): Promise<SheetRow[]> {
  const rows: SheetRow[] = [];
  let rowNumber = 0;
  let cells = new Map<string, SheetCell>();
  let column = '';
  let type = '';
  let value = '';
  let inlineText = '';
  await parsePart(zip, entry, {
    open(name, attributes) {
      if (name === 'row') {
        rowNumber = Number.parseInt(attributes.r ?? '', 10) || 0;
        cells = new Map();
      } else if (name === 'c') {
        column = /^[A-Z]{1,3}/.exec(attributes.r ?? '')?.[0] ?? '';
        type = attributes.t ?? 'n';
        value = '';
        inlineText = '';
      }
    },
    close(name, text) {
      if (name === 'v') value = text;
      else if (name === 't') inlineText += unescapeCharacters(text);
      else if (name === 'c') {
        const cell = cellOf(type, type === 'inlineStr' ? inlineText : value, strings);
        if (column && cell.text) cells.set(column, cell);
      } else if (name === 'row' && cells.size > 0) rows.push({ number: rowNumber, cells });
    },
  });
  return rows;
}

function cellOf(type: string, value: string, strings: readonly string[]): SheetCell {
  const hasLostDigits = type === 'n' && Math.abs(Number(value)) >= EXACT_BELOW;
  return { text: cellTextOf(type, value, strings).trim(), hasLostDigits };
}

function cellTextOf(type: string, value: string, strings: readonly string[]): string {
  switch (type) {
    case 's':
      return strings[Number(value)] ?? '';
    case 'b':
      return value.trim() === '1' ? 'TRUE' : 'FALSE';
    // A formula that failed: "#REF!" is nothing that the user wrote.
    case 'e':
      return '';
    case 'n':
      return withAllDigits(value);
    default:
      return value;
  }
}
