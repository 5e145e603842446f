// What stands only where no page shows it was never reviewed, so no finding covers it. It is taken out whatever it says.

import { isMechanicalProperty } from '#main/base/office-properties.ts';
import { withoutTellingPath } from '#main/base/web-address.ts';
import { localName } from '#main/base/xml/xml-reader.ts';
import {
  attribute,
  attributeName,
  elementsTagged,
  relationshipId,
  removeElements,
  replaceElement,
  visitElements,
  type XmlDocument,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import type { HiddenDataKind } from '#shared/docx/masking-run.ts';
import { removeOutsideContent, removeUsedParts } from '../package/outside-content.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { commentParts, storyParts } from '../package/package-preparation.ts';
import {
  decodeTarget,
  isRelationshipPart,
  readRelationships,
  relationshipPartName,
  relationshipTypes,
  removeRelatedParts,
  removeUnreachableParts,
  targetPartName,
} from '../package/relationships.ts';
import { isWholeFont } from '../package/whole-font.ts';
import { cleanSvg } from '../pictures/svg-data.ts';
import { rewriteFieldCodes } from './field-codes.ts';
import { bookmarksOf, settleFields } from './fields.ts';
import { mayHoldForeignMarkup, removeForeignMarkup } from './foreign-markup.ts';
import { replaceGivenNames } from './given-names.ts';
import type { TellingTest } from './telling-names.ts';

/** The authors are mostly login names of persons whom no text mentions. */
const PROPERTIES = new Set([
  ...['creator', 'lastModifiedBy', 'Manager', 'Company', 'HyperlinkBase'],
  ...['title', 'subject', 'keywords', 'description', 'category', 'identifier', 'contentStatus'],
  'Template',
]);
/** The one that every installation has. */
const USUAL_TEMPLATE = /^Normal(?:_Wordconv)?(?:\.\w{3,4})?$/i;

/** mailto:zhang@example.com, tel:13800138000 */
const CONTACT_TARGET = /^\s*(mailto|tel|sms|callto):/i;
/** A place in the text or on the web. Anything else is a file. */
const KEPT_TARGET = /^\s*(?:#|www\.|(?!file:)[a-z][a-z\d+.-]+:|$)/i;
/** C:\Users\zhang\a.docx, \\server\a.docx, and a name in an older encoding; but not 证据/a.pdf, which goes along. */
const PATH_OF_MACHINE = /^\s*[\\/]|[:%]/;
const EXTENSION = /\.[a-z\d]{1,5}(?=$|[?#])/i;
const LINK_CODE = /^\s*HYPERLINK\s/i;
/** \l "place in the text", \o "tip", \t "window", any other switch, or without one the target. */
const LINK_ARGUMENT = /(\\[lot]\s*)?(?:"([^"]*)"|([^\s"\\]\S*))|\\\S?/gi;
/** Where a link opens. Any other is the name of a frame. */
const USUAL_WINDOW = /^_(?:blank|self|top|parent)$/i;
/** Variables of macros, and the address list of a form letter with its path and its query. */
const SETTINGS_WITH_DATA = new Set([
  ...['w:docVars', 'w:mailMerge', 'w:captions', 'w:autoCaptions', 'w:smartTagType', 'w:attachedSchema'],
  ...['schemaLibrary', 'w:saveThroughXslt'],
]);
/**
 * What programs note beside the text: the contents of a reference list, and the settings of a printer, whose driver
 * keeps the names of its computer and user.
 */
const MACHINE_DATA = new Set(['w:fldData', 'w:printerSettings']);
/** Of the fields of a form: advice, macros, and the text that comes back when the form is cleared. */
const FORM_TEXTS = new Set(['w:helpText', 'w:statusText', 'w:entryMacro', 'w:exitMacro', 'w:default']);
/** Who may edit a passage of a protected document, and who is to sign on a signature line. */
const ACCOUNTS: Record<string, RegExp | undefined> = {
  'w:permStart': /^ed$/,
  signatureline: /^(?:suggestedsigner|signinginstructions$)/,
};
/** They hold what a screen reader says of a picture or shape. Word processors also put the names of files there. */
const DRAWING = /^(?:docPr|cNvPr|v:.+|w:hyperlink|a:hlink\w+)$/;
const DESCRIPTIONS = new Set(['descr', 'title', 'alt', 'tooltip', 'docLocation']);
/** Old shapes write the target of their link into themselves, and where their picture comes from. */
const PICTURE_SOURCE = /^(?:src|althref)$/;
const PICTURE_OF_SHAPE = /^v:(?:imagedata|fill|stroke)$/;
/** zhang.jpg, as the name of a picture. The others are numbers: 图片 1 */
const FILE_NAME = /\.[a-z]{3,4}$/i;
const TABLE_DESCRIPTIONS = new Set(['w:tblCaption', 'w:tblDescription']);

