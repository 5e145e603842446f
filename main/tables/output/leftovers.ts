// An export changes little but cells. Whatever else of the workbook still holds a masked text is named to the user.
import { localName, readXmlStream, type XmlListener } from '#main/base/xml/xml-reader.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import type { TableBook, TableLeftover, TableOutputResult } from '#shared/tables/workbook.ts';
import { formulaPlan } from '../formulas/formula-plan.ts';
import { withoutLiterals } from '../formulas/formula-text.ts';
import { liveFormulaTest } from '../formulas/live-formulas.ts';
import { TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import type { PackageParts, TableSource } from '../table-source.ts';
import {
  PICTURE_PART,
  readPartRelationships,
  relationshipsPath,
  SHEET_PART,
  workbookPart,
} from '../xlsx/package-parts.ts';
import { sheetRenamer } from '../xlsx/words-beside-cells.ts';
import type { TableMasks } from './table-masks.ts';

const SHEET_NAME = '工作表名称';
const KEPT_FORMULA = '保留的公式';
const OTHER = '其他对象';
/** Of a company or a place, behind a cell that shows only its name. */
const DATA_CARD = '单元格中的数据卡片';
/** The first that fits a part's name. */
const PLACE_OF_PART: [RegExp, string][] = [
  [/\.rels$/, '链接'],
  [/^docProps\/|\.psmdcp$/, '文档属性'],
  [/comments?|persons|vmlDrawing/i, '批注'],
  [/\/tables\//, '表格列名'],
  [/\/drawings\//, '图形或文本框'],
  [/\/charts\//, '图表'],
  [/\/styles\.xml$/, '单元格样式'],
  [/\/ctrlProps\//, '表单控件'],
  [/\/richData\//, DATA_CARD],
];
/** Holds for everything inside the element. */
const PLACE_OF_ELEMENT = new Map([
  ['sheet', SHEET_NAME],
  ['definedName', '定义名称'],
  ['hyperlink', '链接'],
  ['headerFooter', '页眉页脚'],
  ['dataValidation', '数据验证'],
  ['numFmt', '数字格式'],
  ['textbox', '图形或文本框'],
  ['conditionalFormatting', '条件格式'],
  ['autoFilter', '筛选条件'],
  ['table', '表格名称'],
  ['tableColumn', '表格列名'],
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
const OPAQUE_PART = /\/embeddings\/./i;
/**
 * A note, a paragraph of a text box or of an old one, a header, the choices for a cell: recognition reads only cells.
 */
const UNREAD_ELEMENT = /^(?:text|p|font|div|f|formula\d?|definedName)$|(?:Header|Footer)$/;
const FORMULA = /^(?:f|formula\d?|definedName)$/;
/** Not the 第 and 页 around a page number. */
const TELLING = /\p{L}{2}|\d{4}/u;
/** Office programs put it before the number by themselves. */
const PAGE_LABEL = /\bPage\b/g;
/** The entries of a list box, the word that colours its cells or hides rows, and what is said beside a cell. */
const UNREAD_ATTRIBUTES = new Set([
  ...['item val', 'cfRule text', 'customFilter val'],
  ...['prompt', 'promptTitle', 'error', 'errorTitle'].map((name) => `dataValidation ${name}`),
]);
/** Formulas refer to them, so that they stay. */
const GIVEN_NAMES = new Set(['definedName name', 'table displayName']);
const LATIN = /[\x00-\x7f]+/g;
/** What a formula spells out. So long a number is a phone, an account or an identity number. */
const ADDED_TEXT = /"[^"]+"|\d{11,}/g;
/** What a number format adds to a value, also as 0\张\三: "万元", "第" and "号", but not "李晓梅 " */
const ADDED_BY_FORMAT = /"[^"]+"|(?:[\\!]\P{ASCII})+/gu;
const UNITS =
  /[元角分万亿千百十年月日时秒第号个件份人户次页条天周季期倍点岁克斤吨米里升平方立公美港欧英镑合计共约]/g;
/** &C, &12, &"宋体,加粗" in a header. */
const HEADER_CODE = /&"[^"]*"|&[A-Z]|&\d+/g;

export type WordListener = Required<Pick<XmlListener, 'open' | 'text' | 'close'>>;
type Note = (place: string, text: string, isUnread?: boolean) => void;

/** For the formats that keep nothing of the source but its cells and the names of its sheets. */
export function leftoversInSheetNames(
  { sheets, sourceFormat }: TableBook,
  masks: TableMasks,
): TableLeftover[] {
  const found = leftoverList(masks, sheets);
  if (sourceFormat !== 'csv')
    for (const name of masks.sheetNames(sheets)) found.noteFor(undefined)(SHEET_NAME, name);
  return found.list();
}

/** Reads a finished export. Its sheets are long, so that they are read once, together with their check. */
export function packageLeftovers(source: TableSource, masks: TableMasks) {
  const { sheets } = source.book;
  const found = leftoverList(masks, sheets);
  return {
    /** To hear what a sheet holds beside its rows. */
    listenTo: (path: string): WordListener =>
      wordListener(OTHER, found.noteFor(sheets.find((sheet) => sheet.path === path)?.name)),

    /** All parts but the sheets. */
    async readRest(written: PackageParts, signal?: AbortSignal): Promise<TableOutputResult> {
      const sheetOf = new Map<string, string>();
      for (const { path, name } of sheets) {
        const related = (await readPartRelationships(written, path)).map(({ target }) => target);
        for (const part of [relationshipsPath(path), ...related]) sheetOf.set(part, name);
      }
      const stringsPath = await workbookPart(written, 'sharedStrings');
      const names = [...written.entries.keys()];
      for (const name of names) {
        throwIfAborted(signal, TABLE_CANCELLED_TEXT);
        if (!XML_PART.test(name) || WITHOUT_WORDS.test(name) || name === stringsPath) continue;
        if (sheets.some(({ path }) => path === name)) continue;
        // Its cells share their texts with the others, and nobody has read them.
        if (SHEET_PART.test(name)) found.noteUnread('未审查的工作表');
        const place = PLACE_OF_PART.find(([pattern]) => pattern.test(name))?.[1] ?? OTHER;
        const listener = wordListener(place, found.noteFor(sheetOf.get(name)));
        // Legacy drawings are often not well-formed.
        const options = { lenient: true, maxLength: Number.POSITIVE_INFINITY };
        await readXmlStream(written.entryStream(name), listener, options);
      }
      await readKeptFormulas(source, masks, found.noteFor, signal);
      if (names.some((name) => OPAQUE_PART.test(name))) found.noteUnread('嵌入对象');
      const uncheckedImages = names.filter((name) => PICTURE_PART.test(name)).length;
      return { leftovers: found.list(), ...(uncheckedImages > 0 && { uncheckedImages }) };
    },
  };
}

/** A formula that reads no masked cell stays, even where it spells out or shows a text that is masked elsewhere. */
async function readKeptFormulas(
  source: TableSource,
  masks: TableMasks,
  noteFor: (sheetName: string) => Note,
  signal?: AbortSignal,
): Promise<void> {
  if (!source.book.hasFormulas || masks.live.length === 0) return;
  const { affected } = await formulaPlan(source, masks.live, signal);
  const frozen = new Set(affected.map(({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef)));
  const isLive = liveFormulaTest(source.formulaNames);
  const renameSheets = sheetRenamer(masks.renamedSheets(source.book.sheets));
  for (const { id, name } of source.book.sheets) {
    const note = noteFor(name);
    for await (const { cells } of source.iterate(id, signal)) {
      for (const { formula, ref, type, text, literals } of cells) {
        if (formula === undefined || frozen.has(tableCellKey(id, ref)) || isLive(formula)) continue;
        if (type === 'str') note(KEPT_FORMULA, text);
        for (const literal of literals) note(KEPT_FORMULA, renameSheets(literal.text));
        for (const digits of withoutLiterals(formula).match(LONG_CONSTANT) ?? []) note(KEPT_FORMULA, digits);
      }
    }
  }
}

function leftoverList(masks: TableMasks, sheets: TableBook['sheets']) {
  const renamed = masks.renamedSheets(sheets);
  const places = new Map<string, { place: string; sheetName?: string; texts: Set<string> }>();
  const unread = new Set<string>();
  return {
    noteUnread: (place: string) => unread.add(place),
    noteFor:
      (sourceSheet: string | undefined): Note =>
      (place, words, isUnread) => {
        if (isUnread) unread.add(place);
        // The user looks for it on the tabs of the export.
        const sheetName = sourceSheet && (renamed.get(sourceSheet) ?? sourceSheet);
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
    list: (): TableLeftover[] => [
      ...[...places.values()].map((entry) => ({ ...entry, texts: [...entry.texts] })),
      ...[...unread].map((place) => ({ place, texts: [] })),
    ],
  };
}

function wordListener(partPlace: string, note: Note): WordListener {
  const open = [{ local: '', place: partPlace }];
  let words = '';
  return {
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
          note(place, value, TELLING.test(unreadTextOf(local, key, value)));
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
      const plain = /(?:Header|Footer)$/.test(local) ? words.replace(HEADER_CODE, '') : words;
      // A formula that only says where the choices stand tells nothing itself.
      const shown = FORMULA.test(local) ? (words.match(ADDED_TEXT) ?? []).join(' ') : plain;
      const isUnread =
        (UNREAD_ELEMENT.test(local) || place === DATA_CARD) && TELLING.test(shown.replace(PAGE_LABEL, ''));
      note(place, plain === words ? words : `${words}\n${plain}`, isUnread);
      words = '';
    },
  };
}

/** Of an attribute that says what no cell has to say. */
function unreadTextOf(element: string, attribute: string, value: string): string {
  if (attribute === 'formatCode')
    return (value.match(ADDED_BY_FORMAT) ?? []).join(' ').replace(/[\\!]/g, '').replace(UNITS, ' ');
  if (GIVEN_NAMES.has(`${element} ${attribute}`)) return value.replace(LATIN, ' ');
  const isShown = UNREAD_ATTRIBUTES.has(`${element} ${attribute}`);
  return isShown ? value : '';
}

function decodedLink(link: string): string {
  return link.replace(/(?:%[0-9a-f]{2})+/gi, (escaped) =>
    Buffer.from(escaped.replaceAll('%', ''), 'hex').toString(),
  );
}
