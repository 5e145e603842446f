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

/** Also a part that nothing refers to has its text in the file. */
const ROLE_OF_NAME: readonly (readonly [RegExp, PartRole])[] = [
  [/^word\/header[^/]*\.xml$/i, 'header'],
  [/^word\/footer[^/]*\.xml$/i, 'footer'],
  [/^word\/footnotes\.xml$/i, 'footnotes'],
  [/^word\/endnotes\.xml$/i, 'endnotes'],
  [/^word\/comments\.xml$/i, 'comments'],
  [/(?:^|\/)(?:diagrams\/(?:data|drawing)|charts\/chart|drawings\/drawing)[^/]*\.xml$/i, 'drawing'],
];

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
]);

/** The part that the package names as its document, in nearly every file word/document.xml. */
export function resolveMainPartPath(source: PartSource): string {
  const target = targetsOf(source, '').find(({ type }) => type === 'officedocument');
  return target?.name ?? DEFAULT_MAIN_PART;
}

/** The parts that hold text for a reader, by name. */
export function readPartRoles(source: PartSource): Map<string, PartRole> {
  const main = resolveMainPartPath(source);
  const related = new Map(
    targetsOf(source, main).map(({ name, type }) => [name.toLowerCase(), ROLE_OF_RELATIONSHIP.get(type)]),
  );
  const roles = new Map<string, PartRole>();
  for (const name of [...source.names].sort()) {
    const role =
      name === main
        ? 'main'
        : (related.get(name.toLowerCase()) ?? ROLE_OF_NAME.find(([pattern]) => pattern.test(name))?.[1]);
    if (role) roles.set(name, role);
  }
  return roles;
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
  const holder = posix.join(folder, '_rels', `${posix.basename(owner)}.rels`);
  readXml(source.readXml(holder) ?? '', { open }, { lenient: true });
  return targets;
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
