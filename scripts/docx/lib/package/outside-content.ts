// What a program fetches or starts by itself when it opens the file: pictures from somebody's server, which tell him
// who reads the document and when, remote templates with their macros, linked objects, frames, controls. Nothing of it
// leaves; links that a reader has to click on stay.

import { localName } from '#main/base/xml/xml-reader.ts';
import {
  attributeName,
  isElement,
  replaceElement,
  visitElements,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import type { HiddenDataKind } from '#shared/docx/masking-run.ts';
import { codeOf } from '#shared/errors.ts';
import { type PackagePart, type PackageParts, treeOf } from './package-parts.ts';
import {
  dropUnusedRelationships,
  isRelationshipPart,
  ownerName,
  type Relationship,
  readRelationships,
  removeRelatedParts,
  removeRelationships,
} from './relationships.ts';

const IMAGE_TYPE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/image';
/** A white dot, which fills the frame of a picture that is gone. */
const EMPTY_PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGP4DwABAQEAsTj2FAAAAABJRU5ErkJggg==',
  'base64',
);
const EMPTY_PICTURE_NAME = 'word/media/empty.png';

/** Controls, macros, and what add-ins bring along. */
const PROGRAM_TYPE =
  /^(?:control|activeXControlBinary|vbaProject|wordVbaData|jdeExtension|extensibility|userCustomization|webextension\w*)$/i;
/** http://far.example/a.png, also where a package wrongly calls it a part of its own */
const ADDRESS = /^(?:[a-z][a-z\d+.-]*:|[\\/]{2})/i;
const LINKS = new Set(['hyperlink', 'hlinkClick', 'hlinkHover', 'hlinkMouseOver']);
/** They stay without what they named: a shape without its pattern, a sheet without its printer. */
const PLACES = new Set(['v:fill', 'v:stroke', 's:pageSetup']);

function isOutside({ isExternal, target }: Relationship): boolean {
  return isExternal || ADDRESS.test(target);
}

/** Answers the kinds of which something was there. */
export function removeOutsideContent(parts: PackageParts): HiddenDataKind[] {
  let hasRemoved = removeUsedParts(parts, ({ type }) => PROGRAM_TYPE.test(type));
  for (const holder of [...parts.values()]) {
    if (!isRelationshipPart(holder.name)) continue;
    const outside = readRelationships(holder).filter(isOutside);
    if (outside.length === 0) continue;
    // A workbook can't do without the entry. Its cells hold what they last read.
    if (/externalLinks\//i.test(holder.name)) {
      for (const { element } of outside) element.attributes[attributeName(element, 'Target')!] = 'file.xlsx';
      holder.isTreeChanged = true;
      continue;
    }
    const misused = removeUses(parts, holder, outside);
    const live = outside.filter(({ type }) => type !== 'hyperlink');
    removeRelationships(holder, live);
    const owner = parts.get(ownerName(holder.name));
    if (owner) dropUnusedRelationships(parts, owner, misused);
    if (live.length > 0 || misused.size > 0) hasRemoved = true;
  }
  if (!hasRemoved) return [];
  return parts.has(EMPTY_PICTURE_NAME) ? ['linked-pictures', 'live-content'] : ['live-content'];
}

/** Takes parts out of the package together with the elements that use them. Answers whether there were any. */
export function removeUsedParts(
  parts: PackageParts,
  isOfKind: (relationship: Relationship) => boolean,
): boolean {
  let count = 0;
  for (const holder of [...parts.values()]) {
    const related = isRelationshipPart(holder.name) ? readRelationships(holder).filter(isOfKind) : [];
    removeUses(parts, holder, related);
    count += related.length;
  }
  if (count > 0) removeRelatedParts(parts, isOfKind);
  return count > 0;
}

/** Answers the ids that something else than a link used. */
function removeUses(parts: PackageParts, holder: PackagePart, list: readonly Relationship[]): Set<string> {
  const owner = list.length > 0 ? parts.get(ownerName(holder.name)) : undefined;
  return owner ? new Removal(parts, owner, holder).remove(list) : new Set();
}

/** Takes out of one part the elements that use such relationships. */
class Removal {
  readonly #parts: PackageParts;
  readonly #owner: PackagePart;
  readonly #holder: PackagePart;
  #emptyPicture: string | undefined;

  constructor(parts: PackageParts, owner: PackagePart, holder: PackagePart) {
    this.#parts = parts;
    this.#owner = owner;
    this.#holder = holder;
  }

