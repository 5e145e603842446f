// What has to happen before text is replaced: afterwards the stories hold exactly what a reader sees, and no
// revision, form field or comment keeps anything beside it.

import { decodeXml, localName } from '#main/base/xml/xml-reader.ts';
import { isElement, visitElements, type XmlElement, type XmlNode } from '#main/base/xml/xml-tree.ts';
import { ANONYMOUS_REVIEWER } from '#main/office/reading/notes.ts';
import { type PartRole, readPartRoles, resolveMainPartPath } from '#main/office/reading/part-roles.ts';
import type { CommentHandlingMode } from '#shared/docx/masking-run.ts';
import { logInfo } from '../progress.ts';
import { type PackagePart, type PackageParts, partSourceOf, treeOf } from './package-parts.ts';
import {
  readRelationships,
  relationshipPartName,
  relationshipTypes,
  removePart,
  removeRelatedParts,
  removeRelationships,
  targetPartName,
} from './relationships.ts';

export function mainPartName(parts: PackageParts): string {
  return resolveMainPartPath(partSourceOf(parts));
}

/** Role by role, and within one by name. */
export function partsWithRole(parts: PackageParts, ...wanted: PartRole[]): PackagePart[] {
  const roles = [...readPartRoles(partSourceOf(parts))];
  return wanted.flatMap((one) => roles.filter(([, role]) => role === one).map(([name]) => parts.get(name)!));
}

/** Headers, footers and notes; the main document is the first of them. */
export function storyParts(parts: PackageParts): PackagePart[] {
  return partsWithRole(parts, 'main', 'footer', 'header', 'footnotes', 'endnotes');
}

export function commentParts(parts: PackageParts): PackagePart[] {
  return partsWithRole(parts, 'comments');
}

const TRACKED_TEXT = new Set(['w:ins', 'w:del', 'w:moveFrom', 'w:moveTo']);

function hasTrackedText(part: PackagePart): boolean {
  return [...treeOf(part).tags].some((tag) => TRACKED_TEXT.has(tag));
}

/** Brings the package into the state that the text passes work on. Answers whether its text had tracked changes. */
export function prepareDocxAcceptRevisions(parts: PackageParts, mode: CommentHandlingMode): boolean {
  // Files that a word processor takes into the text when it opens the document.
  removeRelatedParts(parts, ({ type }) => type === 'aFChunk');
  // They vouch for the text as it was, and name who signed it.
  removeRelatedParts(parts, ({ fullType }) => fullType.includes('/digital-signature/'));
  if (mode === 'remove') removeComments(parts);
  // The list of reviewers outlives their comments.
  if (mode !== 'keep') anonymizeReviewers(parts);
  const stories = new Set([...storyParts(parts), ...commentParts(parts)]);
  const hadRevisions = [...stories].some(hasTrackedText);
  let changed = 0;
  for (const part of parts.values()) {
    const isStory = stories.has(part);
    if (!isStory && !hasRevisions(part)) continue;
    const { root, tags } = treeOf(part);
    const options = { isStory, withoutComments: mode === 'remove' };
    // Most documents have nothing of the kind.
    if (![...tags].some((tag) => isUnsettled(tag, options))) continue;
    const isJoined = isStory && joinParagraphs(root);
    if (!settleContent(root, options) && !isJoined) continue;
    part.isTreeChanged = true;
    changed += 1;
  }
  if (changed > 0) logInfo(`Accepted revisions and unwrapped content controls in ${changed} part(s)`);
  return hadRevisions;
}

/** Styles, lists and building blocks have tracked changes of their own, each with the name of its author. */
function hasRevisions({ name, data }: PackagePart): boolean {
  const xml = /\.xml$/i.test(name) ? decodeXml(data) : '';
  return xml.includes('/wordprocessingml/') && xml.includes('author=');
}

/** Elements that stand for their content. What a program takes a word for is on no page. */
const WRAPPERS = new Set(['w:ins', 'w:moveTo', 'conflictIns', 'w:smartTag', 'w:customXml']);
const MARKS_OF_WRAPPERS = new Set(['w:smartTagPr', 'w:customXmlPr']);

