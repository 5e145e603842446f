// What each part of a Word file is for. Reading, masking and the checks of the output all ask here, so that none of
// them passes over a part that another one knows.
import { posix } from 'node:path';
import { localAttribute, localName, readXml, type XmlAttributes } from '#main/base/xml/xml-reader.ts';

export type PartRole = 'main' | 'header' | 'footer' | 'footnotes' | 'endnotes' | 'comments' | 'drawing';

export interface PartSource {
  names: readonly string[];
  readXml(name: string): string | undefined;
}

const DEFAULT_MAIN_PART = 'word/document.xml';

/** By the last segment of the relationship's type, in lower case. */
const ROLE_OF_RELATIONSHIP: ReadonlyMap<string, PartRole> = new Map([
  ['header', 'header'],
  ['footer', 'footer'],
  ['footnotes', 'footnotes'],
  ['endnotes', 'endnotes'],
  ['comments', 'comments'],
  ['diagramdata', 'drawing'],
  ['diagramdrawing', 'drawing'],
  ['chart', 'drawing'],
  ['chartex', 'drawing'],
  ['chartusershapes', 'drawing'],
]);

/** Also a part that nothing refers to has its text in the file. It is known by the type that the package declares. */
const ROLE_OF_CONTENT_TYPE: readonly (readonly [RegExp, PartRole])[] = [
  [/wordprocessingml\.header\+xml$/i, 'header'],
  [/wordprocessingml\.footer\+xml$/i, 'footer'],
  [/wordprocessingml\.footnotes\+xml$/i, 'footnotes'],
  [/wordprocessingml\.endnotes\+xml$/i, 'endnotes'],
  [/wordprocessingml\.comments\+xml$/i, 'comments'],
  [/(?:drawingml\.(?:chart|chartshapes|diagramData|diagramDrawing)|ms-office\.chartex)\+xml$/i, 'drawing'],
];

/** For packages that declare nothing of the kind. */
const ROLE_OF_NAME: readonly (readonly [RegExp, PartRole])[] = [
  [/^word\/header[^/]*\.xml$/i, 'header'],
  [/^word\/footer[^/]*\.xml$/i, 'footer'],
  [/^word\/footnotes\d*\.xml$/i, 'footnotes'],
  [/^word\/endnotes\d*\.xml$/i, 'endnotes'],
  [/^word\/comments\d*\.xml$/i, 'comments'],
  [/(?:^|\/)(?:diagrams\/(?:data|drawing)|charts\/chart|drawings\/drawing)[^/]*\.xml$/i, 'drawing'],
];

/** The part that the package names as its document, in nearly every file word/document.xml. */
export function resolveMainPartPath(source: PartSource): string {
  const target = targetsOf(source, '').find(({ type }) => type === 'officedocument');
  return target?.name ?? DEFAULT_MAIN_PART;
}

/** The parts that hold text for a reader, by name. */
export function readPartRoles(source: PartSource): Map<string, PartRole> {
  const main = resolveMainPartPath(source);
  const related = readRelatedRoles(source, main);
  const declared = readContentTypes(source);
  const roles = new Map<string, PartRole>();
  for (const name of [...source.names].sort()) {
    const key = keyOf(name);
    const type = declared.get(key) ?? '';
    const role = related.has(key)
      ? related.get(key)
      : (ROLE_OF_CONTENT_TYPE.find(([pattern]) => pattern.test(type)) ??
          ROLE_OF_NAME.find(([pattern]) => pattern.test(name)))?.[1];
    if (role) roles.set(name, role);
  }
  return roles;
}

/** Part names don't tell upper from lower case, and may be written with escapes: %E5%BC%A0.xml */
function keyOf(name: string): string {
  try {
    return decodeURIComponent(name).toLowerCase();
  } catch {
    return name.toLowerCase();
  }
}

/**
 * What the relationships say of each part, from the document on: a header has charts of its own. No page shows the
 * building blocks, with their own headers and notes, so that they have no role.
 */
