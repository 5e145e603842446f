// Reads a Word file as simple HTML: the text that a reader sees, with its headings, bullets, tables and notes, and
// nothing else.
import { hex as symbolOf } from 'dingbat-to-unicode';
import { decodeXml } from '#main/base/xml/xml-reader.ts';
import { attribute, isElement, parseXml, type XmlElement, type XmlNode } from '#main/base/xml/xml-tree.ts';
import { pageNumberOf } from '#main/markdown/copy/layout/text-tests.ts';
import { type ListLabeller, listLabeller } from '#main/markdown/copy/source-pages/list-labels.ts';
import {
  listPlaceOf,
  type ParagraphStyles,
  readParagraphStyles,
} from '#main/markdown/copy/source-pages/paragraph-styles.ts';
import {
  childOf,
  columnsBefore,
  nearest,
  settingOf,
} from '#main/markdown/copy/source-pages/word-elements.ts';
import { openOfficeArchive } from '#main/office/reading/docx-package.ts';
import { type PartRole, readPartRoles } from '#main/office/reading/part-roles.ts';
import { withFieldTexts } from '#shared/docx/field-texts.ts';
import { groupBy } from '#shared/group-by.ts';
import { LABEL_TAG } from './inline-text.ts';

const HEADERS_TITLE = '页眉和页脚';
const LOOSE_NOTES_TITLE = '正文未引用的注释';
const DEEPEST_LIST = 4;
const CHARACTERS: Readonly<Record<string, string>> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:noBreakHyphen': '\u2011',
};
const NOTES: Readonly<Record<string, string>> = {
  'w:footnoteReference': 'footnote',
  'w:endnoteReference': 'endnote',
  'w:commentReference': 'comment',
};
/** They leave no line behind. */
const PAGE_BREAK = /^(?:page|column)$/;
const OFF = /^(?:0|false|off)$/i;
/** Formats, deleted text, reading aids above a word, and how something looked before a change. */
const UNREAD = /^w:(?:pPr|rPr|del|moveFrom|rt|instrText|delText|\w+Change)$/;

interface Story {
  styles: ParagraphStyles;
  labelOf: ListLabeller;
  /** By "footnote-2", "comment-0". */
  notes: ReadonlyMap<string, XmlElement>;
  /** Those that the text leads to, in this order. */
  shown: { notes: XmlElement[]; comments: XmlElement[] };
}

interface Paragraph {
  content: XmlNode[];
  /** What stands in a text box follows the paragraph that the box hangs on. */
  boxes: XmlElement[];
}

export function readWordHtml(docx: Uint8Array): XmlElement {
  const archive = openOfficeArchive(docx);
  const readXml = (name: string) => {
    const entry = archive.entries.get(name);
    return entry && withFieldTexts(decodeXml(archive.read(entry)));
  };
  const roles = [...readPartRoles({ names: [...archive.entries.keys()], readXml })];
  const partsOf = (...wanted: PartRole[]) =>
    roles.filter(([, role]) => wanted.includes(role)).map(([name]) => parseXml(readXml(name) ?? '').root);
  const notes = partsOf('footnotes', 'endnotes', 'comments').flatMap((part) =>
    part.children.filter(isElement),
  );
  const story: Story = {
    styles: readParagraphStyles(readXml('word/styles.xml')),
    labelOf: listLabeller(readXml('word/numbering.xml')),
    notes: new Map(notes.map((note) => [`${note.tag.slice(2)}-${attribute(note, 'id')}`, note])),
    shown: { notes: [], comments: [] },
  };
  const blocksOf = (part: XmlElement) => readBlocks(part, story);

  const body = partsOf('main').flatMap(blocksOf);
  const headers = partsOf('header', 'footer')
    .map(blocksOf)
    .filter((blocks) => pageNumberOf(textOf(blocks)) === undefined)
    .flat();
  const title = textOf(headers).trim() === '' ? [] : [html('h2', [HEADERS_TITLE])];
  // Comments may hang on notes.
  const written = [...readNotes(story, 'li', blocksOf), ...readNotes(story, 'dd', blocksOf)];
  const firstLoose = written.findIndex((note) => note.name !== 'li' && note.name !== 'dd');
  if (firstLoose >= 0) written.splice(firstLoose, 0, html('h2', [LOOSE_NOTES_TITLE]));
  return html('body', [...body, ...title, ...headers, ...written]);
}

/**
 * In the order of their part, as the review has them. Those that the text doesn't lead to are paragraphs: no word
 * processor shows them, but the review does.
 */
