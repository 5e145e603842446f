/*
 * Lays changed XML parts over a package that itself stays as it was. A part is parsed at its first
 * edit and kept as a tree, so later edits add up in the same root. The stream of an edited part is
 * serialized from that tree, and other parts pass through from the source. As it has the shape of
 * a package itself, readers of packages see the changes made so far.
 */
import { parseXml, serializeXml, type XmlDocument, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { PackageParts } from '../table-source.ts';
import { CONTENT_TYPES_PART, children, readPackageXml } from './package-parts.ts';

/** The changes to the small parts of a package, held beside it until it is written. */
export class PackageEdit implements PackageParts {
  readonly entries: Map<string, { size: number }>;
  readonly #source: PackageParts;
  readonly #changed = new Map<string, XmlDocument>();

  constructor(source: PackageParts) {
    this.#source = source;
    this.entries = new Map(source.entries);
  }

  async *entryStream(name: string): AsyncGenerator<Uint8Array> {
    const changed = this.#changed.get(name);
    yield* changed ? [serializeXml(changed)] : this.#source.entryStream(name);
  }

  /** A part that the package lacks. */
  add(name: string, xml: string): void {
    this.entries.set(name, { size: xml.length });
    this.#changed.set(name, parseXml(xml));
  }

  /** The root of a part, to be changed in place. */
  async edit(name: string): Promise<XmlElement> {
    const document = this.#changed.get(name) ?? (await readPackageXml(this.#source, name));
    this.#changed.set(name, document);
    return document.root;
  }

  async removeChildren(
    name: string,
    isRemoved: (attributes: XmlElement['attributes']) => boolean,
  ): Promise<void> {
    const root = await this.edit(name);
    // children() gives elements only, so text directly under the root goes too.
    root.children = children(root).filter(({ attributes }) => !isRemoved(attributes));
  }

  async removeParts(names: readonly string[]): Promise<void> {
    if (names.length === 0) return;
    for (const name of names) this.entries.delete(name);
    // The content types write xl/media/a.png as /xl/media/a.png, while entries have no leading
    // slash.
    const removed = new Set(names.map((name) => `/${name}`));
    await this.removeChildren(CONTENT_TYPES_PART, ({ PartName }) => removed.has(PartName));
  }
}
