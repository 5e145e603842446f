// Everything that detection takes from the XML of a Word file, as one plain record: it can be made in a thread.
import { extractDocxTableCells, type TableCell } from '#main/canonical/document-tables/word/docx-tables.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import type { UnexaminedContent } from '#shared/docx/masking-run.ts';
import { codeOf } from '#shared/errors.ts';
import { DocxCompatibilityError } from './docx-error.ts';
import { DocxPackage, XML_PART } from './docx-package.ts';
import { extractDocxText } from './docx-text.ts';
import { countChartsWithNumbers, readDocxDrawingText } from './drawings.ts';
import { readMainStory } from './main-part.ts';
import { readDocxComments, readDocxHeaderFooterText, readDocxNotes } from './notes.ts';
import { resolveMainPartPath } from './part-roles.ts';
import {
  findDocxTableSpans,
  findDocxTextboxSpans,
  type TableSpanReport,
  type TextboxSpanReport,
} from './regions.ts';
import { assembleScannedText, type DocxBlocks, MOST_CHARACTERS } from './scanned-text.ts';
import { readDocxPartUnits } from './structured-input.ts';
import { readTabbedTables } from './tabbed-tables.ts';
import { normalizeDocxText } from './text-form.ts';

/** Some thousands of pages. */
const MOST_ELEMENTS = 3_000_000;
/** Each line becomes a record of its own on the application's thread. */
const MOST_LINES = 200_000;
const EMBEDDED_FILE = /(?:^|\/)(?:embeddings\/[^/]+|activeX\/[^/]+\.bin)$/i;
const MEDIA_FILE = /^word\/media\/./i;
const [TAG_START, SLASH] = Buffer.from('</');

export interface DocxContents {
  blocks: Omit<DocxBlocks, 'images'>;
  usedCompatibilityFallback: boolean;
  cells: TableCell[];
  /** Of tables that are written with tabs. In the structure of the document they are paragraphs. */
  tabbedCells: TableCell[];
  textboxes: TextboxSpanReport;
  tables: TableSpanReport;
  partUnits: ReturnType<typeof readDocxPartUnits>;
  unexamined: UnexaminedContent;
}

export function tooComplex(cause?: unknown): DocxCompatibilityError {
  const message = '该文档的结构过于庞大，无法一次处理。请拆分成几个文档后再导入。';
  return new DocxCompatibilityError('TEXT_TOO_LONG', message, { cause });
}

export async function readDocxContents(bytes: Uint8Array): Promise<DocxContents> {
  const docx = new DocxPackage(bytes);
  if (countElements(docx) > MOST_ELEMENTS) throw tooComplex();
  const { text, usedCompatibilityFallback } = await extractDocxText(bytes).catch((error) => {
    // A form or a scan may have all its text elsewhere.
    if (codeOf(error) !== 'TEXT_EMPTY') throw error;
    return { text: '', usedCompatibilityFallback: false };
  });
  const blocks = {
    body: normalizeDocxText(text),
    headerFooter: readDocxHeaderFooterText(bytes),
    footnotes: readDocxNotes(bytes, 'footnote'),
    endnotes: readDocxNotes(bytes, 'endnote'),
    comments: readDocxComments(bytes),
    drawings: readDocxDrawingText(bytes),
  };
  if (assembleScannedText({ ...blocks, images: '' }).text.split(/\n+/).length > MOST_LINES)
    throw tooComplex();
  const cells = extractDocxTableCells(bytes, resolveMainPartPath(docx));
  return {
    blocks,
    usedCompatibilityFallback,
    cells,
    tabbedCells: usedCompatibilityFallback
      ? []
      : readTabbedTables(readMainStory(bytes), (cells.at(-1)?.tableId ?? -1) + 1),
    textboxes: findDocxTextboxSpans(bytes, blocks.body),
    tables: findDocxTableSpans(bytes, blocks.body),
    partUnits: readDocxPartUnits(bytes),
    unexamined: findUnexaminedContent(docx),
  };
}

/** The text that tells the type of the document: its body, or what it holds in place of one. */
export async function readDocxRouteText(bytes: Uint8Array): Promise<string> {
  const docx = new DocxPackage(bytes);
  if (countElements(docx) > MOST_ELEMENTS) throw tooComplex();
  try {
    const { text } = await extractDocxText(bytes);
    // Detection refuses a longer one.
    return normalizeForMatch(text.slice(0, MOST_CHARACTERS));
  } catch (error) {
    if (codeOf(error) !== 'TEXT_EMPTY') throw error;
    const { blocks } = await readDocxContents(bytes);
    const { text } = assembleScannedText({ ...blocks, images: '' });
    if (text === '' && !docx.names.some((name) => MEDIA_FILE.test(name))) throw error;
    return text;
  }
}

export function findUnexaminedContent(docx: DocxPackage): UnexaminedContent {
  return {
    embeddedFiles: docx.entries.filter(({ name, size }) => size > 0 && EMBEDDED_FILE.test(name)).length,
    chartsWithNumbers: countChartsWithNumbers(docx),
  };
}

function countElements(docx: DocxPackage): number {
  let count = 0;
  for (const name of docx.names) {
    const xml = (XML_PART.test(name) && docx.read(name)) || new Uint8Array();
    for (let at = 0; at < xml.length; at++) if (xml[at] === TAG_START && xml[at + 1] !== SLASH) count++;
  }
  return count;
}
