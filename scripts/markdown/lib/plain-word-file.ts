// Rewrites a Word file as a plain one: the text that a reader sees, with headings, bullets, tables and notes, and
// nothing else. The converter passes over text in wrappers that it doesn't know, doesn't count the clauses, and takes
// memory for every format that it ignores.
import { decodeXml, localName } from '#main/base/xml/xml-reader.ts';
import {
  attribute,
  isElement,
  parseXml,
  serializeXml,
  type XmlElement,
  type XmlNode,
} from '#main/base/xml/xml-tree.ts';
import { packZip } from '#main/base/zip/zip-writer.ts';
import { pageNumberOf } from '#main/markdown/copy/layout/text-tests.ts';
import { type ListLabeller, listLabeller } from '#main/markdown/copy/source-pages/list-labels.ts';
import {
  listPlaceOf,
  type ParagraphStyles,
  readParagraphStyles,
} from '#main/markdown/copy/source-pages/paragraph-styles.ts';
import { childOf, settingOf } from '#main/markdown/copy/source-pages/word-elements.ts';
import { openOfficeArchive } from '#main/office/reading/docx-package.ts';
import { type PartRole, readPartRoles } from '#main/office/reading/part-roles.ts';
import { withFieldTexts } from '#shared/docx/field-texts.ts';

/** The style of the run that holds a paragraph's number. */
export const LABEL_STYLE = 'Label';
const NAMESPACE = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
const HEADERS_TITLE = '页眉和页脚';
/** The converter knows no deeper lists. */
const DEEPEST_LIST = 4;

/** Written as they are. Of any other element only what stands in it is. */
const KEPT = new RegExp(
  `^w:(?:${[
    'r|t|tab|br|sym|noBreakHyphen|pict|rPr|b|strike|vertAlign',
    'tbl|tr|trPr|tblHeader|tc|tcPr|gridSpan|vMerge',
    'footnote|endnote|comment|footnoteReference|endnoteReference|commentReference',
  ].join('|')})$`,
);
/** Elements that mean the same as one above. */
const KNOWN_AS: Readonly<Record<string, string>> = {
  'w:cr': 'w:br',
  'w:ptab': 'w:tab',
  'm:t': 'w:t',
  // What stands in a text box follows the paragraph that the box hangs on.
  'w:txbxContent': 'w:pict',
};
const KEPT_ATTRIBUTES: ReadonlySet<string> = new Set(['val', 'id', 'type', 'font', 'char']);
/** Deleted text, reading aids above a word, and how something looked before a change. */
const UNREAD = /^w:(?:del|moveFrom|rt|instrText|delText|\w+Change)$/;

interface Story {
  styles: ParagraphStyles;
  labelOf: ListLabeller;
}

export async function plainWordFile(docx: Uint8Array): Promise<Buffer> {
  const archive = openOfficeArchive(docx);
  const readXml = (name: string) => {
    const entry = archive.entries.get(name);
    return entry && withFieldTexts(decodeXml(archive.read(entry)));
  };
  const roles = [...readPartRoles({ names: [...archive.entries.keys()], readXml })];
  const story = {
    styles: readParagraphStyles(readXml('word/styles.xml')),
    labelOf: listLabeller(readXml('word/numbering.xml')),
  };
  const partsOf = (...wanted: PartRole[]) =>
    roles
      .filter(([, role]) => wanted.includes(role))
      .map(([name]) => plainContent(parseXml(readXml(name) ?? '').root, story));
  const contentOf = (role: PartRole) => partsOf(role).flat();

  const body = contentOf('main');
  const headers = partsOf('header', 'footer')
    .filter((part) => pageNumberOf(textOf(part)) === undefined)
    .flat();
  const title = element('w:p', {}, [
    element('w:pPr', {}, [setting('w:pStyle', 'Heading2')]),
    run(HEADERS_TITLE),
  ]);
  const parts: [string, XmlNode[]][] = [
    ['document', [element('w:body', {}, hasText(headers) ? [...body, title, ...headers] : body)]],
    ['footnotes', contentOf('footnotes')],
    ['endnotes', contentOf('endnotes')],
    ['comments', contentOf('comments')],
    ['numbering', bulletNumbering()],
  ];
  return packZip(
    parts.map(([name, children]) => ({
      name: `word/${name}.xml`,
      data: serializeXml({
        root: element(`w:${name}`, { 'xmlns:w': NAMESPACE }, children),
        instructions: '',
      }),
    })),
  );
}

/** What an element holds, in plain elements. */
function plainContent({ children }: XmlElement, story: Story): XmlElement[] {
  return children.filter(isElement).flatMap((child) => plainElements(child, story));
}

function plainElements(source: XmlElement, story: Story): XmlElement[] {
  const { tag } = source;
  if (UNREAD.test(tag)) return [];
  if (tag === 'w:p') return [plainParagraph(source, story)];
  if (tag === 'w:fldChar') return checkBox(source);
  if (tag === 'AlternateContent') return firstWithText(source, story);
  const name = KNOWN_AS[tag] ?? tag;
  const content = name === 'w:t' ? source.children : plainContent(source, story);
  if (!KEPT.test(name)) return content.filter(isElement);
  return name === 'w:rPr' && content.length === 0 ? [] : [element(name, plainAttributes(source), content)];
}