/** Elements that hold what was deleted, or what something looked like before a change, or say who changed it. */
const LEFTOVER = new RegExp(
  `^(?:${[
    'w:del|w:moveFrom|conflictDel',
    'w:\\w+Change|w:cell(?:Ins|Del|Merge)',
    'w:(?:moveFrom|moveTo)Range(?:Start|End)',
    'w:customXml(?:Ins|Del|MoveFrom|MoveTo)Range(?:Start|End)|customXmlConflict(?:Ins|Del)Range(?:Start|End)',
    // Stands for the whole content of another file, which no reader here has seen.
    'w:altChunk',
  ].join('|')})$`,
);

const COMMENT_ANCHORS = new Set(['w:commentRangeStart', 'w:commentRangeEnd', 'w:commentReference']);

interface SettlingOptions {
  isStory: boolean;
  withoutComments: boolean;
}

/** Elements that go or give way to their content. Deleted rows and paragraph breaks have one of these in them. */
function isUnsettled(tag: string, { isStory, withoutComments }: SettlingOptions): boolean {
  return (
    LEFTOVER.test(tag) ||
    WRAPPERS.has(tag) ||
    (withoutComments && COMMENT_ANCHORS.has(tag)) ||
    (isStory && (tag === 'w:sdt' || tag === 'AlternateContent'))
  );
}

function childOf(element: XmlElement | undefined, tag: string): XmlElement | undefined {
  return element?.children.find(
    (child): child is XmlElement => typeof child !== 'string' && child.tag === tag,
  );
}

/** The break after the paragraph was deleted, so that its text runs on in the next one. */
function runsOn(paragraph: XmlElement, next: XmlNode | undefined): boolean {
  if (paragraph.tag !== 'w:p' || typeof next !== 'object' || next.tag !== 'w:p') return false;
  const properties = childOf(paragraph, 'w:pPr');
  const mark = childOf(properties, 'w:rPr');
  const isDeleted = childOf(mark, 'w:del') ?? childOf(mark, 'w:moveFrom');
  return isDeleted !== undefined && !childOf(properties, 'w:sectPr');
}

/** Joins paragraphs whose break was deleted; the joined one has the format of the last. */
function joinParagraphs(element: XmlElement): boolean {
  let isChanged = false;
  let carried: XmlNode[] = [];
  const { children } = element;
  element.children = children.filter((child, index) => {
    if (typeof child === 'string') return true;
    if (joinParagraphs(child)) isChanged = true;
    if (carried.length > 0) {
      for (const node of carried) if (typeof node !== 'string') node.parent = child;
      const properties = childOf(child, 'w:pPr');
      const place = properties ? child.children.indexOf(properties) + 1 : 0;
      child.children.splice(place, 0, ...carried);
      carried = [];
    }
    if (!runsOn(child, children[index + 1])) return true;
    carried = child.children.filter((node) => typeof node === 'string' || node.tag !== 'w:pPr');
    isChanged = true;
    return false;
  });
  return isChanged;
}

/** A deleted row says so in its properties; a table without any row is none. */
function isDeletedTable({ tag, children }: XmlElement): boolean {
  const below = (name: string): XmlElement[] =>
    children.filter((child): child is XmlElement => typeof child !== 'string' && child.tag === name);
  if (tag === 'w:tr') return below('w:trPr').some((properties) => childOf(properties, 'w:del') !== undefined);
  const rows = tag === 'w:tbl' ? below('w:tr') : [];
  return rows.length > 0 && rows.every(isDeletedTable);
}

/** Accepts the tracked changes below an element, and in a story dissolves the content controls. */
function settleContent(element: XmlElement, options: SettlingOptions): boolean {
  let isChanged = false;
  let settled: XmlNode[] | undefined;
  element.children.forEach((child, index) => {
    if (typeof child === 'string') {
      settled?.push(child);
      return;
    }
    const isMeant = isUnsettled(child.tag, options);
    const isRemoved =
      (isMeant && (LEFTOVER.test(child.tag) || COMMENT_ANCHORS.has(child.tag))) || isDeletedTable(child);
    if (!isRemoved && settleContent(child, options)) isChanged = true;
    let replacement: XmlNode[] | undefined;
    if (isRemoved) replacement = [];
    else if (isMeant) replacement = contentInPlaceOf(child);
    if (!replacement) {
      settled?.push(child);
      return;
    }
    settled ??= element.children.slice(0, index);
    for (const node of replacement) {
      if (typeof node !== 'string') node.parent = element;
      settled.push(node);
    }
  });
  if (!settled) return isChanged;
  element.children = settled;
  return true;
}

