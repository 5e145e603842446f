// The small parts of a workbook, read whole. Producers choose prefixes freely, so all goes by local names.
import { posix } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { decodeXml, localName, XmlError } from '#main/base/xml/xml-reader.ts';
import {
  isElement,
  parseXml,
  relationshipId,
  type XmlDocument,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import { TABLE_STREAM_LIMITS, tableFormatError, tableLimit } from '../table-limits.ts';
import type { PackageParts } from '../table-source.ts';

export const WORKBOOK_PART = 'xl/workbook.xml';
export const CONTENT_TYPES_PART = '[Content_Types].xml';
/** xl/worksheets/sheet9.xml, xl/macrosheets/sheet1.xml */
export const SHEET_PART = /^xl\/(?:work|macro)sheets\/[^/]+\.xml$/;
export const TABLE_PART = /^xl\/tables\/[^/]+\.xml$/i;
/** Most lie in xl/media, but only the relationship binds. The thumbnail shows nothing but cells. */
export const PICTURE_PART =
  /^xl\/media\/.|^(?!docProps\/).*\.(?:bmp|emf|gif|ico|jpe?g|png|svg|tiff?|webp|wmf)$/i;
/** _rels/.rels, xl/drawings/_rels/drawing1.xml.rels */
const RELATIONSHIPS_PART = /^(.*)_rels\/([^/]*)\.rels$/;

/** http://far.example/a.png, also where a package wrongly calls it a part of its own. */
const ADDRESS = /^\s*(?:[a-z][a-z\d+.-]*:|[\\/]{2})/i;

export interface PartRelationship {
  id: string;
  /** The part's path in the package, unless it is external. */
  target: string;
  type: string;
  external: boolean;
}

export function partStream(parts: PackageParts, path: string): AsyncIterable<Uint8Array> {
  if (!parts.entries.has(path)) throw tableFormatError('工作簿缺少必要的 XML 文件');
  return parts.entryStream(path);
}

export async function readPackageXml(parts: PackageParts, path: string): Promise<XmlDocument> {
  if ((parts.entries.get(path)?.size ?? 0) > TABLE_STREAM_LIMITS.metadataBytes) {
    tableLimit('工作簿样式、关系或元数据过大，请整理副本后导入');
  }
  const bytes = await buffer(partStream(parts, path));
  try {
    // Office programs write legacy drawings in the manner of web pages, with tags that nobody closes.
    return parseXml(decodeXml(bytes), { lenient: /\.vml$/i.test(path) });
  } catch (error) {
    throw inUserWords(error);
  }
}

/** The parser's own messages are English and may quote the file. */
export function inUserWords(error: unknown): unknown {
  if (!(error instanceof XmlError)) return error;
  return tableFormatError(
    error.code === 'XML_DOCTYPE'
      ? '不支持含外部实体定义的工作簿'
      : '工作簿 XML 无效，请在 Excel/WPS 中另存后重试',
  );
}

export function relationshipsPath(part: string): string {
  return posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`);
}

/** The part whose relationships this one holds; the empty text stands for the package itself. */
export function ownerOfRelationships(name: string): string | undefined {
  const owner = RELATIONSHIPS_PART.exec(name);
  return owner ? owner[1] + owner[2] : undefined;
}

function resolveTarget(part: string, written: string): string {
  // As careless packers write it, in their archive too: worksheets\sheet1.xml
  const target = written.replaceAll('\\', '/');
  const path = target.startsWith('/') ? target.slice(1) : posix.join(posix.dirname(part), target);
  if (path.startsWith('../')) throw tableFormatError('工作簿关系路径无效');
  return path;
}

export async function readPartRelationships(
  parts: PackageParts,
  part: string,
  path = relationshipsPath(part),
): Promise<PartRelationship[]> {
  if (!parts.entries.has(path)) return [];
  const { root } = await readPackageXml(parts, path);
  const inArchive = entryFinder(parts);
  return children(root, 'Relationship').map(
    ({ attributes: { Id = '', Type = '', Target = '', TargetMode } }) => {
      // LibreOffice also follows "external".
      const external = /^external$/i.test(TargetMode ?? '') || ADDRESS.test(Target);
      const target = external ? Target : inArchive(resolveTarget(part, Target));
      return { id: Id, type: Type, external, target };
    },
  );
}

/**
 * Some producers name sharedStrings.xml and store SharedStrings.xml, or %E5%9B%BE.png and 图.png, which is the same part
 * to an office program.
 */
function entryFinder({ entries }: PackageParts): (path: string) => string {
  let byLowerCase: Map<string, string> | undefined;
  return (path) => {
    if (entries.has(path)) return path;
    byLowerCase ??= new Map(Array.from(entries.keys(), (name) => [name.toLowerCase(), name]));
    return byLowerCase.get(path.toLowerCase()) ?? byLowerCase.get(decodedPath(path).toLowerCase()) ?? path;
  };
}

function decodedPath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** The internal relationships of one kind, such as "drawing". */
export function ofKind(relationships: readonly PartRelationship[], kind: string): PartRelationship[] {
  return relationships.filter(({ external, type }) => !external && type.endsWith(`/${kind}`));
}

/** Where the workbook keeps such a part: most producers use the usual name, but only the relationship binds. */
export async function workbookPart(
  parts: PackageParts,
  kind: 'sharedStrings' | 'styles' | 'calcChain',
): Promise<string | undefined> {
  const named = ofKind(await readPartRelationships(parts, WORKBOOK_PART), kind).map(({ target }) => target);
  return [...named, `xl/${kind}.xml`].find((path) => parts.entries.has(path));
}

/** Of every kind. A part that is not among them was deleted from the list only. */
export async function listedSheets(parts: PackageParts): Promise<string[]> {
  const { root } = await readPackageXml(parts, WORKBOOK_PART);
  const ids = children(child(root, 'sheets')).map((sheet) => relationshipId(sheet));
  return (await readPartRelationships(parts, WORKBOOK_PART))
    .filter(({ id, external }) => !external && ids.includes(id))
    .map(({ target }) => target);
}

export function children(parent: XmlElement | undefined, local?: string): XmlElement[] {
  return parent?.children.filter(isElement).filter(({ name }) => !local || localName(name) === local) ?? [];
}

/** The first element down a path of local names. */
export function child(parent: XmlElement | undefined, ...path: string[]): XmlElement | undefined {
  return path.reduce((element, local) => children(element, local).at(0), parent);
}

export function ownText(element: XmlElement | undefined): string {
  return element?.children.filter((node) => !isElement(node)).join('') ?? '';
}

/** Both spellings are XML's; LibreOffice writes the word. */
export function isTrue(value: string | undefined): boolean {
  return value === '1' || value === 'true';
}
