// A field is an instruction to the word processor: fetch that picture, start this program, ask for a name. A masked
// copy keeps those that count pages or lead through the document. Of any other it keeps what the page shows.

import {
  attribute,
  attributeName,
  elementsTagged,
  isElement,
  newChild,
  replaceElement,
  visitElements,
  type XmlDocument,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import { chosenEntry, labelInCode } from '#shared/docx/field-texts.ts';
import type { HiddenDataKind } from '#shared/docx/masking-run.ts';
import { type PackageParts, treeOf } from '../package/package-parts.ts';
import { storyParts } from '../package/package-preparation.ts';
import { isEmptyRun, keepSpaces } from './story-text.ts';

/** They hold no text of their own and read nothing from outside. */
const KEPT = new Set([
  ...[
    'PAGE',
    'NUMPAGES',
    'SECTION',
    'SECTIONPAGES',
    'PAGEREF',
    'NOTEREF',
    'STYLEREF',
    'TOC',
    'HYPERLINK',
    'SEQ',
  ],
  ...[
    'LISTNUM',
    'AUTONUM',
    'AUTONUMLGL',
    'AUTONUMOUT',
    'BIDIOUTLINE',
    'EQ',
    'SYMBOL',
    'ADVANCE',
    'SHAPE',
    'EMBED',
  ],
  ...[
    'DATE',
    'TIME',
    'CREATEDATE',
    'SAVEDATE',
    'PRINTDATE',
    'NUMWORDS',
    'NUMCHARS',
    'FORMTEXT',
    'FORMCHECKBOX',
  ],
]);
/**
 * =SUM(ABOVE), but not =13800138000*0; REF _Ref123456 \r \h, which Word makes for the number of a clause;
 * REF __RefHeading___Toc1 \h
 */
const KEPT_CODE = /^\s*(?:=(?!.*[1-9]\d{6})|REF\s+_+(?:Ref|Toc|Hlk)\w)/is;
/** REF 付款条款 \h, which leads to a bookmark. Without the switch it may also show what a SET has given it, which goes. */
const REFERENCE = /^\s*REF\s+"?([^\s"\\]+)"?(?=.*\\h)(?:\s+\\(?:[fhnprtw]|\*\s*\w+))*\s*$/i;
/** A table of contents out of TC fields, which go, and of nothing else. */
const LIST_OF_UNSHOWN = /^\s*TOC\b(?!.*\\[cotu]\b).*\\f/is;
/** What stands behind them in the file is on no page. */
const UNSHOWN = new Set([
  'SET',
  'ASK',
  'XE',
  'TA',
  'TC',
  'RD',
  'PRINT',
  'PRIVATE',
  'NEXT',
  'NEXTIF',
  'SKIPIF',
]);
/** They fetch or start something, many as soon as the document is opened. */
const LIVE = new Set([
  ...[
    'DDE',
    'DDEAUTO',
    'INCLUDEPICTURE',
    'INCLUDETEXT',
    'INCLUDE',
    'IMPORT',
    'LINK',
    'DATABASE',
    'RD',
    'PRINT',
  ],
  ...['CONTROL', 'HTMLCONTROL', 'HTMLACTIVEX', 'MACROBUTTON'],
]);
/**
 * Word also reads \INCLUDEPICTURE and "INCLUDEPICTURE", and where a file holds one piece of a code in two versions, it
 * is the program that chooses: { PAGE INCLUDEPICTURE "…" }.
 */
const LIVE_ANYWHERE =
  /(?<![\p{L}\d/])(?:INCLUDE(?:PICTURE|TEXT)|DDE(?:AUTO)?|DATABASE|HTML(?:CONTROL|ACTIVEX))(?![\p{L}\d/])/iu;
