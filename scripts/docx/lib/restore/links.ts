// The masking took the links around mail and web addresses away; a restored address gets one again.
import { newChild, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import {
  dropUnusedRelationships,
  readRelationships,
  relationshipPartName,
} from '../package/relationships.ts';
import { unwrapHyperlink } from '../text/run-replacement.ts';
import { type Link, readLinks, unlink } from '../text/telling-links.ts';
import { splitRun, type WrittenEdit } from './passages.ts';

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const STRICT_RELATIONSHIPS = 'http://purl.oclc.org/ooxml/officeDocument/relationships';
const NO_RELATIONSHIPS =
  '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>';
/** A link in a tracked insertion or in a formula makes the file invalid. */
const MAY_HOLD_LINKS: ReadonlySet<string> = new Set([
  ...['w:p', 'w:sdtContent', 'w:smartTag', 'w:customXml', 'w:fldSimple'],
]);

/** None for an entity that is no address. */
export function linkTargetOf(type: string | undefined, value: string): string | undefined {
  if (type === 'email') return /^mailto:/i.test(value) ? value : `mailto:${value}`;
  if (type !== 'website_url' && type !== 'url') return undefined;
  return /^www\./i.test(value) && !value.includes('://') ? `https://${value}` : value;
}

/** The new links of one part. */
export class PartLinks {
  readonly #parts: PackageParts;
  readonly #owner: PackagePart;
  readonly #dissolved = new Set<string>();
  readonly #made = new Set<XmlElement>();
  #usedIds: Set<string> | undefined;
  #number = 0;

  constructor(parts: PackageParts, owner: PackagePart) {
    this.#parts = parts;
    this.#owner = owner;
  }

  /** Answers whether the text could become a link where it stands. */
  wrap({ node, runs }: WrittenEdit, target: string): boolean {
    for (const { parent } of [node.parent!, ...runs]) unwrapHyperlink(parent, this.#dissolved);
    const run = node.parent!;
    if (run.tag !== 'w:r' || !MAY_HOLD_LINKS.has(run.parent?.tag ?? '')) return false;
    const link = newChild(run, 'hyperlink');
    link.attributes = this.#referenceTo(target);
    splitRun(run, node, [link], [node]);
    this.#made.add(link);
    return true;
  }

  /** Dissolves the fields that lead elsewhere from the same place, and drops the targets of the links that were dissolved. */
  finish(): void {
    const links = this.#made.size > 0 ? readLinks(treeOf(this.#owner)) : [];
    const others = links.filter(({ markup }) => this.#made.has(markup[0])).flatMap(({ around }) => around);
    const isField = ({ code, markup }: Link) =>
      markup[0].tag.startsWith('w:fld') && /^\s*HYPERLINK\s/i.test(code);
    for (const { markup } of new Set(others.filter(isField))) unlink(markup);
    dropUnusedRelationships(this.#parts, this.#owner, this.#dissolved);
  }

  #referenceTo(target: string): Record<string, string> {
    const holder = this.#holder();
    this.#usedIds ??= new Set(readRelationships(holder).map(({ id }) => id));
    let id: string;
    do id = `rId${++this.#number}`;
    while (this.#usedIds.has(id));

    const declared = treeOf(this.#owner).root.attributes['xmlns:r'];
    const namespace = declared === STRICT_RELATIONSHIPS ? declared : RELATIONSHIPS;
    const { root } = treeOf(holder);
    const relationship = newChild(root, 'Relationship');
    relationship.attributes = {
      Id: id,
      Type: `${namespace}/hyperlink`,
      Target: target,
      TargetMode: 'External',
    };
    root.children.push(relationship);
    holder.isTreeChanged = true;
    return { ...(declared !== namespace && { 'xmlns:r': namespace }), 'r:id': id };
  }

  #holder(): PackagePart {
    const name = relationshipPartName(this.#owner.name);
    if (!this.#parts.has(name)) {
      const { modified } = this.#owner;
      this.#parts.set(name, { name, data: Buffer.from(NO_RELATIONSHIPS), modified, isCompressed: true });
    }
    return this.#parts.get(name)!;
  }
}
