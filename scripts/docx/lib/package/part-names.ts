// A picture that was dragged into a document can keep the name of its file: word/media/张三的签名.png

import { attribute, attributeName, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { findHits, type LiteralLookup } from '../literals/literal-lookup.ts';
import { type PackageParts, treeOf } from './package-parts.ts';
import {
  decodeTarget,
  isRelationshipPart,
  readRelationships,
  relationshipPartName,
  targetPartName,
} from './relationships.ts';

/** Names that word processors give: document.xml, image12.png, [Content_Types].xml */
const USUAL_NAME = /(?:^|\/)(?:\[Content_Types\]|[a-z_.]{0,40}\d{0,6})\.[a-z]{1,20}$/i;

/** A picture or an attachment that was named by hand: the name may be that of somebody whom no text mentions. */
const OWN_NAME = /^word\/(?:media|embeddings)\/.*(?:[^\x21-\x7e]|%)/;

/** Gives such parts, and those whose name tells an entity, another one, wherever the package refers to them. */
export function renameTellingParts(parts: PackageParts, lookup: LiteralLookup): void {
  const renamed = new Map<string, string>();
  for (const name of parts.keys()) {
    if (name.endsWith('/') || isRelationshipPart(name) || USUAL_NAME.test(name)) continue;
    if (!OWN_NAME.test(name) && findHits(lookup, decodeTarget(name)).length === 0) continue;
    const extension = /\.[a-z\d]{1,10}$/i.exec(name)?.[0] ?? '';
    const folder = name.slice(0, name.lastIndexOf('/') + 1);
    let number = renamed.size + 1;
    while (parts.has(`${folder}file${number}${extension}`)) number += 1;
    renamed.set(name, `${folder}file${number}${extension}`);
  }
  if (renamed.size === 0) return;
  redirect(parts, renamed);
  for (const [name, newName] of renamed) {
    move(parts, name, newName);
    move(parts, relationshipPartName(name), relationshipPartName(newName));
  }
}

function move(parts: PackageParts, name: string, newName: string): void {
  const part = parts.get(name);
  if (!part) return;
  parts.delete(name);
  parts.set(newName, { ...part, name: newName });
}

function redirect(parts: PackageParts, renamed: ReadonlyMap<string, string>): void {
  for (const holder of parts.values()) {
    if (!isRelationshipPart(holder.name)) continue;
    for (const { element, target, isExternal } of readRelationships(holder)) {
      const newName = isExternal ? undefined : renamed.get(targetPartName(parts, holder.name, target));
      if (!newName) continue;
      const folder = target.slice(0, Math.max(target.lastIndexOf('/'), target.lastIndexOf('\\')) + 1);
      element.attributes[attributeName(element, 'Target')!] =
        folder + newName.slice(newName.lastIndexOf('/') + 1);
      holder.isTreeChanged = true;
    }
  }
  const contentTypes = parts.get('[Content_Types].xml');
  if (!contentTypes) return;
  const overrides = treeOf(contentTypes).root.children.filter(
    (child): child is XmlElement => typeof child !== 'string' && attribute(child, 'PartName') !== undefined,
  );
  for (const override of overrides) {
    const newName = renamed.get(targetPartName(parts, '', attribute(override, 'PartName')!));
    if (!newName) continue;
    override.attributes.PartName = `/${newName}`;
    contentTypes.isTreeChanged = true;
  }
}