const BEFORE_NAME = /^[\s"“”\\\p{Cf}]+/u;
const WITH_ADDRESS = /[\\/]{2}|\w:\S/;
const KIND_OF: Readonly<Record<string, HiddenDataKind>> = {
  ADDIN: 'custom-data',
  FORMDROPDOWN: 'unshown-texts',
};

/** Of those that are kept, the ones that take nothing but switches. */
const WITHOUT_ARGUMENTS =
  /^(?:(?:NUM)?PAGES?|SECTION(?:PAGES)?|(?:CREATE|SAVE|PRINT)?DATE|TIME|NUM(?:WORDS|CHARS)|FORM(?:TEXT|CHECKBOX))$/;
/** What they show is written in the code itself. */
const WITH_SHOWN_CODE = /^(?:EQ|SYMBOL)$/;
/** \* roman, \# "0.00", \@ "yyyy年M月d日", any other switch, or an argument. */
const CODE_PIECE = /\\([*#@])\s*(?:"([^"]*)"?|([^\s"]*))|\\\S?|"[^"]*"?|[^\s"\\]+/g;
const USUAL_FORMAT = new RegExp(
  `^(?:${[
    'mergeformat(?:inet)?|charformat|caps|firstcap|lower|upper',
    'arabic(?:dash|abjad|alpha)?|roman|alphabetic|ordinal|ordtext|cardtext|dollartext|hex|circlenum|[ds]bchar',
    '(?:chinesenum|dbnum|gb|kanjinum|zodiac|hebrew)\\d|aiueo|iroha|ganada|chosung|(?:thai|hindi)\\w{1,8}|bahttext',
  ].join('|')})$`,
  'i',
);
/** In the picture of a date or number, what neither stands for a part of it nor is its usual unit. */
const FOREIGN_IN_PICTURE =
  /\p{N}+|[^\P{L}yYmMdDhHsSeEoOaApPgGx年月日时時分秒点號号星期周上下午第共页頁张份字元]+/gu;

/** What others put into a code does no harm behind the whole name of any field but a link: { IF { PAGE } = 1 … } */
const NAMELESS_OR_LINK = /^\s*(?:HYPERLINK\s|[^=\s]\S*$|$)/i;
/** HYPERLINK \l "_Toc1" \h, which has no address. */
const WITHIN_DOCUMENT = /^\s*HYPERLINK(?:\s+\\(?:[hmn]|[lot]\s*(?:"[^"]*"|[^\s"]+)))*\s*$/i;

/** Fields begin and end within one of these. */
const STORIES = new Set(['w:txbxContent', 'w:footnote', 'w:endnote', 'w:comment']);

interface Field {
  code: string;
  isInCode: boolean;
  /** Another field or plain text is a part of its name, or of the address of a link. */
  isBuilt?: boolean;
  /** Where it begins and where its result does, among the contents of all runs. */
  begin: number;
  separate?: number;
  /** Its marks and the pieces of its code. */
  own: XmlElement[];
}

const FIELD_TAGS = ['w:fldChar', 'w:instrText', 'w:fldSimple'];

/** In lower case: word processors don't tell it from upper. */
export function bookmarksOf(parts: PackageParts): Set<string> {
  const marks = storyParts(parts).flatMap((part) =>
    elementsTagged(treeOf(part), (tag) => tag === 'w:bookmarkStart'),
  );
  return new Set(marks.map((mark) => (attribute(mark, 'name') ?? '').toLowerCase()));
}

/** Answers the kinds of what was taken out. */
export function settleFields({ root, tags }: XmlDocument, bookmarks: ReadonlySet<string>): HiddenDataKind[] {
  if (!FIELD_TAGS.some((tag) => tags.has(tag))) return [];
  const pass = new FieldPass(true, bookmarks);
  pass.read(root);
  return pass.settle();
}

/**
 * Leaves what the page shows of the fields that fetch or start something, or whose address takes in a text of the document:
 * { HYPERLINK "http://far.example/?n={ REF 姓名 }" }. All others stay. Answers whether there were any, and the elements
 * with the codes of links that lead out of the document.
 */
export function settleLiveFields(root: XmlElement): { hasSettled: boolean; linkCodes: XmlElement[] } {
  const pass = new FieldPass(false);
  pass.read(root);
  return { hasSettled: pass.settle().length > 0, linkCodes: pass.linkCodes };
}

function isHarmless({ code, isBuilt }: Pick<Field, 'code' | 'isBuilt'>): boolean {
  // A button starts a macro, and no document of this kind has one.
  const name = nameOf(code.replace(BEFORE_NAME, ''));
  return !isBuilt && !LIVE_ANYWHERE.test(code) && (name === 'MACROBUTTON' || !LIVE.has(name));
}

function nameOf(code: string): string {
  return /^\s*([^\s"\\]*)/.exec(code)![1].toUpperCase();
}

function isKept(code: string): boolean {
  const isUsual = KEPT.has(nameOf(code)) && !LIST_OF_UNSHOWN.test(code) && labelInCode(code) === undefined;
  return KEPT_CODE.test(code) || isUsual;
}

/** `shown` is the result: a text that stands there, too, was reviewed. */
function withoutHiddenFormats(code: string, shown: () => string): string {
  const name = nameOf(code);
  if (WITH_SHOWN_CODE.test(name)) return code;
  const start = code.length - code.trimStart().length + name.length;
  const switches = code.slice(start).replace(CODE_PIECE, (whole, kind, quoted, bare) => {
    if (!kind) return whole.startsWith('\\') || !WITHOUT_ARGUMENTS.test(name) ? whole : '';
    const format: string = quoted ?? bare;
    if (kind === '*') return USUAL_FORMAT.test(format.trim()) ? whole : '';
    const cleaned = format.replace(FOREIGN_IN_PICTURE, (text) =>
      /^0+$/.test(text) || shown().includes(text) ? text : '',
    );
    return cleaned === format ? whole : `\\${kind} "${cleaned}"`;
  });
  return code.slice(0, start) + switches;
}

function shownText(elements: readonly XmlElement[]): string {
  let text = '';
  for (const element of elements)
    visitElements(element, ({ tag, children }) => {
      if (tag === 'w:t') text += children.join('');
    });
  return text;
}

class FieldPass {
  readonly linkCodes: XmlElement[] = [];
  readonly #removed = new Set<HiddenDataKind>();
  readonly #contents: XmlElement[] = [];
  /** How many stretches to drop begin (or end, below zero) at a place of the contents. */
  readonly #drops = new Map<number, number>();
  readonly #dropped = new Set<XmlElement>();
  /** What takes the place of a mark or a code. */
  readonly #texts = new Map<XmlElement, string>();
  readonly #simple: XmlElement[] = [];
  #open: Field[] = [];
  readonly #isMasking: boolean;
  readonly #bookmarks: ReadonlySet<string>;

  constructor(isMasking: boolean, bookmarks: ReadonlySet<string> = new Set()) {
    this.#isMasking = isMasking;
    this.#bookmarks = bookmarks;
  }

  read(element: XmlElement): void {
    for (const child of element.children) {
      if (!isElement(child)) continue;
      if (element.tag === 'w:r' && child.tag !== 'w:rPr') this.#readContent(child);
      if (child.tag === 'w:fldSimple') this.#simple.push(child);
      if (!STORIES.has(child.tag)) {
        this.read(child);
        continue;
      }
      const around = this.#open;
      this.#open = [];
      this.read(child);
      this.#abandonOpen();
      this.#open = around;
    }
  }

  settle(): HiddenDataKind[] {
    this.#abandonOpen();
    let depth = 0;
    this.#contents.forEach((element, index) => {
      depth += this.#drops.get(index) ?? 0;
      if (depth > 0) this.#dropped.add(element);
    });
    for (const [element, text] of this.#texts) if (!this.#dropped.has(element)) writeText(element, text);
    const runs = new Set([...this.#dropped].flatMap(({ parent }) => parent ?? []));
    for (const run of runs)
      run.children = run.children.filter((child) => !isElement(child) || !this.#dropped.has(child));
    const emptied = new Set([...runs].filter(isEmptyRun));
    for (const holder of new Set([...emptied].flatMap(({ parent }) => parent ?? [])))
      holder.children = holder.children.filter((child) => !isElement(child) || !emptied.has(child));
    for (const field of this.#simple) this.#settleSimple(field);
    return [...this.#removed];
  }

  #isStill(field: Pick<Field, 'code' | 'isBuilt'>): boolean {
    if (!this.#isMasking) return isHarmless(field);
    return isKept(field.code) || this.#isReference(field.code);
  }

  /** Within the code of another field it would cut the address there in two, so that nobody could read it. */
  #isReference(code: string): boolean {
    const name = REFERENCE.exec(code)?.[1].toLowerCase();
    return name !== undefined && this.#bookmarks.has(name) && !this.#open.at(-1)?.isInCode;
  }

  #readContent(element: XmlElement): void {
    const place = this.#contents.push(element) - 1;
    const type = element.tag === 'w:fldChar' ? attribute(element, 'fldCharType') : undefined;
    const around = this.#open.at(-1);
    if (around?.isInCode && element.tag !== 'w:instrText' && (!type || type === 'begin'))
      around.isBuilt ||= NAMELESS_OR_LINK.test(around.code) || WITH_ADDRESS.test(around.code);
    if (type === 'begin') this.#open.push({ code: '', isInCode: true, begin: place, own: [] });
    const field = this.#open.at(-1);
    if (element.tag === 'w:instrText' && !field?.isInCode) {
      if (!this.#isMasking) return;
      // It belongs to no code, so that nothing ever shows it.
      this.#dropped.add(element);
      this.#removed.add('unshown-texts');
      return;
    }
    if (!field) return;
    if (type || element.tag === 'w:instrText') field.own.push(element);
    if (element.tag === 'w:instrText') field.code += element.children.join('');
    if (type === 'separate') Object.assign(field, { isInCode: false, separate: place });
    if (type === 'end') this.#close(this.#open.pop()!, place);
  }

  #close(field: Field, end: number): void {
    const { code, begin, separate, own } = field;
    if (this.#isStill(field)) {
      if (!this.#isMasking) {
        this.#noteLink(code, own);
        return;
      }
      const shown = () => shownText(this.#contents.slice(separate ?? end, end));
      const cleaned = withoutHiddenFormats(code, shown);
      if (cleaned === code) return;
      const nodes = own.filter(({ tag }) => tag === 'w:instrText');
      for (const node of nodes) node.children = [];
      nodes[0].children = [cleaned];
      nodes[0].attributes['xml:space'] = 'preserve';
      this.#removed.add('unshown-texts');
      return;
    }
    const name = this.#note(code);
    const label = labelInCode(code);
    if (name === 'FORMDROPDOWN') {
      this.#drop(begin + 1, end);
      this.#texts.set(this.#contents[begin], choiceOf(this.#contents[begin]));
    } else if (label !== undefined) {
      const [first, ...others] = own.filter(({ tag }) => tag === 'w:instrText');
      this.#texts.set(first, label);
      for (const element of own)
        if (element.tag === 'w:fldChar' || others.includes(element)) this.#dropped.add(element);
    } else if (UNSHOWN.has(name)) this.#drop(begin, end);
    else {
      this.#drop(begin, separate ?? end);
      this.#drop(end, end);
    }
  }

  /** A field without its end: nobody can say what would be shown, but nothing may start. */
  #abandonOpen(): void {
    for (const field of this.#open.splice(0)) {
      if (this.#isStill(field)) {
        this.#noteLink(field.code, field.own);
        continue;
      }
      this.#note(field.code);
      for (const element of field.own) this.#dropped.add(element);
    }
  }

  #settleSimple(field: XmlElement): void {
    const code = attribute(field, 'instr') ?? '';
    if (this.#isStill({ code })) {
      if (!this.#isMasking) {
        this.#noteLink(code, [field]);
        return;
      }
      const cleaned = withoutHiddenFormats(code, () => shownText([field]));
      if (cleaned === code) return;
      field.attributes[attributeName(field, 'instr')!] = cleaned;
      this.#removed.add('unshown-texts');
      return;
    }
    const result = field.children.filter((child) => !isElement(child) || child.tag !== 'w:fldData');
    replaceElement(field, UNSHOWN.has(this.#note(code)) ? [] : result);
  }

  #noteLink(code: string, elements: readonly XmlElement[]): void {
    const isLink = nameOf(code) === 'HYPERLINK' && !WITHIN_DOCUMENT.test(code);
    if (isLink || WITH_ADDRESS.test(code)) this.linkCodes.push(...elements);
  }

  #note(code: string): string {
    const name = nameOf(code);
    this.#removed.add(KIND_OF[name] ?? (LIVE.has(name) ? 'live-content' : 'unshown-texts'));
    return name;
  }

  #drop(from: number, to: number): void {
    this.#drops.set(from, (this.#drops.get(from) ?? 0) + 1);
    this.#drops.set(to + 1, (this.#drops.get(to + 1) ?? 0) - 1);
  }
}

function writeText(element: XmlElement, text: string): void {
  const written = newChild(element.parent!, 't', [text]);
  keepSpaces(written);
  replaceElement(element, text ? [written] : []);
}

function choiceOf(mark: XmlElement): string {
  const below = ({ children }: XmlElement, tag: string) =>
    children.filter((child): child is XmlElement => isElement(child) && child.tag === tag);
  const [list] = below(mark, 'w:ffData').flatMap((data) => below(data, 'w:ddList'));
  if (!list) return '';
  const valuesOf = (tag: string) => below(list, tag).map((value) => attribute(value, 'val') ?? '');
  return chosenEntry(valuesOf('w:listEntry'), valuesOf('w:result')[0], valuesOf('w:default')[0]);
}
