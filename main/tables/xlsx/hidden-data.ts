// What no sheet shows was never reviewed, so no mark covers it: login names, folders on the author's disk, the values
// that cells had before, and copies of cells of other workbooks. It is taken out whatever it says.
import { localName } from '#main/base/xml/xml-reader.ts';
import { isElement, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { textFinder } from '../output/text-finder.ts';
import type { PackageEdit } from './package-edit.ts';
import {
  children,
  ownerOfRelationships,
  type PartRelationship,
  readPartRelationships,
  relationshipsPath,
  SHEET_PART,
  WORKBOOK_PART,
} from './package-parts.ts';

/**
 * The history of a shared workbook, the queries of its data, a picture of its first page before masking, and what a
 * program has left of earlier parts.
 */
const DROPPED_PARTS = /^(?:xl\/revisions\/|customXml\/|docProps\/thumbnail\.|\[trash\]\/)/i;
/** A printer driver keeps the names of its computer, its user and often the last file; an add-in keeps what it likes. */
const DROPPED_FROM_SHEETS = /\/(?:printerSettings|customProperty)$/;
/** xl/chartsheets/sheet1.xml */
const ROWLESS_SHEET = /^xl\/(?:chart|dialog)sheets\/[^/]+\.xml$/i;

const PROPERTIES = new Set([
  ...['creator', 'lastModifiedBy', 'Manager', 'Company', 'HyperlinkBase', 'Template'],
  ...['title', 'subject', 'keywords', 'description', 'category', 'identifier', 'contentStatus'],
]);
/** Lists that repeat the names of the sheets and the targets of all links. */
const PROPERTY_LISTS = new Set(['TitlesOfParts', 'HeadingPairs', 'HLinks']);

const SOMEBODY = '匿名用户';
/** The author of a note that only stands for a conversation: tc={6A1C…} */
const CONVERSATION = /^tc=/;

/** mailto:zhang@example.com, tel:13800138000 */
const CONTACT = /^\s*(?:mailto|tel|sms|callto):(?=.)/i;
/** file:///C:/Users/zhang/a.xlsx, \\server\cases\a.xlsx, /Users/zhang/a.xlsx, ../../Users/zhang/a.xlsx */
const LOCAL_FILE = /^(?:file:|[a-z]:[\\/]|\\\\|[./\\]+(?:home|Users)[\\/])/i;
/** The same inside the words that open a database, up to the name of the file. */
const FOLDERS = /(?:file:|\b[a-z]:[\\/]|\\\\)[^;"']{0,1000}[\\/]/gi;
/** User ID=zhang;Workstation ID=ZHANG-PC; */
const CREDENTIALS = /(?<=^|;)\s*(?:user id|uid|password|pwd|workstation id|wsid)\s*=[^;]*;?/gi;
/** 身份证.jpg, as the name of a picture. The others are numbers: 图片 1 */
const FILE_NAME = /\.[a-z]{3,4}$/i;

/** The first that fits a part's name. */
const CLEANERS: [RegExp, (root: XmlElement) => void][] = [
  [/^docProps\/(?:core|app)\.xml$|\.psmdcp$/i, clearProperties],
  [/^docProps\/custom\.xml$/i, clearContent],
  [/^xl\/externalLinks\/[^/]+\.xml$/i, clearCopiedCells],
  [/^xl\/connections\.xml$/i, clearConnections],
  [ROWLESS_SHEET, clearPrinters],
  // Some programs keep the pictures of =DISPIMG("ID_…",1) in a list of their own.
  [/^xl\/(?:drawings\/[^/]+|cellimages)\.(?:xml|vml)$/i, clearDescriptions],
];
/** xl/comments1.xml, xl/comments/comment1.xml, xl/threadedComments/threadedComment1.xml */
const COMMENTS = /^xl\/.*comments?\d*\.xml$/i;
const PERSONS = /^xl\/persons\//i;

/** `sheets` are the parts of all listed sheets. Those with rows are cleaned by whoever rewrites them. */
export async function removeHiddenData(edit: PackageEdit, sheets: ReadonlySet<string>): Promise<void> {
  await dropParts(edit, sheets);
  const names = [...edit.entries.keys()];
  for (const name of names) {
    const clean = CLEANERS.find(([pattern]) => pattern.test(name))?.[1];
    // Legacy drawings are often not well-formed, and then stay as they are.
    const root = clean && (await edit.edit(name).catch(() => undefined));
    if (root) clean(root);
    if (ownerOfRelationships(name) !== undefined) await cleanTargets(edit, name);
  }
  cleanWorkbook(await edit.edit(WORKBOOK_PART));
  const rootsOf = (pattern: RegExp) =>
    Promise.all(names.filter((name) => pattern.test(name)).map((name) => edit.edit(name)));
  hidePersons(await rootsOf(PERSONS), await rootsOf(COMMENTS));
}

async function dropParts(edit: PackageEdit, sheets: ReadonlySet<string>): Promise<void> {
  const names = [...edit.entries.keys()];
  const isUnlisted = (name: string) =>
    (SHEET_PART.test(name) || ROWLESS_SHEET.test(name)) && !sheets.has(name);
  const dropped = new Set(names.filter((name) => DROPPED_PARTS.test(name) || isUnlisted(name)));
  for (const sheet of sheets) {
    for (const { external, target, type } of await readPartRelationships(edit, sheet))
      if (!external && DROPPED_FROM_SHEETS.test(type)) dropped.add(target);
  }
  if (dropped.size === 0) return;
  const links = new Map<string, PartRelationship[]>();
  for (const name of names) {
    const owner = ownerOfRelationships(name);
    if (owner === undefined) continue;
    links.set(
      owner,
      (await readPartRelationships(edit, owner)).filter(({ external }) => !external),
    );
  }
  addOrphans(dropped, links);
  for (const name of dropped) {
    await edit.removePart(name);
    await edit.removePart(relationshipsPath(name));
  }
  for (const [owner, own] of links) {
    const dead = own.filter(({ target }) => dropped.has(target)).map(({ id }) => id);
    if (dead.length > 0 && !dropped.has(owner))
      await edit.removeChildren(relationshipsPath(owner), ({ Id }) => dead.includes(Id));
  }
}

/** The notes and text boxes of a dropped sheet would otherwise stay, where nobody sees them. */
function addOrphans(dropped: Set<string>, links: ReadonlyMap<string, readonly PartRelationship[]>): void {
  const uses = new Map<string, number>();
  for (const { target } of [...links.values()].flat()) uses.set(target, (uses.get(target) ?? 0) + 1);
  // Goes on with what is added meanwhile.
  for (const part of dropped) {
    for (const { target } of links.get(part) ?? []) {
      const left = (uses.get(target) ?? 0) - 1;
      uses.set(target, left);
      if (left === 0) dropped.add(target);
    }
  }
}

function clearContent(element: XmlElement): void {
  element.children = [];
}

function clearProperties(root: XmlElement): void {
  for (const element of children(root)) {
    const local = localName(element.name);
    if (PROPERTY_LISTS.has(local)) replaceElement(element);
    else if (PROPERTIES.has(local)) clearContent(element);
  }
}

function clearPrinters(root: XmlElement): void {
  root.children = root.children.filter(
    (child) => !isElement(child) || localName(child.name) !== 'customProperties',
  );
  visitElements(root, ({ name, attributes }) => {
    if (localName(name) !== 'pageSetup') return;
    for (const key of Object.keys(attributes)) if (key.endsWith(':id')) delete attributes[key];
  });
}

/** A formula that reads another workbook keeps its own saved result. */
function clearCopiedCells(root: XmlElement): void {
  visitElements(root, (element) => {
    element.children = element.children.filter(
      (child) => !isElement(child) || !/^(?:sheetDataSet|ddeItems)$/.test(localName(child.name)),
    );
  });
}

function clearConnections(root: XmlElement): void {
  visitElements(root, ({ attributes }) => {
    for (const [name, value] of Object.entries(attributes))
      attributes[name] = value.replace(CREDENTIALS, '').replace(FOLDERS, '');
  });
}

function clearDescriptions(root: XmlElement): void {
  visitElements(root, ({ name, attributes }) => {
    if (localName(name) === 'cNvPr' && FILE_NAME.test(attributes.name ?? ''))
      attributes.name = `图片 ${attributes.id}`;
    for (const key of Object.keys(attributes))
      if (/^(?:descr|title|alt)$/.test(localName(key))) attributes[key] = '';
  });
}

async function cleanTargets(edit: PackageEdit, name: string): Promise<void> {
  const cleaned = ({ TargetMode, Type = '', Target = '' }: XmlElement['attributes']): string => {
    if (TargetMode !== 'External') return Target;
    const contact = CONTACT.exec(Target)?.[0];
    if (contact) return contact;
    const isFile = LOCAL_FILE.test(Target) || /\/externalLink/.test(Type);
    return isFile ? Target.split(/[\\/]|%5C/i).pop() || '.' : Target;
  };
  const isUntold = ({ attributes }: XmlElement) => cleaned(attributes) !== attributes.Target;
  for (const { attributes } of children(await edit.edit(name)).filter(isUntold))
    attributes.Target = cleaned(attributes);
}

function cleanWorkbook(workbook: XmlElement): void {
  let views = 0;
  for (const element of children(workbook)) {
    visitElements(element, ({ name, attributes }) => {
      // The folder in which the file was last saved, in an element of its own.
      if (localName(name) === 'absPath') replaceElement(element);
      // 张三 - 个人视图
      if (localName(name) === 'customWorkbookView') attributes.name = `${++views}`;
      if (localName(name) === 'fileSharing') delete attributes.userName;
    });
  }
}

/** A note begins with the name of its author, and an answer with that of whom it speaks to. */
function hidePersons(persons: readonly XmlElement[], comments: readonly XmlElement[]): void {
  const names = new Set<string>();
  for (const root of persons) {
    for (const { attributes } of children(root, 'person')) {
      names.add(attributes.displayName);
      Object.assign(attributes, { displayName: SOMEBODY, userId: SOMEBODY, providerId: 'None' });
    }
  }
  const authors = comments.flatMap((root) => children(root, 'authors').flatMap((list) => children(list)));
  for (const author of authors) {
    const name = author.children.join('');
    if (CONVERSATION.test(name)) continue;
    names.add(name);
    author.children = [SOMEBODY];
  }
  const find = textFinder(names);
  const withoutNames = (text: string): string => {
    let cleaned = '';
    let done = 0;
    for (const { start, end } of find(text)) {
      const isMention = text[start - 1] === '@';
      if (!isMention && (text.slice(0, start).trim() || !/^\s*[:：]/.test(text.slice(end)))) continue;
      // The length of a mention is counted elsewhere.
      cleaned += text.slice(done, start) + (isMention ? '*'.repeat(end - start) : SOMEBODY);
      done = end;
    }
    return cleaned + text.slice(done);
  };
  for (const root of comments) {
    visitElements(root, (element) => {
      if (/^(?:t|text)$/.test(localName(element.name)))
        element.children = element.children.map((node) => (isElement(node) ? node : withoutNames(node)));
    });
  }
}
