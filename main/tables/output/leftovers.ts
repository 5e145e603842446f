// An export changes little but cells. Whatever else of the workbook still holds a masked text is named to the user.
import { localName, readXmlStream } from '#main/base/xml/xml-reader.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import type { TableBook, TableLeftover } from '#shared/tables/workbook.ts';
import { formulaPlan } from '../formulas/formula-plan.ts';
import { withoutLiterals } from '../formulas/formula-text.ts';
import { TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import type { TableSource } from '../table-source.ts';
import { rewriteElements } from '../xlsx/element-stream.ts';
import { PackageEdit } from '../xlsx/package-edit.ts';
import { readPartRelationships, relationshipsPath, workbookPart } from '../xlsx/package-parts.ts';
import { clearPersonsInProperties } from '../xlsx/persons-in-properties.ts';
import { renameTableColumns } from '../xlsx/table-headers.ts';
import type { TableMasks } from './table-masks.ts';

const SHEET_NAME = '工作表名称';
const KEPT_FORMULA = '保留的公式';
const OTHER = '其他对象';
/** The first that fits a part's name. */
const PLACE_OF_PART: [RegExp, string][] = [
  [/\.rels$/, '链接'],
  [/^docProps\/|\.psmdcp$/, '文档属性'],
  [/comments?|persons|vmlDrawing/i, '批注'],
  [/externalLinks|connections|queryTables/, '外部数据'],
  [/\/tables\//, '表格列名'],
  [/\/drawings\//, '图形或文本框'],
  [/\/styles\.xml$/, '单元格样式'],
];
/** Holds for everything inside the element. */
const PLACE_OF_ELEMENT = new Map([
  ['sheet', SHEET_NAME],
  ['definedName', '定义名称'],
  ['hyperlink', '链接'],
  ['headerFooter', '页眉页脚'],
  ['dataValidation', '数据验证'],
  ['conditionalFormatting', '条件格式'],
  ['autoFilter', '筛选条件'],
]);
/** The attributes in which people write; the others hold sizes and ids, which a masked number would match by chance. */
const WORDED =
  /^(?:name|display|displayName|tooltip|location|descr|title|text|prompt|promptTitle|error|errorTitle|author|userName|userId|url|formatCode|connection|command|totalsRowLabel|comment)$/;
/** No size or id looks like this, whatever attribute holds it: 张三, 13812345678, a@b.cn */
const WORDS = /[^\x00-\x7f]|\d{11}|@/;
/** The 13812345678 of IF(B2=13812345678,1,0) */
const LONG_CONSTANT = /\d{7,}/g;
/** Their content is a position, a count or a time. */
const MECHANICAL =
  /^(?:(?:col|row)(?:Off)?|Anchor|Row|Column|sqref|i4|TotalTime|AppVersion|Application|created|modified|revision)$/;
/** A text goes on across these. */
const RUN = /^(?:r|t|rPr)$/;
const XML_PART = /\.(?:xml|rels|vml|psmdcp)$/i;
const WITHOUT_WORDS = /^\[Content_Types\]|^xl\/(?:theme\/|calcChain)/;
/** They can't be searched, so they are named whenever they are there. */
const OPAQUE_PARTS: [RegExp, string][] = [
  [/^docProps\/thumbnail\./i, '文档缩略图'],
  [/\/(?:embeddings|activeX|model)\/./i, '嵌入对象'],
];
/** &C, &12, &"宋体,加粗" in a header. */
const HEADER_CODE = /&"[^"]*"|&[A-Z]/g;

type Note = (place: string, text: string) => void;

/** For the formats that keep nothing of the source but its cells and the names of its sheets. */
export function leftoversInSheetNames(
  { sheets, sourceFormat }: TableBook,
  masks: TableMasks,
): TableLeftover[] {
  const found = leftoverList(masks);
  if (sourceFormat !== 'csv') for (const { name } of sheets) found.noteFor(undefined)(SHEET_NAME, name);
  return found.list();
}

export async function leftoversInPackage(
  source: TableSource,
  masks: TableMasks,
  signal?: AbortSignal,
): Promise<TableLeftover[]> {
  if (masks.live.length === 0 || source.entries.size === 0) return [];
  const owners = new Map<string, string>();
  for (const { path, name } of source.book.sheets) {
    const related = (await readPartRelationships(source, path)).map(({ target }) => target);
    for (const part of [path, relationshipsPath(path), ...related]) owners.set(part, name);
  }
  const found = leftoverList(masks);
  const written = new PackageEdit(source);
  await renameTableColumns(source, masks, written, signal);
  await clearPersonsInProperties(written);
  const stringsPath = await workbookPart(source, 'sharedStrings');
  for (const name of source.entries.keys()) {
    throwIfAborted(signal, TABLE_CANCELLED_TEXT);
    if (!XML_PART.test(name) || WITHOUT_WORDS.test(name) || name === stringsPath) continue;
    const chunks = written.entryStream(name);
    const isSheet = source.book.sheets.some(({ path }) => path === name);
    const place = PLACE_OF_PART.find(([pattern]) => pattern.test(name))?.[1] ?? OTHER;
    await readWords(isSheet ? withoutRows(chunks) : chunks, place, found.noteFor(owners.get(name)));
  }
  await readKeptFormulas(source, masks, found.noteFor, signal);
  const names = [...source.entries.keys()];
  const opaque = OPAQUE_PARTS.filter(([pattern]) => names.some((name) => pattern.test(name)));
  return [...found.list(), ...opaque.map(([, place]) => ({ place, texts: [] }))];
}

/** A formula that reads no masked cell stays, even where it spells out or shows a text that is masked elsewhere. */
async function readKeptFormulas(
  source: TableSource,
  masks: TableMasks,
  noteFor: (sheetName: string) => Note,
  signal?: AbortSignal,
): Promise<void> {
  if (!source.book.hasFormulas) return;
  const { affected } = await formulaPlan(source, masks.live, signal);
  const frozen = new Set(affected.map(({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef)));
  for (const { id, name } of source.book.sheets) {
    const note = noteFor(name);
    for await (const { cells } of source.iterate(id, signal)) {
      for (const { formula, ref, type, text, literals } of cells) {
        if (formula === undefined || frozen.has(tableCellKey(id, ref))) continue;
        if (type === 'str') note(KEPT_FORMULA, text);
        for (const literal of literals) note(KEPT_FORMULA, literal.text);
        for (const digits of withoutLiterals(formula).match(LONG_CONSTANT) ?? []) note(KEPT_FORMULA, digits);
      }
    }
  }
}

function leftoverList(masks: TableMasks) {
  const places = new Map<string, { place: string; sheetName?: string; texts: Set<string> }>();
  return {
    noteFor:
      (sheetName: string | undefined): Note =>
      (place, words) => {
        for (const { text } of masks.maskedTextsIn(words)) {
          const key = `${place}:${sheetName ?? ''}`;
          const entry = places.get(key) ?? {
            place,
            ...(sheetName && { sheetName }),
            texts: new Set<string>(),
          };
          places.set(key, entry);
          entry.texts.add(text);
        }
      },
    list: (): TableLeftover[] => [...places.values()].map((entry) => ({ ...entry, texts: [...entry.texts] })),
  };
}

async function* withoutRows(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  for await (const text of rewriteElements(chunks, {
    container: 'sheetData',
    element: 'row',
    rewrite: () => '',
  })) {
    yield Buffer.from(text);
  }
}

async function readWords(chunks: AsyncIterable<Uint8Array>, partPlace: string, note: Note): Promise<void> {
  const open = [{ local: '', place: partPlace }];
  let words = '';
  await readXmlStream(
    chunks,
    {
      open(name, attributes) {
        const local = localName(name);
        const place = PLACE_OF_ELEMENT.get(local) ?? open[open.length - 1].place;
        open.push({ local, place });
        for (const [key, value] of Object.entries(attributes)) {
          if (key === 'Target' && attributes.TargetMode === 'External')
            note(place, `${value}\n${decodedLink(value)}`);
          else if (
            WORDED.test(localName(key)) ||
            WORDS.test(value) ||
            (key === 'val' && /filter$/i.test(local))
          )
            note(place, value);
        }
      },
      text(text) {
        const { local } = open[open.length - 1];
        if (!MECHANICAL.test(local) && (local === 't' || text.trim())) words += text;
      },
      close() {
        const isInRun = open.slice(-3).some(({ local }) => RUN.test(local));
        const { local, place } = (open.length > 1 && open.pop()) || open[0];
        if (isInRun || !words) return;
        note(place, /(?:Header|Footer)$/.test(local) ? `${words}\n${words.replace(HEADER_CODE, '')}` : words);
        words = '';
      },
    },
    // Legacy drawings are often not well-formed.
    { lenient: true, maxLength: Number.POSITIVE_INFINITY },
  );
}

function decodedLink(link: string): string {
  return link.replace(/(?:%[0-9a-f]{2})+/gi, (escaped) =>
    Buffer.from(escaped.replaceAll('%', ''), 'hex').toString(),
  );
}
