// What stands only where no page shows it was never reviewed, so no finding covers it. It is taken out whatever it says.

import { localName } from '#main/base/xml/xml-reader.ts';
import { attributeName, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { HiddenDataKind } from '#shared/docx/masking-run.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { commentParts, storyParts } from '../package/package-preparation.ts';
import {
  isRelationshipPart,
  readRelationships,
  relationshipTypes,
  removeRelatedParts,
} from '../package/relationships.ts';

/** The authors are mostly login names of persons whom no text mentions. */
const PROPERTIES = new Set([
  ...['creator', 'lastModifiedBy', 'Manager', 'Company', 'HyperlinkBase'],
  ...['title', 'subject', 'keywords', 'description', 'category', 'identifier', 'contentStatus'],
]);
/** Lists that repeat the title and the targets of all links. */
const PROPERTY_LISTS = new Set(['TitlesOfParts', 'HeadingPairs', 'HLinks']);

/** mailto:zhang@example.com, tel:13800138000 */
const CONTACT_TARGET = /^\s*(mailto|tel|sms|callto):./i;
const CONTACT_IN_FIELD = /(?<="(?:mailto|tel|sms|callto):)[^"]+|(?<=\s(?:mailto|tel|sms|callto):)[^"\s]+/gi;
/** file:///C:/Users/zhang/a.dotx, \\server\cases\a.docx, /home/zhang/a.ott, ../../Users/zhang/a.docx */
const LOCAL_TARGET = /^(?:file:|[a-z]:[\\/]|\\\\|[./\\]+(?:home|Users)[\\/])/i;
/** The folders of INCLUDEPICTURE "C:\\Users\\zhang\\a.png" */
const FOLDERS_IN_FIELD = /(?<=")(?:file:|[a-z]:[\\/]|\\\\|\/(?:home|Users)\/)[^"]{0,1000}[\\/]/gi;
/** The same where the path has no blank, and so no quotes. */
const BARE_FOLDERS_IN_FIELD = /(?<=\s)(?:file:|[a-z]:[\\/]|\\\\|\/(?:home|Users)\/)[^"\s]{0,1000}[\\/]/gi;
/** Variables of macros, and the address list of a form letter with its path and its query. */
const SETTINGS_WITH_DATA = new Set(['w:docVars', 'w:mailMerge']);
/**
 * What programs note beside the text: the contents of a reference list, the values behind a marked word, and the
 * settings of a printer, whose driver keeps the names of its computer and user.
 */
const MACHINE_DATA = new Set(['w:fldData', 'w:smartTagPr', 'w:customXmlPr', 'w:printerSettings']);
/** ADDIN EN.CITE <EndNote>…</EndNote> */
const ADDIN_DATA = /(?<=^\s*ADDIN\s).+/is;
/** Who may edit a passage of a protected document, and who is to sign on a signature line. */
const ACCOUNTS: Record<string, RegExp | undefined> = {
  'w:permStart': /^ed$/,
  signatureline: /^suggestedsigner/,
};
/** They hold what a screen reader says of a picture or shape. Word processors also put the names of files there. */
const DRAWING = /^(?:docPr|cNvPr|v:.+)$/;
const DESCRIPTIONS = new Set(['descr', 'title', 'alt']);
/** Old shapes write the target of their link, and where their picture came from, into themselves. */
const LINKS = new Set(['href', 'src']);
/** zhang.jpg, as the name of a picture. The others are numbers: 图片 1 */
const FILE_NAME = /\.[a-z]{3,4}$/i;
const TABLE_DESCRIPTIONS = new Set(['w:tblCaption', 'w:tblDescription']);

type Cleaner = (part: PackagePart) => HiddenDataKind[];

/** By the last segment of the relationship that leads to a part, in lower case. */
const CLEANERS: Record<string, Cleaner | undefined> = {
  'core-properties': clearProperties,
  'extended-properties': clearProperties,
  extendedproperties: clearProperties,
  'custom-properties': (part) => (clearRoot(part) ? ['properties'] : []),
  customproperties: (part) => (clearRoot(part) ? ['properties'] : []),
  customxml: clearCustomXml,
  settings: removeSettingsData,
  // Building blocks, which no page shows, with notes and headers of their own.
  glossarydocument: cleanStory,
  header: cleanStory,
  footer: cleanStory,
  footnotes: cleanStory,
  endnotes: cleanStory,
};
/** For parts that nothing refers to in the usual way. */
const TYPE_OF_NAME: readonly (readonly [RegExp, string])[] = [
  [/^docprops\/(?:core|app)\.xml$|\.psmdcp$/i, 'core-properties'],
  [/^docprops\/custom\.xml$/i, 'custom-properties'],
  [/^customxml\/(?!itemprops)[^/]+\.xml$/i, 'customxml'],
  [/^word\/settings\.xml$/i, 'settings'],
  [/^word\/glossary\/document\.xml$/i, 'glossarydocument'],
];

/** Answers the kinds of which something was there. */
export function removeHiddenData(parts: PackageParts): HiddenDataKind[] {
  const removed = new Set<HiddenDataKind>();
  // Where the address list of a form letter lies, and a printer's own record; what refers to them goes below.
  removeRelatedParts(parts, ({ type }) => type.startsWith('mailMerge') || type === 'printerSettings');
  const stories = new Set([...storyParts(parts), ...commentParts(parts)]);
  const types = relationshipTypes(parts);
  for (const part of parts.values()) {
    const clean = cleanerOf(part, types.get(part), stories.has(part));
    for (const kind of clean?.(part) ?? []) {
      removed.add(kind);
      part.isTreeChanged = true;
    }
  }
  return [...removed].sort();
}

function cleanerOf({ name }: PackagePart, type = '', isStory: boolean): Cleaner | undefined {
  if (isRelationshipPart(name)) return cleanTargets;
  if (isStory) return cleanStory;
  const usualType = TYPE_OF_NAME.find(([pattern]) => pattern.test(name))?.[1] ?? '';
  return CLEANERS[type.toLowerCase()] ?? CLEANERS[usualType];
}

function cleanStory(part: PackagePart): HiddenDataKind[] {
  const { root } = treeOf(part);
  if (dropPackedShapes(root)) part.isTreeChanged = true;
  return [...removeMachineData(root), ...cleanFields(root), ...cleanAttributes(root)];
}

function elementsOf({ children }: XmlElement): XmlElement[] {
  return children.filter((child) => typeof child !== 'string');
}

function clearProperties(part: PackagePart): HiddenDataKind[] {
  const filled = elementsOf(treeOf(part).root).filter(
    ({ tag, children }) => children.length > 0 && (PROPERTIES.has(tag) || PROPERTY_LISTS.has(tag)),
  );
  for (const element of filled) {
    if (PROPERTY_LISTS.has(element.tag)) replaceElement(element);
    else element.children = [];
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

function cleanTargets(part: PackagePart): HiddenDataKind[] {
  return readRelationships(part).flatMap(({ element, target, isExternal }) =>
    isExternal ? cleanTarget(element, attributeName(element, 'Target')!, target) : [],
  );
}

/** Leaves of an address the scheme, and of a path on this machine the file. */
function cleanTarget({ attributes }: XmlElement, name: string, target: string): HiddenDataKind[] {
  const scheme = CONTACT_TARGET.exec(target)?.[1];
  if (!scheme && !LOCAL_TARGET.test(target)) return [];
  const fileName = target.split(/[\\/]|%5C/i).pop() || '.';
  attributes[name] = scheme ? `${scheme}:` : fileName;
  return [scheme ? 'contact-links' : 'local-paths'];
}

function removeMachineData(root: XmlElement): HiddenDataKind[] {
  const found: XmlElement[] = [];
  visitElements(root, (element) => {
    if (MACHINE_DATA.has(element.tag)) found.push(element);
  });
  for (const element of found) replaceElement(element);
  return found.length > 0 ? ['custom-data'] : [];
}

/** Word packs a second form of an old shape into one of its attributes. */
function dropPackedShapes(root: XmlElement): boolean {
  let hasDropped = false;
  visitElements(root, (element) => {
    const name = element.tag.startsWith('v:') && attributeName(element, 'gfxdata');
    if (!name) return;
    delete element.attributes[name];
    hasDropped = true;
  });
  return hasDropped;
}

function cleanFields(root: XmlElement): HiddenDataKind[] {
  const removed: HiddenDataKind[] = [];
  const clean = (code: string): string => {
    const withoutData = code.replace(ADDIN_DATA, '');
    const withoutContacts = withoutData.replace(CONTACT_IN_FIELD, '');
    const cleaned = withoutContacts.replace(FOLDERS_IN_FIELD, '').replace(BARE_FOLDERS_IN_FIELD, '');
    if (withoutData !== code) removed.push('custom-data');
    if (withoutContacts !== withoutData) removed.push('contact-links');
    if (cleaned !== withoutContacts) removed.push('local-paths');
    return cleaned;
  };
  // The code of one field may be spread over many runs.
  const codes: XmlElement[][] = [[]];
  visitElements(root, (element) => {
    if (element.tag === 'w:fldChar') codes.push([]);
    else if (element.tag === 'w:instrText') codes[codes.length - 1].push(element);
    const name = element.tag === 'w:fldSimple' && attributeName(element, 'instr');
    if (name) element.attributes[name] = clean(element.attributes[name]);
  });
  for (const nodes of codes) {
    const code = nodes.map(({ children }) => children.join('')).join('');
    const cleaned = clean(code);
    if (cleaned === code) continue;
    for (const node of nodes) node.children = [];
    nodes[0].children = [cleaned];
    nodes[0].attributes['xml:space'] = 'preserve';
  }
  return removed;
}

/** Empty, a description says that there is nothing to say. */
function cleanAttributes(root: XmlElement): HiddenDataKind[] {
  const removed: HiddenDataKind[] = [];
  const clear = (element: XmlElement, name: string, kind: HiddenDataKind): void => {
    element.attributes[name] = '';
    removed.push(kind);
  };
  visitElements(root, (element) => {
    const { tag, attributes } = element;
    const isOfTable = TABLE_DESCRIPTIONS.has(tag);
    if (!isOfTable && !DRAWING.test(tag) && !ACCOUNTS[tag]) return;
    for (const [name, text] of Object.entries(attributes)) {
      if (!text) continue;
      const local = localName(name);
      const isFileName = local === 'name' && FILE_NAME.test(text);
      if (ACCOUNTS[tag]?.test(local)) clear(element, name, 'properties');
      else if (isOfTable || isFileName || DESCRIPTIONS.has(local)) clear(element, name, 'descriptions');
      else if (LINKS.has(local)) removed.push(...cleanTarget(element, name, text));
    }
  });
  return removed;
}