function readNotes(
  { notes, shown }: Story,
  name: 'li' | 'dd',
  blocksOf: (note: XmlElement) => XmlElement[],
): XmlElement[] {
  const led = name === 'dd' ? shown.comments : shown.notes;
  const numbers = groupBy(led.keys(), (index) => led[index]);
  const own = [...notes.values()].filter(({ tag }) => (tag === 'w:comment') === (name === 'dd'));
  return own.flatMap((note) => {
    const places = numbers.get(note);
    if (!places) return hasText(note) ? blocksOf(note) : [];
    return places.map((index) => html(name, blocksOf(note), { value: String(index + 1) }));
  });
}

function html(name: string, children: XmlNode[] = [], attributes: Record<string, string> = {}): XmlElement {
  const element: XmlElement = { name, tag: name, attributes, children, parent: null };
  for (const child of children) if (isElement(child)) child.parent = element;
  return element;
}

const textOf = (nodes: readonly XmlNode[]): string =>
  nodes.map((node) => (isElement(node) ? textOf(node.children) : node)).join('');

/** The last of these nodes if it is of this kind, else a new one behind them. */
function openElement(nodes: XmlNode[], name: string): XmlElement {
  const last = nodes.at(-1);
  if (last !== undefined && isElement(last) && last.name === name) return last;
  const element = html(name);
  nodes.push(element);
  return element;
}

function readBlocks(source: XmlElement, story: Story, blocks: XmlElement[] = []): XmlElement[] {
  for (const child of source.children.filter(isElement)) {
    if (UNREAD.test(child.tag)) continue;
    if (child.tag === 'w:p') readParagraph(child, story, blocks);
    else if (child.tag === 'w:tbl') blocks.push(readTable(child, story));
    else for (const part of shownParts(child)) readBlocks(part, story, blocks);
  }
  return blocks;
}

/** Of several forms the first with text. Those after it repeat it for older programs, and aren't counted again. */
function shownParts(source: XmlElement): XmlElement[] {
  if (source.tag !== 'AlternateContent') return [source];
  return source.children.filter(isElement).filter(hasText).slice(0, 1);
}

function hasText(source: XmlElement): boolean {
  const { tag, children } = source;
  if (UNREAD.test(tag)) return false;
  if (isText(tag)) return children.join('').trim() !== '';
  return readCheckBox(source) !== '' || children.some((child) => isElement(child) && hasText(child));
}

const isText = (tag: string) => tag === 'w:t' || tag === 'm:t';

function readParagraph(source: XmlElement, story: Story, blocks: XmlElement[]): void {
  const properties = childOf(source, 'w:pPr');
  const style = story.styles(settingOf(properties, 'w:pStyle'));
  const place = listPlaceOf(properties) ?? style.list;
  // Also a paragraph without text is counted.
  const label = place && story.labelOf(place);
  const paragraph: Paragraph = { content: [], boxes: [] };
  readInline(source, [], paragraph, story);

  const { content, boxes } = paragraph;
  const isBlank = !hasText(source);
  const level = style.headingLevel ?? (style.isTitle ? 1 : undefined);
  if (label && !label.isBullet && label.text && (!isBlank || isInCell(source))) {
    content.unshift(html(LABEL_TAG, [label.text]));
  }
  if (level && !isBlank) blocks.push(html(`h${level}`, content));
  else if (place && label?.isBullet && !isBlank) addItem(blocks, place.level, content);
  else if (content.length > 0) blocks.push(html('p', content));
  for (const box of boxes) readBlocks(box, story, blocks);
}

/** The first column of many a table holds nothing but the numbers that the word processor counts. */
function isInCell({ parent }: XmlElement): boolean {
  return parent !== null && (parent.tag === 'w:tc' || isInCell(parent));
}

/** Bullets that follow each other are one list. An item without text only leads to the list in it. */
function addItem(blocks: XmlElement[], level: number, content: XmlNode[]): void {
  let list = openElement(blocks, 'ul');
  for (let depth = 0; depth < Math.min(level, DEEPEST_LIST); depth++) {
    list = openElement(openElement(list.children, 'li').children, 'ul');
  }
  list.children.push(html('li', content));
}

