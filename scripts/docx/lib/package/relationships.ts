import { posix } from 'node:path';
import { attribute, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type PackagePart, type PackageParts, treeOf } from './package-parts.ts';

export interface Relationship {
  id: string;
  /** The last segment of its type: "hyperlink", "image", "header". */
  type: string;
  fullType: string;
  target: string;
  isExternal: boolean;
  element: XmlElement;
}

export function isRelationshipPart(name: string): boolean {
  return name.toLowerCase().endsWith('.rels');
}

/** "word/document.xml" -> "word/_rels/document.xml.rels" */
export function relationshipPartName(partName: string): string {
  const cut = partName.lastIndexOf('/') + 1;
  return `${partName.slice(0, cut)}_rels/${partName.slice(cut)}.rels`;
}

/** "word/_rels/document.xml.rels" -> "word/document.xml"; the relationships of the package itself have no owner. */
export function ownerName(relationshipPart: string): string {
  return relationshipPart.replace(/_rels\/([^/]*)\.rels$/i, '$1');
}

export function readRelationships(part: PackagePart | undefined): Relationship[] {
  if (!part) return [];
  const list: Relationship[] = [];
  visitElements(treeOf(part).root, (element) => {
    if (element.tag !== 'Relationship') return;
    const fullType = attribute(element, 'Type') ?? '';
    list.push({
      id: attribute(element, 'Id') ?? '',
      type: fullType.slice(fullType.lastIndexOf('/') + 1),
      fullType,
      target: attribute(element, 'Target') ?? '',
      isExternal: attribute(element, 'TargetMode') === 'External',
      element,
    });
  });
  return list;
}

export function removeRelationships(part: PackagePart, list: readonly Relationship[]): void {
  for (const { element } of list) replaceElement(element);
  if (list.length > 0) part.isTreeChanged = true;
}

/** "%E5%BC%A0%E4%B8%89.png" -> "张三.png" */
export function decodeTarget(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    return target;
  }
}

/** The entry that an internal relationship points at, from the relationship part that holds it. */
export function targetPartName(parts: PackageParts, relationshipPart: string, target: string): string {
  const plain = target.replace(/\\/g, '/');
  const base = relationshipPart.slice(0, Math.max(0, relationshipPart.lastIndexOf('_rels/')));
  const name = plain.startsWith('/') ? plain.replace(/^\/+/, '') : posix.normalize(base + plain);
  // Programs differ in whether they encode what isn't ASCII, in the one place and in the other.
  return [name, decodeTarget(name), encodeURI(name)].find((form) => parts.has(form)) ?? name;
}

/** Takes an entry out of the package together with the content type that is declared for it alone. */
export function removePart(parts: PackageParts, name: string): void {
  parts.delete(name);
  const contentTypes = parts.get('[Content_Types].xml');
  if (!contentTypes) return;
  const partName = `/${name}`.toLowerCase();
  const overrides = treeOf(contentTypes).root.children.filter(
    (child): child is XmlElement =>
      typeof child !== 'string' && attribute(child, 'PartName')?.toLowerCase() === partName,
  );
  for (const override of overrides) replaceElement(override);
  if (overrides.length > 0) contentTypes.isTreeChanged = true;
}

/** A masked copy holds as many of these as its original. */
const LASTING_FILE = /^word\/(?:media|embeddings)\/./i;

/** Takes every relationship of a kind out of the package, with the part that it leads to and what only that part used. */
export function removeRelatedParts(
  parts: PackageParts,
  isOfKind: (relationship: Relationship, holder: PackagePart) => boolean,
): void {
  const gone: string[] = [];
  for (const holder of [...parts.values()]) {
    if (!isRelationshipPart(holder.name)) continue;
    const related = readRelationships(holder).filter((relationship) => isOfKind(relationship, holder));
    removeRelationships(holder, related);
    gone.push(...targetsOf(parts, holder, related));
  }
  let below = removeParts(parts, gone);
  while (below.length > 0) {
    const used = new Set(
      [...parts.values()].flatMap((holder) =>
        isRelationshipPart(holder.name) ? targetsOf(parts, holder, readRelationships(holder)) : [],
      ),
    );
    below = removeParts(
      parts,
      below.filter((name) => !used.has(name)),
    );
  }
}

function targetsOf(parts: PackageParts, holder: PackagePart, list: readonly Relationship[]): string[] {
  return list
    .filter(({ isExternal }) => !isExternal)
    .map(({ target }) => targetPartName(parts, holder.name, target));
}

/** Answers what the removed parts led to. */
function removeParts(parts: PackageParts, names: readonly string[]): string[] {
  return names.flatMap((name) => {
    const part = parts.get(name);
    const holder = parts.get(relationshipPartName(name));
    const below = holder ? targetsOf(parts, holder, readRelationships(holder)) : [];
    parts.delete(relationshipPartName(name));
    if (part && LASTING_FILE.test(name)) part.data = Buffer.alloc(0);
    else removePart(parts, name);
    return below;
  });
}

/**
 * No program shows what the package doesn't lead to: drafts that a tool left behind, whole files that somebody has put in.
 * Answers whether there was any.
 */
export function removeUnreachableParts(parts: PackageParts): boolean {
  // An attached archive is no package, and everything in it is meant to be read.
  const ofPackage = readRelationships(parts.get('_rels/.rels'));
  if (!ofPackage.some(({ type }) => type === 'officeDocument')) return false;
  const keyOf = (name: string) => decodeTarget(name).toLowerCase();
  const names = new Map([...parts.keys()].map((name) => [keyOf(name), name]));
  const reached = new Set(['[content_types].xml']);
  // The empty text is the package. Goes on with what is added meanwhile.
  const owners = new Set(['']);
  for (const owner of owners) {
    const holder = parts.get(names.get(keyOf(relationshipPartName(owner))) ?? '');
    reached.add(keyOf(owner));
    if (!holder) continue;
    reached.add(keyOf(holder.name));
    for (const target of targetsOf(parts, holder, readRelationships(holder)))
      owners.add(names.get(keyOf(target)) ?? target);
  }
  const lost = [...parts.values()].filter(
    ({ name, data }) => !reached.has(keyOf(name)) && !name.endsWith('/') && data.length > 0,
  );
  removeParts(
    parts,
    lost.map(({ name }) => name),
  );
  return lost.length > 0;
}

/** The last segments of the relationships' types, "settings", by the part that they lead to. */
export function relationshipTypes(parts: PackageParts): Map<PackagePart, string> {
  const types = new Map<PackagePart, string>();
  for (const holder of parts.values()) {
    if (!isRelationshipPart(holder.name)) continue;
    for (const { type, target, isExternal } of readRelationships(holder)) {
      const part = isExternal ? undefined : parts.get(targetPartName(parts, holder.name, target));
      if (part) types.set(part, type);
    }
  }
  return types;
}

/** Drops those of the relationships that no element of their part names any more. */
export function dropUnusedRelationships(
  parts: PackageParts,
  owner: PackagePart,
  ids: ReadonlySet<string>,
): void {
  const holder = parts.get(relationshipPartName(owner.name));
  if (!holder || ids.size === 0) return;
  const unused = new Set(ids);
  visitElements(treeOf(owner).root, ({ attributes }) => {
    for (const name in attributes) {
      if (name.includes(':') && !name.startsWith('w:')) unused.delete(attributes[name]);
    }
  });
  removeRelationships(
    holder,
    readRelationships(holder).filter((relationship) => unused.has(relationship.id)),
  );
}
