// Names that somebody gave to styles, lists, bookmarks and shapes. No page shows them, but many tell of whom the document was
// made for first. Those get neutral ones, wherever a field or a link refers to them.

import { decodeXml } from '#main/base/xml/xml-reader.ts';
import {
  attribute,
  attributeName,
  elementsTagged,
  isElement,
  replaceElement,
  visitElements,
  type XmlDocument,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { decodeTarget, isRelationshipPart, readRelationships } from '../package/relationships.ts';
import { rewriteFieldCodes } from './field-codes.ts';
import type { TellingTest } from './telling-names.ts';

/** 1a and Style A, but not the letters of Marlow in Marlow Heading */
const LETTER_ALONE = '(?<![a-z])[a-z](?![a-z])';
/** What word processors call their own styles, also in part: 标题 1 字符 */
const USUAL_STYLE = new RegExp(
  [
    '标题|正文|文本|页眉|页脚|页码|列[表出]|段落|目录|表格?|网格|网页|题注|脚注|尾注|批注|引用|参考|缩进|首行|字符|样式|默认|普通|无间隔|强调',
    '编号|项目|符号|超链接|已访问|主题|[一二三四五六七八九十级号第条款章节副大小框]|黑体|宋体|仿宋|楷体|居中|两端|左|右|对齐|字体|加粗|条文|公文',
    'heading|title|normal|body|text|list|paragraph|table|grid|toc|header|footer|default|font|web|plain|footnote|endnote',
    'comment|caption|hyperlink|style|char|bullet|number|no|spacing|strong|emphasis|quote|subtle|intense|reference|index|indent',
    'first|line|page|placeholder|balloon|subject|annotation|mso|apple|converted|space|tab|span|unresolved|mention|msonormal',
    `sub|macro|revision|html|preformatted|email|${LETTER_ALONE}`,
  ].join('|'),
  'gi',
);
/**
 * Such an id stays even where the name of its style is replaced: a3, 1 or af12 tells nothing. At
 * most two letters and four digits, and an empty id passes too.
 */
const USUAL_STYLE_ID = /^[a-z]{0,2}\d{0,4}$/i;
/** _Toc123, _GoBack, OLE_LINK1, __RefHeading___Toc123_456 */
const USUAL_BOOKMARK =
  /^(?:_[a-z]{2,12}|__ref(?:heading|numpara)_+(?:toc)?\d*|OLE_LINK|bookmark|书签|text|check|dropdown|文字|复选框?|下拉)_?\d*$/i;
/** What a word processor calls a shape, with its number: 图片 1, 矩形: 圆角 12, _x0000_s1026 */
const USUAL_SHAPE = new RegExp(
  [
    '图[片像形表示]|文本框?|文字|艺术字|组合|画布|对象|墨迹|形状|任意|流程图?|标注|箭头|星形|旗帜|括号|连接符',
    '[矩圆三角梯菱椭多边弧方形直曲线左右上下单双虚实肘]',
    'picture|image|graphic|chart|text|box|group|canvas|object|ink|shape|rectangle|oval|line|arrow|connector|straight',
    `freeform|auto|diagram|word|art|frame|rounded|ellipse|control|watermark|powerplus|_x0000_[a-z]+|${LETTER_ALONE}`,
  ].join('|'),
  'gi',
);
/** What is counted: 图 1, Table 2 */
const USUAL_CAPTION = /[图表式章节条款项例注]|公式|附[件录]|证据|材料|清单|[a-z]/gi;
const DRAWN = /^(?:docPr|cNvPr)$/;
/** Some programs write what the user calls a shape beside its number: id="shape_0" ID="张三签名" */
const NAMES_OF_OLD_SHAPE = ['id', 'ID'];
/**
 * Their val holds the id of a style, not its name, so they are renamed from the list of ids. A tag
 * that refers to a style but is not listed here would go on pointing to an id that no style bears
 * any more.
 */
const STYLE_REFERENCES = new Set([
  ...['w:pStyle', 'w:rStyle', 'w:tblStyle', 'w:basedOn', 'w:next', 'w:link', 'w:styleLink', 'w:numStyleLink'],
  ...['w:clickAndTypeStyle', 'w:defaultTableStyle'],
]);

/** The names of one kind. All are noted before the first neutral one is asked for. */
class NameList {
  readonly #neutral: string;
  readonly #isTelling: TellingTest;
  /**
   * Names that stay. They are noted as well so that no neutral name falls together with one of
   * them.
   */
  readonly #kept = new Set<string>();
  /**
   * From a name to its neutral one, which is empty until all are numbered. A name can stand here
   * and among the kept ones; then this map decides, and it is replaced.
   */
  readonly #given = new Map<string, string>();

  constructor(neutral: string, isTelling: TellingTest) {
    this.#neutral = neutral;
    this.#isTelling = isTelling;
  }

  get isEmpty(): boolean {
    // Kept names don't count: with nothing but those there is nothing to rename.
    return this.#given.size === 0;
  }

  note(name: string | undefined, isUsual: boolean): void {
    if (!name) return;
    // The test is asked only about names that are not usual. One that is not telling is kept like
    // a usual one.
    if (isUsual || !this.#isTelling(name)) this.#kept.add(name);
    else this.#given.set(name, '');
  }

  neutralOf(name: string): string | undefined {
    // An empty value means noted but not yet numbered, and then the whole list is numbered at
    // once. A name that was never noted gives undefined, on which the callers leave the text as it
    // stands.
    if (this.#given.get(name) === '') this.#nameAll();
    return this.#given.get(name);
  }

  #nameAll(): void {
    let number = 0;
    for (const name of this.#given.keys()) {
      // The number runs on from name to name, so no two get the same, and skips what is kept. With
      // bookmark_1 kept, the first two given names become bookmark_2 and bookmark_3.
      do number += 1;
      while (this.#kept.has(this.#neutral + number));
      this.#given.set(name, this.#neutral + number);
    }
  }
}

/**
 * One instance serves all parts, so a name gets the same neutral one in the text, in a header and
 * in the styles. Each kind counts for itself: the name and the id of one style may end up with
 * different numbers.
 */
class GivenNames {
  /**
   * Field codes such as STYLEREF and TOC refer to a style by this name, while elements refer to it
   * by its id. Hence two lists.
   */
  readonly styles: NameList;
  readonly styleIds: NameList;
  readonly lists: NameList;
  /** In lower case: word processors don't tell it from upper. */
  readonly bookmarks: NameList;
  readonly shapes: NameList;
  /**
   * These are noted from SEQ and TOC fields alone, as no element bears them.
   */
  readonly captions: NameList;

  constructor(isTelling: TellingTest) {
    this.styles = new NameList('自定义样式', isTelling);
    this.styleIds = new NameList('CustomStyle', isTelling);
    this.lists = new NameList('List_', isTelling);
    this.bookmarks = new NameList('bookmark_', isTelling);
    this.shapes = new NameList('shape_', isTelling);
    this.captions = new NameList('caption_', isTelling);
  }

  get isEmpty(): boolean {
    const { styles, styleIds, lists, bookmarks, shapes, captions } = this;
    return [styles, styleIds, lists, bookmarks, shapes, captions].every(({ isEmpty }) => isEmpty);
  }
}

/** Answers whether there was any. */
export function replaceGivenNames(parts: PackageParts, isTelling: TellingTest): boolean {
  const wordParts = [...parts.values()].filter(isOfWord);
  const names = new GivenNames(isTelling);
  // Further names of a style, to which nothing refers.
  let hadAliases = false;
  for (const part of wordParts) {
    for (const aliases of elementsTagged(treeOf(part), (tag) => tag === 'w:aliases')) {
      replaceElement(aliases);
      part.isTreeChanged = hadAliases = true;
    }
  }
  // All parts are noted before any is renamed. A reference often stands in another part than the
  // name, and a neutral name must avoid the kept ones of every part.
  for (const part of wordParts) noteNames(treeOf(part), names);
  if (names.isEmpty) return hadAliases;
  for (const part of wordParts) if (renameIn(treeOf(part), names)) part.isTreeChanged = true;
  // Relationship parts are not among the Word parts, yet their targets can lead to a bookmark that
  // has just been renamed.
  for (const part of parts.values()) if (isRelationshipPart(part.name)) renameInTargets(part, names);
  return true;
}

function isOfWord({ name, data }: PackagePart): boolean {
  // The namespace of the main Word markup, in its transitional form with 2006 and in its strict
  // form without. The beginning of the data is enough for it, so no tree is built for other parts.
  return /\.xml$/i.test(name) && /wordprocessingml\/(?:2006\/)?main/.test(decodeXml(data.subarray(0, 8192)));
}

function isUsual(name: string, usual: RegExp): boolean {
  // Usual is a name of which no letter is left once the usual words are taken out; digits and
  // signs don't count. 标题 1 字符 leaves only the 1, but Marlow Heading leaves Marlow. An empty name
  // is usual.
  return !/\p{L}/u.test(name.replace(usual, ''));
}

/** Style Heading 1 + Times New Roman, as Word calls a style: fields that name it would lose it. */
const CUT_IN_CODES = /[()+*/=<>]/;

function isUsualStyle(name: string): boolean {
  // With one of those signs in it, Latin letters no longer count: Heading 1 + Times New Roman
  // leaves 1 and +, and is kept. Letters of other scripts still count, so 张三(a) is not usual.
  return isUsual(CUT_IN_CODES.test(name) ? name.replace(/[a-z]/gi, '') : name, USUAL_STYLE);
}

function settingOf({ children }: XmlElement, tag: string): string | undefined {
  // Only direct children are looked at, and the first of that tag counts.
  const child = children.find((one): one is XmlElement => isElement(one) && one.tag === tag);
  return child && attribute(child, 'val');
}

/** The fields that refer to a bookmark first. */
const TO_BOOKMARK = /^(?:PAGEREF|NOTEREF|REF)$/i;

/** =甲方金额-SUM(ABOVE)*B2 \# "0.00元" */
const FORMULA = /^\s*=[^\\]*/;
/**
 * A word can't begin with a digit, so the 2 in 甲方金额*2 is passed over.
 */
const FORMULA_WORD = /[\p{L}_][\p{L}\p{N}_]*/gu;
/**
 * Functions, directions and cells such as B2 or R1C1. Of =甲方金额-SUM(ABOVE)*B2 only 甲方金额 is left as
 * a bookmark.
 */
const USUAL_IN_FORMULA =
  /^(?:abs|and|average|count|defined|false|if|int|max|min|mod|not|or|product|round|sign|sum|true|above|below|left|right|[a-z]{1,2}\d{0,3}|r\d+c\d+)$/i;

/** A passage that was copied refers to names that nothing in this file bears. */
function noteInCode(code: string, { styles, bookmarks, captions }: GivenNames): void {
  for (const [word] of FORMULA.exec(code)?.[0].matchAll(FORMULA_WORD) ?? [])
    if (!USUAL_IN_FORMULA.test(word)) bookmarks.note(word.toLowerCase(), USUAL_BOOKMARK.test(word));
  // The first argument, with or without quotes. It is empty if a switch follows the keyword at
  // once, and a formula has no keyword, so none of the cases below applies to it.
  const [, keyword = '', quoted, plain = ''] = /^\s*(\w+)\s+(?:"([^"]*)"|([^\s"\\]+))?/.exec(code) ?? [];
  const name = quoted ?? plain;
  const noteCaption = (caption: string) => captions.note(caption, isUsual(caption, USUAL_CAPTION));
  if (/^SEQ$/i.test(keyword)) noteCaption(name);
  if (/^STYLEREF$/i.test(keyword)) styles.note(name, isUsualStyle(name));
  // A list of figures names its caption behind a switch: \c "图" gives 图. The styles behind \t are
  // not noted here, but from the styles themselves.
  if (/^TOC$/i.test(keyword))
    for (const [, caption] of code.matchAll(/\\[ac]\s*"?([^"\\]+)/gi)) noteCaption(caption.trim());
  // The first argument of HYPERLINK is an address. Its place in the text stands behind \l.
  const place = /^HYPERLINK$/i.test(keyword) ? /\\l\s*"([^"]+)"/i.exec(code)?.[1] : name;
  // For fields other than HYPERLINK the place is the first argument, and counts only if the
  // keyword refers to bookmarks. A place in plain ASCII is noted as kept here, but is still
  // replaced if a bookmark or a link of that name is noted as telling.
  if (place && (place !== name || TO_BOOKMARK.test(keyword)))
    bookmarks.note(place.toLowerCase(), !/[^\0-\x7f]/.test(place) || USUAL_BOOKMARK.test(place));
}