  remove(suspects: readonly Relationship[]): Set<string> {
    const types = new Map(suspects.map(({ id, type }) => [id, type]));
    const uses: { element: XmlElement; name: string }[] = [];
    const ids = new Set<string>();
    visitElements(this.#tree(), (element) => {
      for (const name in element.attributes) {
        const id = element.attributes[name];
        const type = name.includes(':') && !name.startsWith('w:') ? types.get(id) : undefined;
        if (type === undefined) continue;
        if (type === 'hyperlink' && LINKS.has(localName(element.tag))) continue;
        uses.push({ element, name });
        ids.add(id);
      }
    });
    for (const { element, name } of uses) this.#removeUse(element, name);
    if (uses.length > 0) this.#owner.isTreeChanged = true;
    return ids;
  }

  #tree(): XmlElement {
    try {
      return treeOf(this.#owner).root;
    } catch (error) {
      // A picture or an old object can have such relationships too.
      if (codeOf(error) === undefined) throw error;
      return { name: '', tag: '', attributes: {}, children: [], parent: null };
    }
  }

  #removeUse(element: XmlElement, name: string): void {
    const { tag, attributes } = element;
    const prefix = name.slice(0, name.indexOf(':') + 1);
    if (tag === 'a:blip' || tag === 'v:imagedata') {
      delete attributes[name];
      const own = `${prefix}${tag === 'a:blip' ? 'embed' : 'id'}`;
      // A linked picture mostly has a copy in the file.
      attributes[own] ??= this.#pictureId();
    } else if (PLACES.has(tag)) delete attributes[name];
    else if (tag === 'svgBlip') replaceElement(element.parent ?? element);
    else if (tag === 'w:sourceFileName') replaceElement(outermost(element, 'w:frameset'));
    else {
      const around = element.parent;
      replaceElement(element);
      if (around?.tag === 'w:object') showAsPicture(around);
      // Else the styles would be taken from the reader's own template.
      if (tag === 'w:attachedTemplate')
        for (const child of [...(around?.children ?? [])])
          if (isElement(child) && child.tag === 'w:linkStyles') replaceElement(child);
    }
  }

  #pictureId(): string {
    if (this.#emptyPicture) return this.#emptyPicture;
    const { root } = treeOf(this.#holder);
    const ids = new Set(readRelationships(this.#holder).map(({ id }) => id));
    let number = 1;
    while (ids.has(`rIdEmpty${number}`)) number += 1;
    this.#emptyPicture = `rIdEmpty${number}`;
    root.children.push({
      name: root.name.replace(/\w+$/, 'Relationship'),
      tag: 'Relationship',
      attributes: { Id: this.#emptyPicture, Type: IMAGE_TYPE, Target: `/${EMPTY_PICTURE_NAME}` },
      children: [],
      parent: root,
    });
    this.#holder.isTreeChanged = true;
    addEmptyPicture(this.#parts, this.#owner.modified);
    return this.#emptyPicture;
  }
}

function outermost(element: XmlElement, tag: string): XmlElement {
  let found = element;
  for (let around = element.parent; around; around = around.parent) if (around.tag === tag) found = around;
  return found;
}

/** An object that can't be opened any more is the picture of it. */
function showAsPicture(object: XmlElement): void {
  const drawing = object.children.find((child) => isElement(child) && child.tag === 'w:drawing');
  if (drawing) {
    replaceElement(object, [drawing]);
    return;
  }
  object.name = object.name.replace(/\w+$/, 'pict');
  object.tag = 'w:pict';
  object.attributes = {};
}

function addEmptyPicture(parts: PackageParts, modified: Date): void {
  if (parts.has(EMPTY_PICTURE_NAME)) return;
  parts.set(EMPTY_PICTURE_NAME, {
    name: EMPTY_PICTURE_NAME,
    data: EMPTY_PICTURE,
    modified,
    isCompressed: true,
  });
  const contentTypes = parts.get('[Content_Types].xml');
  if (!contentTypes) return;
  const { root } = treeOf(contentTypes);
  root.children.push({
    name: root.name.replace(/\w+$/, 'Override'),
    tag: 'Override',
    attributes: { PartName: `/${EMPTY_PICTURE_NAME}`, ContentType: 'image/png' },
    children: [],
    parent: root,
  });
  contentTypes.isTreeChanged = true;
}
