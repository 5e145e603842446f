// An export changes little but cells. Whatever else of the workbook still holds a masked text is named to the user.
import { localName, readXmlStream, type XmlListener } from '#main/base/xml/xml-reader.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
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
import {
  COLUMN_NAMES,
  DATA_CARD,
  isTelling,
  OTHER,
  PLACE_OF_ELEMENT,
  placeOfPart,
  SHEET_NAME,
} from '../xlsx/places.ts';
import { holdsWordsToReview, sheetRenamer, withoutHeaderCodes } from '../xlsx/words-beside-cells.ts';
import type { TableMasks } from './table-masks.ts';

const KEPT_FORMULA = '保留的公式';
/** They repeat cells, where the marks of the cells decide. */
const OF_CELLS = new Set([KEPT_FORMULA, COLUMN_NAMES]);
/** The attributes in which people write; the others hold sizes and ids, which a masked number would match by chance. */
const WORDED =
  /^(?:name|display|displayName|tooltip|location|descr|title|text|prompt|promptTitle|error|errorTitle|author|userName|userId|url|formatCode|connection|command|totalsRowLabel|comment)$/;
/** Excel's own names stay as they are, and say nothing: _xlnm._FilterDatabase */
const OWN_NAME = '_xlnm.';
/** No size or id looks like this, whatever attribute holds it: 张三, 13812345678, a@b.cn, but not 0.590551181102362 */
const WORDS = /[^\x00-\x7f]|(?<!\.\d{0,20})\d{11}|@/;
/**
 * 803, 0.5: so short, it stands by chance in many a longer number, 20%, $A$803, &12 (a size of letters in a header) or 表-08
 * (as bills of quantities number their sheets).
 */
const SHORT_NUMBER = /^[\d.,-]{1,6}$/;
const GOES_ON_BEFORE = /(?:[\dA-Z$&]|\d\.|表-)$/i;
const GOES_ON_BEHIND = /^(?:\.?\d|[%％])/;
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
/** A note, a paragraph of a text box or of an old one, a header, the choices for a cell, where no review has them. */
const UNREAD_ELEMENT = /^(?:text|p|font|div|f|formula\d?|definedName)$|(?:Header|Footer)$/;
const FORMULA = /^(?:f|formula\d?|definedName)$/;
/** Formulas refer to them, so that they stay. */
const GIVEN_NAMES = new Set(['definedName name', 'table displayName']);
const LATIN = /[\x00-\x7f]+/g;
/** What a formula spells out. So long a number is a phone, an account or an identity number. */
const ADDED_TEXT = /"[^"]+"|\d{11,}/g;
const QUOTED = /"[^"]*"/g;
/** Exports of payments name their sheet by the second: '20240305101112'!$A$1:$I$9. Names of sheets are searched as such. */
const SHEET_REFERENCE = /'[^'[\]]+'!/g;
/** Of a number format only what it writes out can be seen: "元", \-, 张, but not the codes 0.00 */
const FORMAT_PIECES = /"([^"]*)"|[\\!](.)|[\x00-\x7f]/gu;
/** What a number format adds to a value, also as 0\张\三: "万元", "第" and "号", but not "李晓梅 " */
const ADDED_BY_FORMAT = /"[^"]+"|(?:[\\!]\P{ASCII})+/gu;
const UNITS =
  /[元角分万亿千百十年月日时秒第号个件份人户次页条天周季期倍点岁克斤吨米里升平方立公美港欧英镑合计共约]/g;

export type WordListener = Required<Pick<XmlListener, 'open' | 'text' | 'close'>>;
type Note = (place: string, text: string, isUnread?: boolean) => void;

/** For the formats that keep nothing of the source but its cells and the names of its sheets. */
export function leftoversInSheetNames(book: TableBook, masks: TableMasks): TableLeftover[] {
  const found = leftoverList(masks, book);
  if (book.sourceFormat !== 'csv')
    for (const name of masks.sheetNames(book)) found.noteFor(undefined)(SHEET_NAME, name);
  return found.list();
}

