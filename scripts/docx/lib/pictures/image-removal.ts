import { localName } from '#main/base/xml/xml-reader.ts';
import { replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { removePart, removeRelatedParts } from '../package/relationships.ts';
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

/** Pictures, the originals of their effects, and films, which lie among them. */
const MEDIA_TYPE = /\/(?:image|thumbnail|hdphoto|media|video|audio)$/i;
/** Also what nothing refers to. */
const MEDIA_FILE = /^(?:word\/media\/|docprops\/thumbnail\.)/i;

/** Removes every picture from the package: the elements that show it, its relationships and its bytes. */
export function stripAllPackageImages(parts: PackageParts): void {
  const before = parts.size;
  let nodes = 0;
  for (const part of parts.values()) {
    if (/\.xml$/i.test(part.name) && /:(?:blip|imagedata)\b/.test(part.data.toString('latin1')))
      nodes += removePictures(part);
  }
  removeRelatedParts(parts, ({ fullType }) => MEDIA_TYPE.test(fullType));
  for (const name of [...parts.keys()]) if (MEDIA_FILE.test(name)) removePart(parts, name);
  logInfo(`Removed image package content: nodes=${nodes}, parts=${before - parts.size}`);
}