/** What may stay although nobody has reviewed it. */
interface Harmless {
  isTelling: TellingTest;
  /** Of links whose labels show where they lead. */
  shownTargets: ReadonlySet<string>;
}
/** Of an embedded file nobody has seen a word. */
const NOTHING_HARMLESS: Harmless = { isTelling: () => true, shownTargets: new Set() };

interface Kept extends Harmless {
  bookmarks: ReadonlySet<string>;
}

type Cleaner = (part: PackagePart, kept: Kept) => HiddenDataKind[];

/** By the last segment of the relationship that leads to a part, in lower case. */
const CLEANERS: Record<string, Cleaner | undefined> = {
  'core-properties': clearProperties,
  'extended-properties': clearProperties,
  extendedproperties: clearProperties,
  'custom-properties': (part) => (clearRoot(part) ? ['properties'] : []),
  customproperties: (part) => (clearRoot(part) ? ['properties'] : []),
  customxml: clearCustomXml,
  settings: removeSettingsData,
  websettings: removeFrameNames,
  header: cleanStory,
  footer: cleanStory,
  footnotes: cleanStory,
  endnotes: cleanStory,
  svg: cleanSvg,
  chart: cleanChart,
  chartex: cleanChart,
  chartusershapes: cleanDrawing,
  diagramdata: cleanDrawing,
  diagramdrawing: cleanDrawing,
  theme: cleanTheme,
  customxmlprops: (part) =>
    removeElements(treeOf(part).root, ({ tag }) => tag === 'schemaRef') ? ['custom-data'] : [],
};
/** For parts that nothing refers to in the usual way. */
const TYPE_OF_NAME: readonly (readonly [RegExp, string])[] = [
  [/^docprops\/(?:core|app)\.xml$|\.psmdcp$/i, 'core-properties'],
  [/^docprops\/custom\.xml$/i, 'custom-properties'],
  [/^customxml\/(?!itemprops)[^/]+\.xml$/i, 'customxml'],
  [/^word\/settings\.xml$/i, 'settings'],
  [/\.svg$/i, 'svg'],
];

/** Building blocks with notes and headers of their own, labels of a firm's data protection, notes of spelling aids. */
const UNSHOWN_TYPE =
  /^(?:glossaryDocument|classificationlabels|printerSettings|mailMerge.*|intelligence|keyMapCustomizations)$/i;
/** The properties and the data of forms have rules of their own. */
const MAY_HOLD_FOREIGN = /^(?!docProps\/|customXml\/|\[Content_Types\]).*\.xml$/i;
/** Of the office programs. Whatever others keep in the file is for themselves. */
const OFFICE_TYPE =
  /^https?:\/\/(?:schemas\.(?:openxmlformats\.org|microsoft\.com)|purl\.oclc\.org|\w+\.wps\.cn)\//i;

/** Answers the kinds of which something was there. `isMasked` tells that some text of the document is gone. */
export function removeHiddenData(
  parts: PackageParts,
  isMasked: boolean,
  harmless = NOTHING_HARMLESS,
): HiddenDataKind[] {
  const removed = new Set<HiddenDataKind>();
  const note = (kind: HiddenDataKind, wasThere: boolean): void => {
    if (wasThere) removed.add(kind);
  };
  const before = parts.size;
  removeUsedParts(parts, ({ type, fullType }) => UNSHOWN_TYPE.test(type) || !OFFICE_TYPE.test(fullType));
  note('custom-data', parts.size < before);
  for (const kind of removeOutsideContent(parts)) removed.add(kind);
  note('custom-data', removeUnreachableParts(parts));
  note('fonts', removeFonts(parts, isMasked));
  const stories = new Set([...storyParts(parts), ...commentParts(parts)]);
  const types = relationshipTypes(parts);
  const kept: Kept = { ...harmless, bookmarks: bookmarksOf(parts) };
  for (const part of parts.values()) {
    if (part.data.includes('<!--') && isReadable(part)) part.isTreeChanged = true;
    if (MAY_HOLD_FOREIGN.test(part.name) && mayHoldForeignMarkup(part) && isReadable(part))
      note('custom-data', removeForeignMarkup(part));
    const clean = cleanerOf(part, types.get(part), stories.has(part));
    for (const kind of clean?.(part, kept) ?? []) {
      removed.add(kind);
      part.isTreeChanged = true;
    }
  }
  note('unshown-texts', replaceGivenNames(parts, harmless.isTelling));
  return [...removed].sort();
}