function readRelatedRoles(source: PartSource, main: string): Map<string, PartRole | undefined> {
  const names = new Map(source.names.map((name) => [keyOf(name), name]));
  const roles = new Map<string, PartRole | undefined>([[keyOf(main), 'main']]);
  const follow = (owner: string, isShown: boolean) => {
    for (const { name: target, type } of targetsOf(source, owner)) {
      const key = keyOf(target);
      const name = names.get(key);
      const role = ROLE_OF_RELATIONSHIP.get(type);
      const isHidden = !isShown || type === 'glossarydocument';
      if (!name || roles.has(key) || !(role || isHidden)) continue;
      roles.set(key, isHidden ? undefined : role);
      follow(name, !isHidden);
    }
  };
  follow(main, true);
  return roles;
}

function readContentTypes(source: PartSource): Map<string, string> {
  const types = new Map<string, string>();
  const open = (tag: string, attributes: XmlAttributes) => {
    const name = localName(tag) === 'Override' && localAttribute(attributes, 'PartName');
    if (name) types.set(keyOf(name.replace(/^\/+/, '')), localAttribute(attributes, 'ContentType') ?? '');
  };
  readXml(source.readXml('[Content_Types].xml') ?? '', { open }, { lenient: true });
  return types;
}

/**
 * Whether the package leads to an entry, or to the one for which it holds relationships. No program reads any other.
 * Every entry of an archive that names no document may be meant.
 */
export function usedEntries(source: PartSource): (name: string) => boolean {
  if (!targetsOf(source, '').some(({ type }) => type === 'officedocument')) return () => true;
  const names = new Map(source.names.map((name) => [keyOf(name), name]));
  const used = new Set(['[content_types].xml']);
  // The empty text is the package. Goes on with what is added meanwhile.
  const owners = new Set(['']);
  for (const owner of owners) {
    used.add(keyOf(owner)).add(keyOf(relationshipHolder(owner)));
    for (const { name } of targetsOf(source, owner)) owners.add(names.get(keyOf(name)) ?? name);
  }
  return (name) => used.has(keyOf(normalizeZipEntryPath(name)));
}

/** The parts that some other part shows as a picture. */
export function readPictureTargets(source: PartSource): Set<string> {
  const names = new Map(source.names.map((name) => [keyOf(name), name]));
  const holders = source.names.filter((name) => name.startsWith('word/') && name.endsWith('.rels'));
  const targets = holders.flatMap((holder) =>
    targetsOf(source, holder.replace(/_rels\/([^/]*)\.rels$/, '$1')),
  );
  return new Set(
    targets.filter(({ type }) => type === 'image').flatMap(({ name }) => names.get(keyOf(name)) ?? []),
  );
}

/** `owner` is empty for the package itself. */
function targetsOf(source: PartSource, owner: string): { type: string; name: string }[] {
  const folder = posix.dirname(owner);
  const targets: { type: string; name: string }[] = [];
  const open = (tag: string, attributes: XmlAttributes) => {
    const target = localName(tag) === 'Relationship' && localAttribute(attributes, 'Target');
    if (!target) return;
    targets.push({
      type: posix.basename(localAttribute(attributes, 'Type') ?? '').toLowerCase(),
      name: normalizeZipEntryPath(/^[\\/]/.test(target) ? target : `${folder}/${target}`),
    });
  };
  readXml(source.readXml(relationshipHolder(owner)) ?? '', { open }, { lenient: true });
  return targets;
}

function relationshipHolder(owner: string): string {
  return posix.join(posix.dirname(owner), '_rels', `${posix.basename(owner)}.rels`);
}

/** /word/../word/doc.xml is the entry word/doc.xml. */
function normalizeZipEntryPath(target: string): string {
  const path: string[] = [];
  for (const segment of target.split(/[\\/]/)) {
    if (segment === '..') path.pop();
    else if (segment !== '' && segment !== '.') path.push(segment);
  }
  return path.join('/');
}