function noteNames(tree: XmlDocument, names: GivenNames): void {
  const { styles, styleIds, lists, bookmarks, shapes } = names;
  // Used only for reading: each code is handed back as it came.
  rewriteFieldCodes(tree, (code) => {
    noteInCode(code, names);
    return code;
  });
  visitElements(tree.root, (element) => {
    const { tag, attributes } = element;
    if (tag === 'w:bookmarkStart' || tag === 'w:hyperlink') {
      const name = attribute(element, tag === 'w:hyperlink' ? 'anchor' : 'name')?.toLowerCase() ?? '';
      bookmarks.note(name, USUAL_BOOKMARK.test(name));
    } else if (tag === 'w:ffData') {
      // The field of a form is a bookmark too.
      const name = settingOf(element, 'w:name')?.toLowerCase() ?? '';
      bookmarks.note(name, USUAL_BOOKMARK.test(name));
    } else if (tag === 'w:abstractNum') lists.note(settingOf(element, 'w:name'), false);
    else if (tag === 'w:style') {
      const name = settingOf(element, 'w:name') ?? '';
      const id = attribute(element, 'styleId') ?? '';
      // A name beyond ASCII makes a style count as somebody's own even without the mark for custom
      // styles. Any other unmarked style is kept.
      const isOwn =
        /^(?:1|true|on)$/.test(attribute(element, 'customStyle') ?? '') || /[^\0-\x7f]/.test(name);
      const isKept = !isOwn || isUsualStyle(name);
      styles.note(name, isKept);
      // The id is kept along with the name, or for its own sake: 张三标题 with the id a3 can lose its
      // name and keep a3.
      styleIds.note(id, isKept || USUAL_STYLE_ID.test(id));
    } else if (DRAWN.test(tag) || tag.startsWith('v:')) {
      for (const local of DRAWN.test(tag) ? ['name'] : NAMES_OF_OLD_SHAPE) {
        const name = attributes[local] ?? '';
        shapes.note(name, isUsual(name, USUAL_SHAPE));
      }
    }
  });
}

