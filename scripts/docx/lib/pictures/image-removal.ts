import { localName } from '#main/base/xml/xml-reader.ts';
import { replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import {
  isRelationshipPart,
  readRelationships,
  removePart,
  removeRelationships,
} from '../package/relationships.ts';
import { logInfo } from '../progress.ts';

const FRAMES = new Set(['drawing', 'pict', 'object']);

/** The element that shows a picture: its nearest frame, or the bare reference where there is none. */
function frameOf(reference: XmlElement): XmlElement {
  for (let around = reference.parent; around; around = around.parent) {
    // A picture bullet without its picture is not allowed.
    if (FRAMES.has(localName(around.tag)))
      return around.parent?.tag === 'w:numPicBullet' ? around.parent : around;
  }
  return reference;
}

function removePictures(part: PackagePart): number {
  const frames = new Set<XmlElement>();
  visitElements(treeOf(part).root, (element) => {
    const local = localName(element.tag);
    if (local === 'blip' || local === 'imagedata') frames.add(frameOf(element));
    if (element.tag === 'w:lvlPicBulletId') frames.add(element);
  });
  for (const frame of frames) replaceElement(frame);
  if (frames.size > 0) part.isTreeChanged = true;
  return frames.size;
}

/** Removes every picture from the package: the elements that show it, its relationships and its bytes. */
export function stripAllPackageImages(parts: PackageParts): void {
  let nodes = 0;
  let removed = 0;
  for (const part of [...parts.values()]) {
    const name = part.name.toLowerCase();
    if (name.startsWith('word/media/') || name.startsWith('docprops/thumbnail.')) {
      removePart(parts, part.name);
      removed += 1;
    } else if (isRelationshipPart(name)) {
      const pictures = readRelationships(part).filter(({ fullType }) =>
        /(?:\/image|\/metadata\/thumbnail)$/i.test(fullType),
      );
      removeRelationships(part, pictures);
    } else if (name.endsWith('.xml') && /:(?:blip|imagedata)\b/.test(part.data.toString('latin1'))) {
      nodes += removePictures(part);
    }
  }
  logInfo(`Removed image package content: nodes=${nodes}, parts=${removed}`);
}
