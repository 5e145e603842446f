// Word processors keep what was cropped off a picture, and show it again at a click: the other windows of a screenshot,
// the next entry of a register. No page has it, so nobody has reviewed it.

import { attribute, isElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { pictureFormatOf } from '#main/office/reading/pictures.ts';
import type { CroppedPicture } from '#shared/docx/masking-run.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import {
  isRelationshipPart,
  ownerName,
  readRelationships,
  targetPartName,
} from '../package/relationships.ts';
import { logWarning } from '../progress.ts';
import { findVectorOriginals } from './vector-originals.ts';

/** What is cut off on the left, above, on the right and below, in fractions. */
type Crop = readonly number[];
const WHOLE: Crop = [0, 0, 0, 0];
/** Programs round, and nobody reads a line of one pixel. */
const MIN_PIXELS = 2;

/** Paints over what no place shows. Answers what is left of each picture of which there was any. */
export async function clearCroppedParts(parts: PackageParts): Promise<CroppedPicture[]> {
  const pictures: CroppedPicture[] = [];
  for (const [part, crop] of smallestCrops(parts)) {
    if (crop.every((share) => share === 0)) continue;
    try {
      const cleared = await withoutCropped(part.data, crop);
      if (!cleared) continue;
      part.data = cleared.data;
      pictures.push({ path: part.name, ...cleared.shown });
    } catch (error) {
      logWarning(`Image ${part.name} keeps what was cropped off it: ${error}`);
    }
  }
  return pictures;
}

/** What one place cuts off, another one may show. */
function smallestCrops(parts: PackageParts): Map<PackagePart, Crop> {
  const crops = new Map<PackagePart, Crop>();
  const note = (part: PackagePart, crop: Crop): void => {
    const known = crops.get(part) ?? crop;
    crops.set(
      part,
      crop.map((share, side) => Math.min(share, known[side])),
    );
  };
  for (const holder of parts.values()) {
    if (!isRelationshipPart(holder.name)) continue;
    const pictures = new Map<string, PackagePart>();
    for (const { id, target, isExternal } of readRelationships(holder)) {
      const part = isExternal ? undefined : parts.get(targetPartName(parts, holder.name, target));
      if (part && pictureFormatOf(part.data)) pictures.set(id, part);
    }
    if (pictures.size === 0) continue;
    const root = rootOf(parts.get(ownerName(holder.name)));
    if (!root) for (const part of pictures.values()) note(part, WHOLE);
    else {
      visitElements(root, (element) => {
        for (const name in element.attributes) {
          const part = name.includes(':') ? pictures.get(element.attributes[name]) : undefined;
          if (part) note(part, cropOf(element));
        }
      });
    }
  }
  // The drawing behind such a picture can't be cut, and would still show everything.
  for (const { standIn } of findVectorOriginals(parts)) crops.delete(standIn);
  return crops;
}

/** Nothing of the package itself, of an old object, or of a damaged part. */
function rootOf(part: PackagePart | undefined): XmlElement | undefined {
  try {
    return part && treeOf(part).root;
  } catch {
    return undefined;
  }
}

/** Only of a picture is it known that it shows no more than this. A shape can be filled in many ways. */
function cropOf(reference: XmlElement): Crop {
  const { tag, parent } = reference;
  let shares: readonly number[] = WHOLE;
  if (tag === 'v:imagedata') {
    shares = ['left', 'top', 'right', 'bottom'].map((side) =>
      shareOf(attribute(reference, `crop${side}`), 1),
    );
  } else if (tag === 'a:blip' && parent?.tag === 'blipFill') {
    const siblings = parent.children.filter(isElement);
    const area = siblings.find((element) => element.tag === 'a:srcRect');
    const isStretched = siblings.some((element) => element.tag === 'a:stretch');
    if (area && isStretched) {
      shares = ['l', 't', 'r', 'b'].map((side) => shareOf(attribute(area, side), 100_000));
    }
  }
  const [left, top, right, bottom] = shares;
  return left + right < 1 && top + bottom < 1 ? shares : WHOLE;
}

/** "25000" or "25%", in older shapes "0.25" or "16384f". Below zero, the picture gets a margin. */
function shareOf(text = '', whole: number): number {
  const [, amount, unit] = /^(\d+(?:\.\d*)?|\.\d+)([%f]?)$/.exec(text.trim()) ?? [];
  if (!amount) return 0;
  return Number(amount) / ({ '%': 100, f: 65_536 }[unit] ?? whole);
}

/**
 * The edge of what is shown runs outward: programs that shrink a picture mix into its edge what lies beside it. Answers
 * nothing where there is nothing to clear.
 */
async function withoutCropped(data: Buffer, crop: Crop): Promise<{ data: Buffer; shown: Rect } | undefined> {
  const { default: sharp } = await import('sharp');
  const { width, height, pages = 1, space, isPalette } = await sharp(data).metadata();
  const [left, top, right, bottom] = crop.map((share, side) =>
    Math.floor(share * (side % 2 === 0 ? width : height)),
  );
  if (pages > 1 || Math.max(left, top, right, bottom) < MIN_PIXELS) return undefined;
  const size = { width: width - left - right, height: height - top - bottom };
  const cleared = await sharp(data, { failOn: 'error' })
    .extract({ left, top, ...size })
    .extend({ left, top, right, bottom, extendWith: 'copy' })
    .pipelineColourspace(space)
    .toColourspace(space)
    .keepMetadata()
    // In the format that it came in.
    .jpeg({ quality: 90, chromaSubsampling: '4:4:4', force: false })
    .png({ palette: isPalette, force: false })
    .tiff({ compression: 'lzw', force: false })
    .toBuffer();
  // Where a JPEG file tells its resolution first, some programs read it nowhere else. A longer head has a small copy of the
  // whole picture in it.
  const hasShortHead = data.toString('latin1', 4, 10) === '\0\x10JFIF';
  return {
    data: hasShortHead ? Buffer.concat([data.subarray(0, 20), cleared.subarray(2)]) : cleared,
    shown: { x: left, y: top, ...size },
  };
}