function renameIn(tree: XmlDocument, names: GivenNames): boolean {
  let isChanged = false;
  // The beginning, such as the # before the id of a shape type, is cut off for the search and put
  // back afterwards. Only bookmarks are sought in lower case, as they were noted; all others must
  // match exactly.
  const rename = (element: XmlElement, local: string, list: NameList, beginning = '') => {
    const name = attributeName(element, local);
    const written = name ? element.attributes[name].slice(beginning.length) : '';
    const neutral = list.neutralOf(list === names.bookmarks ? written.toLowerCase() : written);
    if (!name || !neutral) return;
    element.attributes[name] = beginning + neutral;
    isChanged = true;
  };
  visitElements(tree.root, (element) => {
    const { tag, parent, attributes } = element;
    if (tag === 'w:bookmarkStart') rename(element, 'name', names.bookmarks);
    else if (tag === 'w:hyperlink') rename(element, 'anchor', names.bookmarks);
    else if (tag === 'w:style') rename(element, 'styleId', names.styleIds);
    else if (STYLE_REFERENCES.has(tag)) rename(element, 'val', names.styleIds);
    else if (DRAWN.test(tag)) rename(element, 'name', names.shapes);
    else if (tag === 'OLEObject') rename(element, 'ShapeID', names.shapes);
    else if (tag.startsWith('v:')) {
      // A picture of a shape has a relationship of that name.
      for (const local of NAMES_OF_OLD_SHAPE) if (attributes[local]) rename(element, local, names.shapes);
      if (attributes.type) rename(element, 'type', names.shapes, '#');
    } else if (tag !== 'w:name') return;
    else if (parent?.tag === 'w:style') rename(element, 'val', names.styles);
    else if (parent?.tag === 'w:abstractNum') rename(element, 'val', names.lists);
    else if (parent?.tag === 'w:ffData') rename(element, 'val', names.bookmarks);
  });
  // The codes have to be rewritten first: the other way round, a changed attribute would cut the
  // expression short and leave the fields with the old names.
  return rewriteFieldCodes(tree, (code) => renameInCode(code, names)) || isChanged;
}