/** A font with only the characters that were used spells out what was masked. Not every program says that it is one. */
function removeFonts(parts: PackageParts, isMasked: boolean): boolean {
  const tables = new Set<string>();
  const kept = new Set<string>();
  const before = parts.size;
  for (const part of [...parts.values()]) {
    if (!/fonttable[^/]*\.xml$/i.test(part.name)) continue;
    const holder = relationshipPartName(part.name);
    tables.add(holder);
    const related = readRelationships(parts.get(holder));
    const isWhole = (element: XmlElement) => {
      const target = related.find(({ id }) => id === relationshipId(element))?.target ?? '';
      const file = parts.get(targetPartName(parts, holder, target));
      return file !== undefined && isWholeFont(file.data, attribute(element, 'fontKey') ?? '');
    };
    const fonts: XmlElement[] = [];
    visitElements(treeOf(part).root, (element) => {
      if (!element.tag.startsWith('w:embed')) return;
      const isCutDown = /^(?:1|true|on)$/.test(attribute(element, 'subsetted') ?? '');
      if (isCutDown || (isMasked && !isWhole(element))) fonts.push(element);
      else kept.add(`${holder} ${relationshipId(element)}`);
    });
    for (const font of fonts) {
      replaceElement(font);
      part.isTreeChanged = true;
    }
  }
  // Also those that a table leads to without naming them.
  const isLeft = (holder: string, id: string) => tables.has(holder) && !kept.has(`${holder} ${id}`);
  if (tables.size > 0)
    removeRelatedParts(parts, ({ id, type }, { name }) => type === 'font' && isLeft(name, id));
  return parts.size < before;
}

function cleanerOf({ name }: PackagePart, type = '', isStory: boolean): Cleaner | undefined {
  if (isRelationshipPart(name)) return cleanTargets;
  if (isStory) return cleanStory;
  const usualType = TYPE_OF_NAME.find(([pattern]) => pattern.test(name))?.[1] ?? '';
  return CLEANERS[type.toLowerCase()] ?? CLEANERS[usualType];
}

function cleanStory(part: PackagePart, kept: Kept): HiddenDataKind[] {
  const tree = treeOf(part);
  if (dropPackedShapes(tree)) part.isTreeChanged = true;
  return [
    ...settleFields(tree, kept.bookmarks),
    ...emptySeparators(tree.root),
    ...removeMachineData(tree),
    ...cleanLinkFields(tree, kept),
    ...cleanAttributes(tree, kept),
  ];
}

/** What a program noted between the elements is not in the tree. */
function isReadable(part: PackagePart): boolean {
  try {
    return /\.(?:xml|rels)$/i.test(part.name) && treeOf(part) !== undefined;
  } catch {
    return false;
  }
}

function elementsOf({ children }: XmlElement): XmlElement[] {
  return children.filter((child) => typeof child !== 'string');
}

function cleanDrawing(part: PackagePart, kept: Kept): HiddenDataKind[] {
  return cleanAttributes(treeOf(part), kept);
}

/** '[张三案.xlsx]张三'!$A$1 */
const PLACE_OF_VALUES = /(?:'(?:[^']|'')*'|[^'!(),]+)(?=!)/g;

function cleanChart(part: PackagePart, kept: Kept): HiddenDataKind[] {
  const tree = treeOf(part);
  const { root } = tree;
  const removed = cleanAttributes(tree, kept);
  // With a workbook behind it, the diagram has to name its sheets.
  const hasBook = elementsOf(root).some(({ tag }) => tag === 'c:externalData' || tag === 'chartData');
  visitElements(root, (element) => {
    const formula = element.tag === 'c:f' || element.tag === 'f' ? element.children.join('') : '';
    const cleaned = hasBook
      ? formula.replace(/\[[^\]]*\]/g, '')
      : formula.replace(PLACE_OF_VALUES, (place) => (/^'?Sheet\d+'?$/.test(place) ? place : 'Sheet1'));
    if (cleaned === formula) return;
    element.children = [cleaned];
    removed.push('local-paths');
  });
  return removed;
}

