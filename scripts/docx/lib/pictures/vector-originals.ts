// A picture made of lines and letters comes with a stand-in made of pixels. What is covered on the stand-in could
// still be read in the original.
import { relationshipId, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import {
  dropUnusedRelationships,
  readRelationships,
  relationshipPartName,
  targetPartName,
} from '../package/relationships.ts';

export interface VectorOriginal {
  part: PackagePart;
  standIn: PackagePart;
  /** Where it is shown. */
  owner: PackagePart;
  reference: XmlElement;
}

export function findVectorOriginals(parts: PackageParts): VectorOriginal[] {
  const originals: VectorOriginal[] = [];
  for (const owner of [...parts.values()]) {
    if (!owner.name.endsWith('.xml') || !owner.data.includes('svgBlip')) continue;
    const holder = relationshipPartName(owner.name);
    const relationships = readRelationships(parts.get(holder));
    const partOf = (element: XmlElement): PackagePart | undefined => {
      const target = relationships.find(({ id }) => id === relationshipId(element, 'embed'))?.target;
      return target === undefined ? undefined : parts.get(targetPartName(parts, holder, target));
    };
    visitElements(treeOf(owner).root, (blip) => {
      if (blip.tag !== 'a:blip') return;
      visitElements(blip, (reference) => {
        const part = reference.tag === 'svgBlip' ? partOf(reference) : undefined;
        const standIn = part && partOf(blip);
        if (standIn) originals.push({ part, standIn, owner, reference });
      });
    });
  }
  return originals;
}

/** The stand-in is shown in its place. */
export function dropVectorOriginal(parts: PackageParts, { owner, reference }: VectorOriginal): void {
  const extension = reference.parent;
  if (extension) replaceElement(extension);
  owner.isTreeChanged = true;
  const id = relationshipId(reference, 'embed');
  if (id) dropUnusedRelationships(parts, owner, new Set([id]));
}