/** TOC \t "张三标题,1"; STYLEREF 张三标题; =甲方金额*2 */
function renameInCode(code: string, { styles, lists, bookmarks, captions }: GivenNames): string {
  const formula = FORMULA.exec(code)?.[0];
  if (formula !== undefined) {
    // Words that are usual or unknown stay: =甲方金额*2 can become =bookmark_1*2. What follows the
    // first backslash, such as a number format, is put back untouched.
    const renamed = formula.replace(FORMULA_WORD, (word) =>
      USUAL_IN_FORMULA.test(word) ? word : (bookmarks.neutralOf(word.toLowerCase()) ?? word),
    );
    return renamed + code.slice(formula.length);
  }
  const keyword = /^\s*(\w*)/.exec(code)![1].toUpperCase();
  // The same word may be a list, a caption, a style and a bookmark at once. The keyword decides
  // which lists are asked, and bookmarks come last for every keyword.
  const neutralOf = (name: string): string =>
    (keyword === 'LISTNUM' ? lists.neutralOf(name) : undefined) ??
    (keyword === 'TOC' || keyword === 'SEQ' ? captions.neutralOf(name) : undefined) ??
    (keyword === 'TOC' || keyword === 'STYLEREF' ? styles.neutralOf(name) : undefined) ??
    bookmarks.neutralOf(name.toLowerCase()) ??
    name;
  return code.replace(/"[^"]*"|[^\s"]+/g, (piece) => {
    const name = piece.replaceAll('"', '');
    // The whole piece is tried first, since a name may itself hold a comma or a bracket. Only then
    // is it split: "张三标题,1" is unknown as a whole, so 张三标题 is replaced and the level 1 stays, as
    // do the quotes.
    const whole = neutralOf(name);
    if (whole !== name) return piece.replace(name, () => whole);
    return piece.replace(/[^",;，；()+*/=<>]+/g, neutralOf);
  });
}

/** A link of a picture to a place in the text: #张三 */
function renameInTargets(part: PackagePart, { bookmarks }: GivenNames): void {
  for (const { element, target } of readRelationships(part)) {
    // Decoded and in lower case, as the list holds bookmarks. Targets without # are no places in
    // the text and are left alone.
    const neutral =
      target.startsWith('#') && bookmarks.neutralOf(decodeTarget(target.slice(1)).toLowerCase());
    if (!neutral) continue;
    element.attributes[attributeName(element, 'Target')!] = `#${neutral}`;
    part.isTreeChanged = true;
  }
}