/** A firm's own colours and fonts mostly bear its name. */
function cleanTheme(part: PackagePart): HiddenDataKind[] {
  const removed: HiddenDataKind[] = [];
  visitElements(treeOf(part).root, ({ tag, attributes }) => {
    if (!/^(?:a:(?:theme|\w+Scheme|custClr)|themeFamily)$/.test(tag)) return;
    if (/^(?:|Office.*|WPS)$/.test(attributes.name ?? '')) return;
    attributes.name = 'Office';
    removed.push('unshown-texts');
  });
  return removed;
}

function clearProperties(part: PackagePart): HiddenDataKind[] {
  const filled = elementsOf(treeOf(part).root).filter(
    ({ tag, children }) =>
      children.length > 0 &&
      !isMechanicalProperty(tag, children.join('')) &&
      !(tag === 'Template' && USUAL_TEMPLATE.test(children.join(''))),
  );
  for (const element of filled) {
    if (PROPERTIES.has(element.tag)) element.children = [];
    else replaceElement(element);
  }
  return filled.length > 0 ? ['properties'] : [];
}

function clearRoot(part: PackagePart): boolean {
  const { root } = treeOf(part);
  const hasContent = root.children.some((child) => typeof child !== 'string' || child.trim() !== '');
  root.children = [];
  return hasContent;
}

/** The content controls that showed such data are plain text by now. */
function clearCustomXml(part: PackagePart): HiddenDataKind[] {
  let root: XmlElement;
  try {
    root = treeOf(part).root;
  } catch {
    // Foreign data that can't be read may hold anything.
    part.data = Buffer.from('<removed/>');
    return ['custom-data'];
  }
  // What was written with a pen is shown, though it is related like foreign data.
  if (/\/InkML$/.test(root.attributes[`xmlns:${root.name.split(':')[0]}`] ?? root.attributes.xmlns ?? ''))
    return removeElements(root, ({ tag }) => tag.startsWith('annotation')) ? ['custom-data'] : [];
  // Word's own list of sources names nothing but a citation style there.
  const names = root.tag === 'Sources' ? [] : Object.keys(root.attributes);
  const data = names.filter((name) => !name.startsWith('xmlns'));
  for (const name of data) delete root.attributes[name];
  return clearRoot(part) || data.length > 0 ? ['custom-data'] : [];
}

function removeSettingsData(part: PackagePart): HiddenDataKind[] {
  const lists = elementsOf(treeOf(part).root).filter(({ tag }) => SETTINGS_WITH_DATA.has(tag));
  for (const list of lists) replaceElement(list);
  return lists.length > 0 ? ['custom-data'] : [];
}

/** What the frames of a web page are called. */
function removeFrameNames(part: PackagePart): HiddenDataKind[] {
  const isName = ({ tag, parent }: XmlElement) =>
    (tag === 'w:name' || tag === 'w:title') && /^w:frame(?:set)?$/.test(parent?.tag ?? '');
  return removeElements(treeOf(part).root, isName) ? ['unshown-texts'] : [];
}

function cleanTargets(part: PackagePart, kept: Kept): HiddenDataKind[] {
  return readRelationships(part).flatMap(({ element, target, isExternal }) =>
    isExternal ? cleanTarget(element, attributeName(element, 'Target')!, target, kept) : [],
  );
}

function cleanTarget({ attributes }: XmlElement, name: string, target: string, kept: Kept): HiddenDataKind[] {
  const [cleaned, kind] = withoutTellingTarget(target, kept);
  attributes[name] = cleaned;
  return kind ? [kind] : [];
}

/** Leaves of an address the scheme, and of a file its kind, where they tell more than the label. */
function withoutTellingTarget(
  target: string,
  { isTelling, shownTargets }: Harmless,
): [string, HiddenDataKind?] {
  const scheme = CONTACT_TARGET.exec(target)?.[1];
  const [address] = target.split('?');
  if (scheme && shownTargets.has(address)) return address === target ? [target] : [address, 'contact-links'];
  if (scheme) return target.trim() === `${scheme}:` ? [target] : [`${scheme}:`, 'contact-links'];
  const path = decodeTarget(target);
  const isKept =
    KEPT_TARGET.test(target) ||
    (!PATH_OF_MACHINE.test(path) && (shownTargets.has(target) || !isTelling(path.replace(EXTENSION, ''))));
  const neutral = isKept ? withoutTellingPath(target) : `file${EXTENSION.exec(target)?.[0] ?? ''}`;
  return target === neutral ? [target] : [neutral, 'local-paths'];
}