/** The forms after it repeat it for older programs, and their paragraphs aren't counted again. */
function firstWithText({ children }: XmlElement, story: Story): XmlElement[] {
  for (const form of children.filter(isElement)) {
    const content = plainContent(form, story);
    if (hasText(content)) return content;
  }
  return [];
}

function plainParagraph(source: XmlElement, story: Story): XmlElement {
  const properties = childOf(source, 'w:pPr');
  const style = story.styles(settingOf(properties, 'w:pStyle'));
  const place = listPlaceOf(properties) ?? style.list;
  // Also a paragraph without text is counted.
  const label = place && story.labelOf(place);
  const content = plainContent(
    { ...source, children: source.children.filter((child) => child !== properties) },
    story,
  );
  const runs = joinRuns(content);
  const number = label && !label.isBullet && label.text;
  if (!hasText(runs) && !(number && isInCell(source))) return element('w:p', {}, runs);

  const format: XmlElement[] = [];
  if (style.headingLevel) format.push(setting('w:pStyle', `Heading${style.headingLevel}`));
  else if (style.isTitle) format.push(setting('w:pStyle', 'Heading1'));
  else if (place && label?.isBullet) {
    const level = setting('w:ilvl', String(Math.min(place.level, DEEPEST_LIST)));
    format.push(element('w:numPr', {}, [level, setting('w:numId', '1')]));
  }
  return element('w:p', {}, [
    element('w:pPr', {}, format),
    ...(number ? [run(number, [setting('w:rStyle', LABEL_STYLE)])] : []),
    ...runs,
  ]);
}

/** The first column of many a table holds nothing but the numbers that the word processor counts. */
function isInCell({ parent }: XmlElement): boolean {
  return parent !== null && (parent.tag === 'w:tc' || isInCell(parent));
}

/** Word processors cut a sentence into many runs, for the history of its editing. */
function joinRuns(nodes: readonly XmlElement[]): XmlElement[] {
  const joined: XmlElement[] = [];
  for (const node of nodes) {
    const last = joined.at(-1);
    if (last?.tag !== 'w:r' || node.tag !== 'w:r' || formatOf(last) !== formatOf(node)) {
      joined.push(node);
      continue;
    }
    for (const piece of node.children.filter(isElement)) {
      const before = last.children.at(-1);
      if (piece.tag === 'w:rPr') continue;
      if (piece.tag === 'w:t' && before && isElement(before) && before.tag === 'w:t') {
        before.children = [before.children.concat(piece.children).join('')];
      } else last.children.push(piece);
    }
  }
  return joined;
}

function formatOf(source: XmlElement): string {
  const settings = childOf(source, 'w:rPr')?.children.filter(isElement) ?? [];
  return settings.map(({ tag, attributes }) => `${tag}=${attributes['w:val']}`).join();
}

/** A box of an old form; those of today stand in the text. */
function checkBox(fieldMark: XmlElement): XmlElement[] {
  const box = childOf(childOf(fieldMark, 'w:ffData'), 'w:checkBox');
  if (!box) return [];
  const state = childOf(box, 'w:checked') ?? childOf(box, 'w:default');
  const isChecked = state !== undefined && !/^(?:0|false|off)$/.test(attribute(state, 'val') ?? '');
  return [element('w:t', {}, [isChecked ? '☑' : '☐'])];
}

const hasText = (nodes: readonly XmlNode[]): boolean => textOf(nodes).trim() !== '';

const textOf = (nodes: readonly XmlNode[]): string =>
  nodes.map((node) => (isElement(node) ? textOf(node.children) : node)).join('');

function plainAttributes({ attributes }: XmlElement): Record<string, string> {
  const names = Object.keys(attributes).filter((name) => KEPT_ATTRIBUTES.has(localName(name)));
  return Object.fromEntries(names.map((name) => [`w:${localName(name)}`, attributes[name]]));
}

function element(tag: string, attributes: Record<string, string>, children: XmlNode[]): XmlElement {
  return { name: tag, tag, attributes, children, parent: null };
}

function setting(tag: string, value: string): XmlElement {
  return element(tag, { 'w:val': value }, []);
}

function run(text: string, format: XmlElement[] = []): XmlElement {
  return element('w:r', {}, [element('w:rPr', {}, format), element('w:t', {}, [text])]);
}

function bulletNumbering(): XmlElement[] {
  const levels = Array.from({ length: DEEPEST_LIST + 1 }, (_, level) =>
    element('w:lvl', { 'w:ilvl': String(level) }, [setting('w:numFmt', 'bullet')]),
  );
  return [
    element('w:abstractNum', { 'w:abstractNumId': '1' }, levels),
    element('w:num', { 'w:numId': '1' }, [setting('w:abstractNumId', '1')]),
  ];
}