/** @param marks The elements that a text stands in, from the outermost. */
function readInline(source: XmlElement, marks: readonly string[], paragraph: Paragraph, story: Story): void {
  const { content, boxes } = paragraph;
  for (const child of source.children.filter(isElement)) {
    const { tag } = child;
    if (UNREAD.test(tag)) continue;
    if (isText(tag)) addText(content, marks, child.children.join(''));
    else if (tag === 'w:r') readInline(child, marksOf(childOf(child, 'w:rPr')), paragraph, story);
    else if (tag in CHARACTERS) addText(content, marks, CHARACTERS[tag]);
    else if (tag === 'w:sym') addText(content, marks, readSymbol(child));
    else if (tag === 'w:fldChar') addText(content, marks, readCheckBox(child));
    else if (tag === 'w:br' || tag === 'w:cr') {
      if (!PAGE_BREAK.test(attribute(child, 'type') ?? '')) content.push(html('br'));
    } else if (tag in NOTES) addNote(content, `${NOTES[tag]}-${attribute(child, 'id')}`, story);
    else if (tag === 'w:txbxContent') boxes.push(child);
    else for (const part of shownParts(child)) readInline(part, marks, paragraph, story);
  }
}

function marksOf(format: XmlElement | undefined): string[] {
  const isOn = (tag: string) => {
    const setting = childOf(format, tag);
    return setting !== undefined && !OFF.test(attribute(setting, 'val') ?? '');
  };
  const height = settingOf(format, 'w:vertAlign');
  return [
    ...(isOn('w:b') ? ['strong'] : []),
    ...(height === 'superscript' ? ['sup'] : height === 'subscript' ? ['sub'] : []),
    ...(isOn('w:strike') ? ['s'] : []),
  ];
}

/** Word processors cut a sentence into many runs, for the history of its editing. */
function addText(content: XmlNode[], marks: readonly string[], text: string): void {
  if (!text) return;
  let nodes = content;
  for (const mark of marks) nodes = openElement(nodes, mark).children;
  const last = nodes.length - 1;
  if (typeof nodes[last] === 'string') nodes[last] += text;
  else nodes.push(text);
}

/** <w:sym w:font="Wingdings" w:char="F0FE"/> */
function readSymbol(source: XmlElement): string {
  const font = attribute(source, 'font') ?? '';
  const character = attribute(source, 'char') ?? '';
  const symbol = symbolOf(font, character) ?? symbolOf(font, character.replace(/^F0(?=..$)/, ''));
  return symbol?.string ?? '';
}

/** A box of an old form; those of today stand in the text. */
function readCheckBox(fieldMark: XmlElement): string {
  const box = childOf(childOf(fieldMark, 'w:ffData'), 'w:checkBox');
  if (!box) return '';
  const state = childOf(box, 'w:checked') ?? childOf(box, 'w:default');
  return state !== undefined && !OFF.test(attribute(state, 'val') ?? '') ? '☑' : '☐';
}

function addNote(content: XmlNode[], id: string, { notes, shown }: Story): void {
  const note = notes.get(id);
  if (!note) return;
  const list = note.tag === 'w:comment' ? shown.comments : shown.notes;
  content.push(html('a', [String(list.push(note))], { href: `#${id}` }));
}

function readTable(source: XmlElement, story: Story): XmlElement {
  const rows = nearest(source, 'w:tr');
  const firstOfBody = rows.findIndex((row) => !childOf(childOf(row, 'w:trPr'), 'w:tblHeader'));
  const headCount = firstOfBody < 0 ? rows.length : firstOfBody;
  /** By column, the cell that goes on in those below it. */
  const open = new Map<number, XmlElement>();
  const written = rows.map((row, index) => {
    const cells: XmlElement[] = [];
    let column = columnsBefore(row);
    for (let gap = 0; gap < column; gap++) cells.push(html(index < headCount ? 'th' : 'td'));
    for (const cell of nearest(row, 'w:tc')) {
      const properties = childOf(cell, 'w:tcPr');
      const merge = childOf(properties, 'w:vMerge');
      const colSpan = Number(settingOf(properties, 'w:gridSpan')) || 1;
      const isHidden = merge && (attribute(merge, 'val') || 'continue') === 'continue';
      // Text that was left in a hidden cell stands in the review, and so in the copy.
      const above = isHidden && !hasText(cell) && open.get(column);
      // What stands in a hidden cell is counted, but leads to no note.
      const content = readBlocks(cell, above ? { ...story, shown: { notes: [], comments: [] } } : story);
      if (above) {
        above.attributes.rowspan = String(Number(above.attributes.rowspan ?? 1) + 1);
      } else {
        const own = html(
          index < headCount ? 'th' : 'td',
          content,
          colSpan > 1 ? { colspan: String(colSpan) } : {},
        );
        open.set(column, own);
        cells.push(own);
      }
      column += colSpan;
    }
    return html('tr', cells);
  });
  const head = written.slice(0, headCount);
  return html('table', [...(head.length > 0 ? [html('thead', head)] : []), ...written.slice(headCount)]);
}