/** The lines between a page and its notes can hold text, which nobody reads. */
function emptySeparators(root: XmlElement): HiddenDataKind[] {
  const separators = elementsOf(root).filter(
    (note) => /separator$/i.test(attribute(note, 'type') ?? '') || Number(attribute(note, 'id')) < 0,
  );
  const isText = ({ tag, children }: XmlElement) => tag === 'w:t' && /[\p{L}\p{N}]/u.test(children.join(''));
  return separators.filter((note) => removeElements(note, isText)).map(() => 'unshown-texts');
}

function removeMachineData(tree: XmlDocument): HiddenDataKind[] {
  const removed: HiddenDataKind[] = [];
  const remove = (elements: readonly XmlElement[], kind: HiddenDataKind): void => {
    for (const element of elements) replaceElement(element);
    if (elements.length > 0) removed.push(kind);
  };
  remove(
    elementsTagged(tree, (tag) => MACHINE_DATA.has(tag)),
    'custom-data',
  );
  const isInForm = ({ tag, parent }: XmlElement) =>
    parent?.tag === 'w:textInput' || (parent?.tag === 'w:ffData' && tag !== 'w:default');
  remove(elementsTagged(tree, (tag) => FORM_TEXTS.has(tag)).filter(isInForm), 'unshown-texts');
  // The page of a film, which plays in the place of the picture.
  const films = elementsTagged(tree, (tag) => tag === 'webVideoPr').flatMap(({ parent }) => parent ?? []);
  remove(films, 'live-content');
  return removed;
}

/** Word packs a second form of an old shape into one of its attributes. */
function dropPackedShapes(tree: XmlDocument): boolean {
  let hasDropped = false;
  for (const element of elementsTagged(tree, (tag) => tag.startsWith('v:'))) {
    const name = attributeName(element, 'gfxdata');
    if (!name) continue;
    delete element.attributes[name];
    hasDropped = true;
  }
  return hasDropped;
}

function cleanLinkFields(tree: XmlDocument, kept: Kept): HiddenDataKind[] {
  const removed: HiddenDataKind[] = [];
  rewriteFieldCodes(tree, (code) => {
    const keyword = LINK_CODE.exec(code)?.[0];
    if (!keyword) return code;
    const names = code.slice(keyword.length).replace(LINK_ARGUMENT, (whole, option = '', quoted, bare) => {
      const isTip = /^\\o/i.test(option) || (/^\\t/i.test(option) && !USUAL_WINDOW.test(quoted ?? bare));
      if (isTip) removed.push('descriptions');
      if (option || whole.startsWith('\\')) return isTip ? '' : whole;
      const [target, kind] = withoutTellingTarget(quoted ?? bare, kept);
      if (kind) removed.push(kind);
      return kind ? `"${target}"` : whole;
    });
    return keyword + names;
  });
  return removed;
}

/** Empty, a description says that there is nothing to say. */
function cleanAttributes(tree: XmlDocument, kept: Kept): HiddenDataKind[] {
  const removed: HiddenDataKind[] = [];
  const clear = (element: XmlElement, name: string, kind: HiddenDataKind): void => {
    element.attributes[name] = '';
    removed.push(kind);
  };
  const isTelling = (tag: string) =>
    TABLE_DESCRIPTIONS.has(tag) || DRAWING.test(tag) || Object.hasOwn(ACCOUNTS, tag);
  for (const element of elementsTagged(tree, isTelling)) {
    const { tag, attributes } = element;
    const isOfTable = TABLE_DESCRIPTIONS.has(tag);
    for (const [name, text] of Object.entries(attributes)) {
      if (!text) continue;
      const local = localName(name);
      const isFileName = local === 'name' && FILE_NAME.test(text);
      if (local === 'tgtFrame' && !USUAL_WINDOW.test(text)) {
        delete attributes[name];
        removed.push('descriptions');
      } else if (ACCOUNTS[tag]?.test(local)) clear(element, name, 'properties');
      else if (isOfTable || isFileName || DESCRIPTIONS.has(local)) clear(element, name, 'descriptions');
      else if (PICTURE_SOURCE.test(local) || (local === 'href' && PICTURE_OF_SHAPE.test(tag))) {
        delete attributes[name];
        removed.push('live-content');
      } else if (local === 'href') removed.push(...cleanTarget(element, name, text, kept));
    }
  }
  return removed;
}