/** Reads a finished export. Its sheets are long, so that they are read once, together with their check. */
export function packageLeftovers(source: TableSource, masks: TableMasks) {
  const { sheets } = source.book;
  const found = leftoverList(masks, source.book);
  return {
    /** To hear what a sheet holds beside its rows. */
    listenTo: (path: string): WordListener =>
      wordListener(OTHER, true, found.noteFor(sheets.find((sheet) => sheet.path === path)?.name)),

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
        const note = found.noteFor(sheetOf.get(name));
        const listener = wordListener(placeOfPart(name), holdsWordsToReview(name), note);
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
  const renameSheets = sheetRenamer(masks.renamedSheets(source.book));
  for (const { id, name } of source.book.sheets) {
    const note = noteFor(name);
    for await (const { cells } of source.iterate(id, signal)) {
      for (const { formula, ref, type, text, literals } of cells) {
        if (formula === undefined || frozen.has(tableCellKey(id, ref)) || isLive(formula)) continue;
        // 恒川 that the user left says nothing of the 恒川科技 around it.
        const kept = masks.keptOn(id, ref).filter((mark) => masks.cellTextsIn(mark.text).length > 0);
        const withoutKept = (words: string) =>
          kept.reduce((rest, mark) => rest.replaceAll(mark.text, '\n'), words);
        if (type === 'str') note(KEPT_FORMULA, withoutKept(text));
        for (const literal of literals) note(KEPT_FORMULA, withoutKept(renameSheets(literal.text)));
        for (const digits of withoutLiterals(formula).match(LONG_CONSTANT) ?? []) note(KEPT_FORMULA, digits);
      }
    }
  }
}

function leftoverList(masks: TableMasks, book: TableBook) {
  const renamed = masks.renamedSheets(book);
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
        const texts = OF_CELLS.has(place) ? masks.cellTextsIn(words) : masks.maskedTextsIn(words);
        for (const { text, start, end } of texts) {
          const isChance =
            SHORT_NUMBER.test(text) &&
            (GOES_ON_BEFORE.test(words.slice(Math.max(0, start - 2), start)) ||
              GOES_ON_BEHIND.test(words.slice(end, end + 2)));
          if (isChance) continue;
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

/** `isReviewed`: what people write there was offered to the user, so that only the rest can be unread. */
function wordListener(partPlace: string, isReviewed: boolean, note: Note): WordListener {
  const open = [{ local: '', place: partPlace }];
  let words = '';
  const unreadIn = (element: string, text: string): string => {
    if (!FORMULA.test(element)) return isReviewed ? '' : text;
    // A formula that only says where the choices stand tells nothing itself.
    const own = text.replace(SHEET_REFERENCE, ' ');
    return ((isReviewed ? own.replace(QUOTED, ' ') : own).match(ADDED_TEXT) ?? []).join(' ');
  };
  return {
    open(name, attributes) {
      const local = localName(name);
      const place = PLACE_OF_ELEMENT.get(local) ?? open[open.length - 1].place;
      open.push({ local, place });
      for (const [key, value] of Object.entries(attributes)) {
        if (value.startsWith(OWN_NAME)) continue;
        if (key === 'Target' && attributes.TargetMode === 'External')
          note(place, `${value}\n${decodedLink(value)}`);
        else if (
          WORDED.test(localName(key)) ||
          WORDS.test(value) ||
          (key === 'val' && /filter$/i.test(local))
        )
          note(
            place,
            key === 'formatCode' ? writtenBy(value) : value,
            isTelling(unreadTextOf(local, key, value)),
          );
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
      const plain = /(?:Header|Footer)$/.test(local) ? withoutHeaderCodes(words) : words;
      const isUnread =
        (UNREAD_ELEMENT.test(local) || place === DATA_CARD) && isTelling(unreadIn(local, plain));
      note(place, plain === words ? words : `${words}\n${plain}`, isUnread);
      words = '';
    },
  };
}

function writtenBy(formatCode: string): string {
  return formatCode.replace(FORMAT_PIECES, (_piece, quoted, escaped) => quoted ?? escaped ?? ' ');
}

/** Of an attribute that says what no review has shown. */
function unreadTextOf(element: string, attribute: string, value: string): string {
  if (attribute === 'formatCode')
    return (value.match(ADDED_BY_FORMAT) ?? []).join('\n').replace(/[\\!]/g, '').replace(UNITS, ' ');
  // Excel makes names of the headers of columns.
  const isGiven = GIVEN_NAMES.has(`${element} ${attribute}`) && !isListedLabel(value);
  return isGiven ? value.replace(LATIN, ' ') : '';
}

function decodedLink(link: string): string {
  return link.replace(/(?:%[0-9a-f]{2})+/gi, (escaped) =>
    Buffer.from(escaped.replaceAll('%', ''), 'hex').toString(),
  );
}