function contentInPlaceOf(element: XmlElement): XmlNode[] | undefined {
  if (element.tag === 'w:sdt') return bareCheckBox(element) ?? controlContent(element);
  if (element.tag === 'AlternateContent') return textAlternative(element);
  return element.children.filter((node) => !isElement(node) || !MARKS_OF_WRAPPERS.has(node.tag));
}

/** Text that a paragraph holds in two forms becomes plain text: the first form with text, as detection reads it. */
function textAlternative({ children }: XmlElement): XmlNode[] | undefined {
  return children.find((form): form is XmlElement => isElement(form) && holdsText(form))?.children;
}

/** The paragraphs of a text box are reviewed in each of their forms. */
function holdsText({ children }: XmlElement): boolean {
  return children.some(
    (child) => isElement(child) && (child.tag === 'w:t' || (child.tag !== 'w:p' && holdsText(child))),
  );
}

/** What a box needs to be ticked. How somebody has called it, and the data that it is tied to, are on no page. */
const OF_CHECK_BOX = new Set(['w:rPr', 'w:id', 'checkbox']);

function bareCheckBox(control: XmlElement): XmlNode[] | undefined {
  const properties = childOf(control, 'w:sdtPr');
  if (!properties || !childOf(properties, 'checkbox')) return undefined;
  properties.children = properties.children.filter(
    (child) => isElement(child) && OF_CHECK_BOX.has(child.tag),
  );
  return [control];
}

function controlContent(control: XmlElement): XmlNode[] {
  return control.children.flatMap((child) =>
    typeof child !== 'string' && child.tag === 'w:sdtContent' ? child.children : [],
  );
}

/** Comments with their threads, and the tasks that were given in them. */
const COMMENT_TYPE = /^(?:comments|documenttasks)/i;
/** Also those that nothing refers to. */
const COMMENT_NAME = /^word\/comments[^/]*\.xml$/i;

function removeComments(parts: PackageParts): void {
  const unrelated = [...parts.keys()].filter((name) => COMMENT_NAME.test(name));
  for (const name of [...unrelated, ...commentParts(parts).map((part) => part.name)]) {
    parts.delete(relationshipPartName(name));
    removePart(parts, name);
  }
  removeRelatedParts(parts, ({ type }) => COMMENT_TYPE.test(type));
}

const ANONYMOUS: Record<string, string> = {
  author: ANONYMOUS_REVIEWER,
  userName: ANONYMOUS_REVIEWER,
  initials: '匿名',
  userId: 'anonymous',
  email: 'anonymous',
};

function anonymizeReviewers(parts: PackageParts): void {
  const types = relationshipTypes(parts);
  for (const part of parts.values()) {
    const type = types.get(part) ?? '';
    const isNamed = COMMENT_NAME.test(part.name) || part.name === 'word/people.xml';
    if (!isNamed && !COMMENT_TYPE.test(type) && type !== 'people') continue;
    visitElements(treeOf(part).root, (element) => {
      for (const name in element.attributes) {
        const value = ANONYMOUS[localName(name)];
        if (value === undefined || element.attributes[name] === value) continue;
        element.attributes[name] = value;
        part.isTreeChanged = true;
      }
    });
  }
}

/** Converters from PDF list fonts that they never wrote; word processors refuse such a package. */
export function healDanglingFontRels(parts: PackageParts): void {
  const holder = parts.get('word/_rels/fontTable.xml.rels');
  if (!holder) return;
  const dangling = readRelationships(holder).filter(
    ({ target, isExternal }) =>
      !isExternal &&
      /fonts\/./.test(target) &&
      !parts.has(targetPartName(parts, holder.name, target)) &&
      !parts.has(target.replace(/^(?:\.\.)?\//, '')),
  );
  if (dangling.length === 0) return;
  removeRelationships(holder, dangling);
  logInfo(`healed ${dangling.length} dangling font rel(s)`);
}
