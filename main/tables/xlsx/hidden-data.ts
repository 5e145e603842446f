// What no sheet shows was never reviewed, so no mark covers it: login names, folders on the author's disk, the values
// that cells had before, and copies of cells of other workbooks. It is taken out whatever it says.
import { isMechanicalProperty } from '#main/base/office-properties.ts';
import { withoutTellingPath } from '#main/base/web-address.ts';
import { localName } from '#main/base/xml/xml-reader.ts';
import {
  isElement,
  parseXml,
  replaceElement,
  serializeXml,
  visitElements,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import { textFinder } from '../output/text-finder.ts';
import {
  type BarredRelationships,
  dropLiveElements,
  dropUsersOf,
  type IsLive,
  liveNameOf,
  REMOVED,
  removeWhole,
} from './live-content.ts';
import type { PackageEdit } from './package-edit.ts';
import {
  CONTENT_TYPES_PART,
  children,
  ownerOfRelationships,
  type PartRelationship,
  readPartRelationships,
  SHEET_PART,
  TABLE_PART,
} from './package-parts.ts';
import {
  COMMENTS,
  holdsWords,
  replaceWordsIn,
  WITH_FORMULAS,
  type WordChanges,
} from './words-beside-cells.ts';

/**
 * By the relationships that lead to them: the history of a shared workbook, the queries of its data, a picture of its first
 * page before masking, the names of printers, whatever add-ins and document management keep for themselves, and a digital
 * signature, which names its signer and holds no longer. What other programs relate is for themselves.
 */
const DROPPED_KINDS =
  /^(?!https?:\/\/(?:schemas\.(?:openxmlformats\.org|microsoft\.com)|purl\.oclc\.org|\w+\.wps\.cn)\/)|\/(?:revisionHeaders|revisionLog|usernames|customXml|thumbnail|printerSettings|customProperty|classificationlabels|digital-signature\/origin)$/i;
const SHEET_KINDS = /\/(?:work|chart|dialog|xlMacro|xlIntlMacro)sheet$/i;
/** xl/chartsheets/sheet1.xml */
const ROWLESS_SHEET = /^xl\/(?:chart|dialog)sheets\/[^/]+\.xml$/i;

const PROPERTIES = new Set([
  ...['creator', 'lastModifiedBy', 'Manager', 'Company', 'HyperlinkBase', 'Template'],
  ...['title', 'subject', 'keywords', 'description', 'category', 'identifier', 'contentStatus'],
]);

const SOMEBODY = '匿名用户';
/** The author of a note that only stands for a conversation: tc={6A1C…} */
const CONVERSATION = /^tc=/;

/** mailto:zhang@example.com, tel:13800138000 */
const CONTACT = /^\s*(?:mailto|tel|sms|callto):(?=.)/i;
const PICTURE_OF_SHAPE = /^(?:imagedata|fill|stroke)$/;
/** The filters of personal views, and the places of slicers. */
const NAMES_OF_VIEWS = /\.wvu\.|^(?:Slicer|NativeTimeline)_/;

const STYLES = /^xl\/styles\.xml$/i;

/** The first that fits a part's name. */
const CLEANERS: [RegExp, (root: XmlElement, removed: Set<string>) => void][] = [
  [/^docProps\/(?:core|app)\.xml$|\.psmdcp$/i, clearProperties],
  [/^docProps\/custom\.xml$/i, clearContent],
  [TABLE_PART, unbindTable],
  [/^xl\/metadata\.xml$/i, clearQueries],
  [STYLES, renameStyles],
  [/^xl\/theme\//i, renameTheme],
  [ROWLESS_SHEET, removeStoredViews],
  [/^xl\/workbook\.xml$/i, cleanWorkbook],
  [/^xl\/charts\/[^/]+\.xml$/i, clearChartCaches],
  // Some programs keep the pictures of =DISPIMG("ID_…",1) in a list of their own.
  [/^xl\/(?:drawings\/[^/]+|cellimages)\.(?:xml|vml)$/i, clearDescriptions],
];
const PICTURES_OF_FORMULAS = /^xl\/richData\//i;
const PERSONS = /^xl\/persons\//i;

/** Answers which of the texts the cells of the copy show. */
export type FindShown = (texts: ReadonlySet<string>) => Promise<ReadonlySet<string>>;

export interface Removal {
  isLive: IsLive;
  findShown: FindShown;
  /** Takes what the user is told of. */
  removed: Set<string>;
}

/**
 * `sheets` are the parts of all listed sheets. Those with rows are cleaned by whoever rewrites them; the answer has, by
 * their path, the relationships that they may no longer name.
 */
export async function removeHiddenData(
  edit: PackageEdit,
  sheets: ReadonlySet<string>,
  removal: Removal,
): Promise<Map<string, BarredRelationships>> {
  const gone = await dropParts(edit, sheets, removal.removed);
  const names = [...edit.entries.keys()];
  for (const name of names) {
    if (ownerOfRelationships(name) !== undefined) await cleanTargets(edit, name, removal.removed);
    const clean = CLEANERS.find(([pattern]) => pattern.test(name))?.[1];
    const ids = gone.get(name);
    const isWithFormulas = WITH_FORMULAS.test(name);
    if (SHEET_PART.test(name) || !(clean || ids || isWithFormulas)) continue;
    const root = await edit.edit(name);
    if (ids) dropUsersOf(root, ids);
    if (isWithFormulas) dropLiveElements(root, removal.isLive);
    clean?.(root, removal.removed);
  }
  const rootsOf = (pattern: RegExp) =>
    Promise.all(names.filter((name) => pattern.test(name)).map((name) => edit.edit(name)));
  hidePersons(await rootsOf(PERSONS), await rootsOf(COMMENTS));
  const tables = await rootsOf(TABLE_PART);
  renameTableStyles([...(await rootsOf(STYLES)), ...tables]);
  await dropUnshownFilters(tables, removal.findShown, removal.removed);
  return gone;
}

/** A query can take its terms from cells; an add-in, a macro and a control read the sheet. */
const SENDERS = [REMOVED.connection, REMOVED.addIn, REMOVED.macro, REMOVED.control];

export async function hasSender(edit: PackageEdit): Promise<boolean> {
  for (const name of edit.entries.keys()) {
    const owner = ownerOfRelationships(name);
    const links = owner === undefined ? [] : await readPartRelationships(edit, owner, name);
    if (links.some((link) => SENDERS.includes(liveNameOf(link) ?? ''))) return true;
  }
  return false;
}

/** What others have put into a workbook that gets its originals back. All else in it is the user's own. */
export async function removeLiveContent(
  edit: PackageEdit,
  sheets: ReadonlySet<string>,
  { isLive, removed }: Pick<Removal, 'isLive' | 'removed'>,
): Promise<Map<string, BarredRelationships>> {
  const gone = await dropParts(edit, sheets, removed);
  for (const name of edit.entries.keys()) {
    const ids = gone.get(name);
    const isWithFormulas = WITH_FORMULAS.test(name);
    if (SHEET_PART.test(name) || !(ids || isWithFormulas)) continue;
    const root = await edit.edit(name);
    if (ids) dropUsersOf(root, ids);
    if (isWithFormulas) dropLiveElements(root, isLive);
    if (TABLE_PART.test(name)) unbindTable(root);
  }
  return gone;
}

/**
 * `xml` is what follows the rows of a sheet, from the end tag of their list to that of the sheet. Nobody can say what a
 * sheet shows that isn't under review; it has no `findShown`.
 */
export async function cleanRestOfSheet(
  xml: string,
  gone: BarredRelationships,
  removal: Omit<Removal, 'findShown'> & Partial<Removal>,
  words?: WordChanges,
): Promise<string> {
  return rewriteRest(xml, async (root) => {
    dropUsersOf(root, gone);
    dropLiveElements(root, removal.isLive);
    removeStoredViews(root, removal.removed);
    if (removal.findShown) await dropUnshownFilters([root], removal.findShown, removal.removed);
    if (words) replaceWordsIn(root, words);
  });
}

/** The formulas of rules for cells, as they are written. */
const FORMULAS_OF_RULES = /<(?:[\w.-]+:)?(?:formula\d?|f)(?:\s[^<>]*)?>([^<]+)</g;

/** The same for a workbook that gets its originals back. */
export async function removeLiveFromRest(
  xml: string,
  gone: BarredRelationships | undefined,
  isLive: IsLive,
  words: WordChanges,
): Promise<string> {
  const isLiveRule = ([, formula]: string[]) => isLive(formula);
  // As most sheets have none, they stay as they were written.
  if (!gone && !holdsWords(xml, words) && ![...xml.matchAll(FORMULAS_OF_RULES)].some(isLiveRule)) return xml;
  return rewriteRest(xml, (root) => {
    if (gone) dropUsersOf(root, gone);
    dropLiveElements(root, isLive);
    replaceWordsIn(root, words);
  });
}

export async function rewriteRest(
  xml: string,
  change: (root: XmlElement) => void | Promise<void>,
): Promise<string> {
  const [start, end] = [xml.indexOf('>') + 1, xml.lastIndexOf('</')];
  const rest = parseXml(`<rest>${xml.slice(start, end)}</rest>`);
  await change(rest.root);
  const written = serializeXml(rest).toString();
  const inner = written.slice(written.indexOf('<rest') + '<rest>'.length, written.lastIndexOf('</rest>'));
  return xml.slice(0, start) + (rest.root.children.length > 0 ? inner : '') + xml.slice(end);
}

/**
 * Keeps what can be reached without the relationships that leave: an office program shows nothing else, such as the notes
 * of a sheet that was deleted. Answers, by the part that had them, the ids of those relationships.
 */
async function dropParts(
  edit: PackageEdit,
  sheets: ReadonlySet<string>,
  removed: Set<string>,
): Promise<Map<string, BarredRelationships>> {
  const isGone = (link: PartRelationship): boolean =>
    liveNameOf(link) !== undefined ||
    DROPPED_KINDS.test(link.type) ||
    (!link.external && SHEET_KINDS.test(link.type) && !sheets.has(link.target));
  const names = [...edit.entries.keys()];
  // Sheet1.xml.rels belongs to sheet1.xml, too.
  const pathByOwner = new Map(names.map((name) => [ownerOfRelationships(name)?.toLowerCase(), name]));
  const gone = new Map<string, BarredRelationships>();
  // The empty text is the package. Goes on with what is added meanwhile.
  const kept = new Set(['']);
  for (const owner of kept) {
    const path = pathByOwner.get(owner.toLowerCase());
    if (path === undefined) continue;
    kept.add(path);
    const links = await readPartRelationships(edit, owner, path);
    const dead = links.filter(isGone);
    for (const link of links) if (!link.external && !dead.includes(link)) kept.add(link.target);
    const barred = links.filter((link) => link.external || dead.includes(link));
    if (barred.length === 0) continue;
    gone.set(owner, new Map(barred.map((link) => [link.id, { isForLinks: !dead.includes(link) }])));
    const ids = new Set(dead.map(({ id }) => id));
    if (ids.size > 0) await edit.removeChildren(path, ({ Id }) => ids.has(Id));
    for (const name of dead.map(liveNameOf)) if (name) removed.add(name);
  }
  const types = CONTENT_TYPES_PART.toLowerCase();
  await edit.removeParts(names.filter((name) => !kept.has(name) && name.toLowerCase() !== types));
  return gone;
}

function clearContent(element: XmlElement): void {
  element.children = [];
}

function clearProperties(root: XmlElement): void {
  for (const element of children(root)) {
    const local = localName(element.name);
    if (PROPERTIES.has(local)) clearContent(element);
    else if (!isMechanicalProperty(local, element.children.join(''))) replaceElement(element);
  }
}

/** What a formatted table, its order or a defined name says of itself in dialogs. */
const DESCRIPTIONS = [
  ...['comment', 'altText', 'altTextSummary', 'customList'],
  ...['description', 'help', 'statusBar', 'customMenu'],
];

/** From the query or the XML file that filled it, which had names of their own for its columns. */
function unbindTable(root: XmlElement): void {
  visitElements(root, ({ attributes, children: inner }) => {
    for (const name of ['tableType', 'connectionId', 'queryTableFieldId', 'uniqueName', ...DESCRIPTIONS])
      delete attributes[name];
    for (const child of inner.filter(isElement))
      if (localName(child.name) === 'xmlColumnPr') replaceElement(child);
  });
}

/** [客户].[姓名].[李晓梅], behind the result of a formula that asked a database. */
function clearQueries(root: XmlElement): void {
  for (const list of children(root, 'metadataStrings'))
    for (const { attributes } of children(list)) attributes.v = '';
}

/** 张三的表头. The others have the names of the office program. */
function renameStyles(root: XmlElement): void {
  const styles = children(root, 'cellStyles').flatMap((list) => children(list));
  for (const [index, { attributes }] of styles.entries())
    if (attributes.builtinId === undefined && attributes.xfId !== '0') attributes.name = `样式 ${index + 1}`;
}

/** TableStyleMedium2, PivotStyleLight16, SlicerStyleDark1 */
const OWN_STYLE_OF_OFFICE = /^(?:Table|Pivot|Slicer|TimeSlicer)Style(?:Light|Medium|Dark|Other)\d+$/;

/** 张三的台账样式, in the list of styles and where a table uses it. */
function renameTableStyles(roots: readonly XmlElement[]): void {
  const names = new Map<string, string>();
  const rename = (attributes: XmlElement['attributes'], key: string): void => {
    const name = attributes[key];
    if (!name || OWN_STYLE_OF_OFFICE.test(name)) return;
    names.set(name, names.get(name) ?? `表格样式 ${names.size + 1}`);
    attributes[key] = names.get(name)!;
  };
  for (const root of roots) {
    visitElements(root, ({ name, attributes }) => {
      const local = localName(name);
      if (/^(?:tableStyle(?:Info)?|(?:slicer|timeline)Style)$/.test(local)) rename(attributes, 'name');
      if (!/^(?:table|slicer|timeline)Styles$/.test(local)) return;
      for (const key of Object.keys(attributes)) if (/^default\w*Style$/.test(key)) rename(attributes, key);
    });
  }
}

/** Less than that says nothing. */
const TELLING = /\p{L}{2}|\d{4}/u;

/** The rows that a filter hides stay hidden without it. */
async function dropUnshownFilters(
  roots: readonly XmlElement[],
  findShown: FindShown,
  removed: Set<string>,
): Promise<void> {
  const lists = new Set<XmlElement>();
  const texts = new Set<string>();
  for (const root of roots) {
    visitElements(root, ({ name, attributes: { val = '' }, parent }) => {
      if (localName(name) !== 'filter' || !parent || !TELLING.test(val)) return;
      lists.add(parent);
      texts.add(val);
    });
  }
  if (texts.size === 0) return;
  const shown = await findShown(texts);
  if (shown.size < texts.size) removed.add(REMOVED.filter);
  for (const list of lists) {
    list.children = children(list).filter(
      ({ attributes: { val = '' } }) => !texts.has(val) || shown.has(val),
    );
    if (list.children.length === 0) replaceElement(list);
  }
}

/** A firm's own colours and fonts mostly bear its name. */
function renameTheme(root: XmlElement): void {
  visitElements(root, ({ name, attributes }) => {
    if (/^(?:theme|\w+Scheme|custClr|themeFamily)$/.test(localName(name)) && attributes.name)
      attributes.name = 'Office';
  });
}

/** What somebody has kept to look at another time, with filters and values that the sheet doesn't show. */
function removeStoredViews(root: XmlElement, removed: Set<string>): void {
  let ranges = 0;
  const stored: XmlElement[] = [];
  visitElements(root, (element) => {
    const { attributes } = element;
    const local = localName(element.name);
    if (local === 'customSheetViews' || local === 'scenarios') {
      removed.add(local === 'scenarios' ? REMOVED.scenario : REMOVED.view);
      stored.push(element);
    }
    // 张三可编辑, with the accounts that may
    if (local === 'protectedRange') {
      attributes.name = `区域${++ranges}`;
      delete attributes.securityDescriptor;
    }
    if (local === 'hyperlink') for (const name of ['tooltip', 'display']) delete attributes[name];
    // Of a button or a list, beside what it shows.
    if (local === 'control') delete attributes.name;
    if (local === 'controlPr') for (const name of ['altText', 'macro']) delete attributes[name];
    if (local === 'sortCondition') delete attributes.customList;
    // From where cells were once summed up.
    if (local === 'dataConsolidate') stored.push(element);
    // The pivot tables have left.
    if (local === 'conditionalFormatting') delete attributes.pivot;
  });
  stored.forEach(removeWhole);
}

/** Copies of cells, which a program reads anew. Without its formula a list has no other source. */
const CHART_CACHE = /^(?:(?:str|num|multiLvlStr|dlblRange)Cache|lvl)$/;

export function clearChartCaches(root: XmlElement): void {
  const caches: XmlElement[] = [];
  visitElements(root, (element) => {
    // The other way round, each of ten thousand comments would look through all of them.
    if (CHART_CACHE.test(localName(element.name)) && children(element.parent ?? undefined, 'f').length > 0)
      caches.push(element);
  });
  for (const cache of caches) replaceElement(cache);
}

function clearDescriptions(root: XmlElement): void {
  visitElements(root, ({ name, attributes }) => {
    // 李晓梅签名, 身份证.jpg
    if (localName(name) === 'cNvPr') attributes.name = `图形 ${attributes.id}`;
    // No macro leaves.
    if (attributes.macro) attributes.macro = '';
    for (const key of Object.keys(attributes)) {
      if (/^(?:descr|title|alt|tooltip)$/.test(localName(key))) attributes[key] = '';
      // Where an old picture came from, and would be fetched anew.
      if (PICTURE_OF_SHAPE.test(localName(name)) && /^(?:src|href|althref)$/.test(localName(key)))
        delete attributes[key];
    }
  });
}

async function cleanTargets(edit: PackageEdit, name: string, removed: Set<string>): Promise<void> {
  for (const { attributes } of children(await edit.edit(name))) {
    const { Target: target = '', TargetMode: mode = '' } = attributes;
    if (!/^external$/i.test(mode)) continue;
    const short = withoutTellingPath(target);
    if (short !== target) removed.add(REMOVED.address);
    // A picture that a formula has fetched is listed as a link, in a list that may have no gaps.
    attributes.Target = PICTURES_OF_FORMULAS.test(name)
      ? 'about:blank'
      : (CONTACT.exec(target)?.[0] ?? short);
  }
}

function cleanWorkbook(workbook: XmlElement, removed: Set<string>): void {
  const gone: XmlElement[] = [];
  for (const element of children(workbook)) {
    visitElements(element, (inner) => {
      const local = localName(inner.name);
      // The folder in which the file was last saved, in an element of its own.
      if (local === 'absPath') gone.push(element);
      if (local === 'customWorkbookViews') {
        removed.add(REMOVED.view);
        gone.push(element);
      }
      if (local === 'definedName' && NAMES_OF_VIEWS.test(inner.attributes.name ?? '')) gone.push(inner);
      if (local === 'fileSharing') delete inner.attributes.userName;
      // What macros call it, and none leaves.
      if (local === 'workbookPr') delete inner.attributes.codeName;
      if (local === 'definedName') for (const name of DESCRIPTIONS) delete inner.attributes[name];
    });
  }
  gone.forEach(removeWhole);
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
