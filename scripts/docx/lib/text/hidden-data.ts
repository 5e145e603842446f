// What stands only where no page shows it was never reviewed, so no finding covers it. It is taken out whatever it says.

import { localName } from '#main/base/xml/xml-reader.ts';
import { attributeName, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { HiddenDataKind } from '#shared/docx/masking-run.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { commentParts, storyParts } from '../package/package-preparation.ts';
import { isRelationshipPart, readRelationships } from '../package/relationships.ts';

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
/** They hold what a screen reader says of a picture or shape. Word processors also put the names of files there. */
const DRAWING = /^(?:docPr|cNvPr|v:.+)$/;
const DESCRIPTIONS = new Set(['descr', 'title', 'alt']);
/** zhang.jpg, as the name of a picture. The others are numbers: 图片 1 */
const FILE_NAME = /\.[a-z]{3,4}$/i;
const TABLE_DESCRIPTIONS = new Set(['w:tblCaption', 'w:tblDescription']);
/** Building blocks, which no page shows. */
const GLOSSARY_STORY = /^word\/glossary\/(?:document|header|footer|footnotes|endnotes)[^/]*\.xml$/;

/** Answers the kinds of which something was there. */
export function removeHiddenData(parts: PackageParts): HiddenDataKind[] {
  const removed = new Set<HiddenDataKind>();
  const stories = new Set([...storyParts(parts), ...commentParts(parts)]);
  for (const part of parts.values()) {
    for (const kind of cleanPart(part, stories.has(part))) {
      removed.add(kind);
      part.isTreeChanged = true;
    }
  }
  return [...removed].sort();
}

function cleanPart(part: PackagePart, isStory: boolean): HiddenDataKind[] {
  const name = part.name.toLowerCase();
  if (isStory || GLOSSARY_STORY.test(name)) {
    const { root } = treeOf(part);
    return [...cleanFields(root), ...clearDescriptions(root)];
  }
  if (isRelationshipPart(name)) return cleanTargets(part);
  if (/^docprops\/(?:core|app)\.xml$|\.psmdcp$/.test(name))
    return clearProperties(part) ? ['properties'] : [];
  if (name === 'docprops/custom.xml') return clearRoot(part) ? ['properties'] : [];
  if (/^customxml\/(?!itemprops)[^/]+\.xml$/.test(name)) return clearCustomXml(part) ? ['custom-data'] : [];
  if (name === 'word/settings.xml') return removeSettingsData(part) ? ['custom-data'] : [];
  return [];
}

function elementsOf({ children }: XmlElement): XmlElement[] {
  return children.filter((child) => typeof child !== 'string');
}

function clearProperties(part: PackagePart): boolean {
  const filled = elementsOf(treeOf(part).root).filter(
    ({ tag, children }) => children.length > 0 && (PROPERTIES.has(tag) || PROPERTY_LISTS.has(tag)),
  );
  for (const element of filled) {
    if (PROPERTY_LISTS.has(element.tag)) replaceElement(element);
    else element.children = [];
  }
  return filled.length > 0;
}

function clearRoot(part: PackagePart): boolean {
  const { root } = treeOf(part);
  const hasContent = root.children.some((child) => typeof child !== 'string' || child.trim() !== '');
  root.children = [];
  return hasContent;
}

/** The content controls that showed such data are plain text by now. */
function clearCustomXml(part: PackagePart): boolean {
  let root: XmlElement;
  try {
    root = treeOf(part).root;
  } catch {
    // Foreign data that can't be read may hold anything.
    part.data = Buffer.from('<removed/>');
    return true;
  }
  // Word's own list of sources names nothing but a citation style there.
  const names = root.tag === 'Sources' ? [] : Object.keys(root.attributes);
  const data = names.filter((name) => !name.startsWith('xmlns'));
  for (const name of data) delete root.attributes[name];
  return clearRoot(part) || data.length > 0;
}

function removeSettingsData(part: PackagePart): boolean {
  const lists = elementsOf(treeOf(part).root).filter(({ tag }) => SETTINGS_WITH_DATA.has(tag));
  for (const list of lists) replaceElement(list);
  return lists.length > 0;
}

function cleanTargets(part: PackagePart): HiddenDataKind[] {
  return readRelationships(part).flatMap(({ element, target, isExternal }): HiddenDataKind[] => {
    const scheme = CONTACT_TARGET.exec(target)?.[1];
    if (!isExternal || !(scheme || LOCAL_TARGET.test(target))) return [];
    const fileName = target.split(/[\\/]|%5C/i).pop() || '.';
    element.attributes[attributeName(element, 'Target')!] = scheme ? `${scheme}:` : fileName;
    return [scheme ? 'contact-links' : 'local-paths'];
  });
}

function cleanFields(root: XmlElement): HiddenDataKind[] {
  const removed: HiddenDataKind[] = [];
  const clean = (code: string): string => {
    const withoutContacts = code.replace(CONTACT_IN_FIELD, '');
    const cleaned = withoutContacts.replace(FOLDERS_IN_FIELD, '').replace(BARE_FOLDERS_IN_FIELD, '');
    if (withoutContacts !== code) removed.push('contact-links');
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

/** Empty, they say that there is nothing to say. */
function clearDescriptions(root: XmlElement): HiddenDataKind[] {
  let hasCleared = false;
  visitElements(root, ({ tag, attributes }) => {
    const isOfTable = TABLE_DESCRIPTIONS.has(tag);
    if (!isOfTable && !DRAWING.test(tag)) return;
    for (const [name, text] of Object.entries(attributes)) {
      const local = localName(name);
      const isFileName = local === 'name' && FILE_NAME.test(text);
      if (!text || !(isOfTable || isFileName || DESCRIPTIONS.has(local))) continue;
      attributes[name] = '';
      hasCleared = true;
    }
  });
  return hasCleared ? ['descriptions'] : [];
}
