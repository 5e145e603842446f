// Word processors write the pictures of a converted file in the old VML form. The simple ones are rewritten, so that
// detection, preview and masking see one form.
import { turnTaker } from '#main/base/long-work.ts';
import { attributeOf, openDocxParts, openingTags, relationshipsOf, replaceElements } from './docx-parts.ts';

const OPEN_XML = 'http://schemas.openxmlformats.org';
/**
 * An inch has 914400 EMU and 72 points.
 */
const EMU_PER_POINT = 12_700;
/**
 * Used for each side by itself: a shape with a readable width but no height keeps its width and
 * gets this height.
 */
const DEFAULT_POINTS = { width: 432, height: 243 };
const POINTS_PER_UNIT: Record<string, number> = { pt: 1, in: 72, cm: 72 / 2.54, mm: 72 / 25.4, px: 72 / 96 };
const CROPS = { l: 'cropleft', t: 'croptop', r: 'cropright', b: 'cropbottom' };
const WHOLE_CROP = 100_000;
/**
 * What a crop is divided by to get a share of the picture: 6554f by 65536, 10% by 100, and a bare
 * .1 is a share already.
 */
const CROP_DIVISORS: Record<string, number> = { f: 65_536, '%': 100, '': 1 };

/** "3in", ".5 cm", "120" */
const LENGTH = /^(\d+(?:\.\d*)?|\.\d+)\s*(pt|in|cm|mm|px)?$/;
/** "6554f", "10%", ".1" */
const CROP = /^(\d+(?:\.\d*)?|\.\d+)([f%]?)$/;
/** "-90", "12.5deg" */
const ROTATION = /^(-?(?:\d+(?:\.\d*)?|\.\d+))(?:deg)?$/;
const TEXT_BOX_OR_GROUP = /<v:(?:textbox|group)[\s/>]/i;

/**
 * The shape and imageData are opening tags as text, from which further attributes are read later.
 * The names and values in style are in lower case.
 */
interface VmlPicture {
  relationshipId: string;
  shape: string;
  imageData: string;
  style: Map<string, string>;
}

/** Answers the very bytes that it was given when there is nothing to rewrite. */
export async function convertVmlPicturesToDrawing(
  docx: Uint8Array,
): Promise<{ buffer: Uint8Array; convertedInlineImages: number }> {
  const parts = openDocxParts(docx);
  const changed = new Map<string, string>();
  const letOthersIn = turnTaker();
  let convertedInlineImages = 0;
  for (const name of parts.stories) {
    await letOthersIn();
    // Relationship ids count only within their own part, so the set is built anew for each story.
    const imageIds = new Set(
      relationshipsOf(parts, name)
        .filter((tag) => attributeOf(tag, 'Type')?.toLowerCase().endsWith('/image'))
        .map((tag) => attributeOf(tag, 'Id')),
    );
    if (imageIds.size === 0) continue;
    const xml = parts.text(name);
    // New ids go on from the largest in this story. An id that is missing or no number counts as
    // 0.
    let drawingId = openingTags(xml, 'wp:docPr').reduce(
      (largest, tag) => Math.max(largest, Number(attributeOf(tag, 'id')) || 0),
      0,
    );
    const rewritten = replaceElements(xml, 'w:pict', (element) => {
      const picture = readSimplePicture(element);
      // An element returned as it came leaves the text unchanged, so a story without simple
      // pictures isn't marked as changed below.
      if (!picture || !imageIds.has(picture.relationshipId)) return element;
      convertedInlineImages += 1;
      return inlinePicture(picture, ++drawingId);
    });
    if (rewritten !== xml) changed.set(name, rewritten);
  }
  return { buffer: changed.size > 0 ? await parts.repack(changed) : docx, convertedInlineImages };
}

/** None for what an inline picture can't express: text boxes, groups, floating pictures, a crop outwards. */
function readSimplePicture(element: string): VmlPicture | undefined {
  const images = openingTags(element, 'v:imagedata');
  const shapes = openingTags(element, 'v:shape');
  if (TEXT_BOX_OR_GROUP.test(element) || images.length !== 1 || shapes.length !== 1) return undefined;
  const [imageData] = images;
  const [shape] = shapes;
  const relationshipId = attributeOf(imageData, 'r:id');
  const style = readStyle(attributeOf(shape, 'style') ?? '');
  // Without a position, or with another one such as static, the picture stands in the line of
  // text.
  const isFloating = ['absolute', 'relative'].includes(style.get('position') ?? '');
  const growsOutwards = Object.values(CROPS).some((side) => attributeOf(imageData, side)?.trim()[0] === '-');
  return !relationshipId || isFloating || growsOutwards
    ? undefined
    : { relationshipId, shape, imageData, style };
}

/**
 * Turns "width:3in; height : 2cm" into width → 3in and height → 2cm. The lower case matters, since
 * the patterns for lengths and rotations know only small letters.
 */
function readStyle(style: string): Map<string, string> {
  return new Map(
    style.split(';').map((property) => {
      const [name, value = ''] = property.toLowerCase().split(':');
      return [name.trim(), value.trim()];
    }),
  );
}

/**
 * For "2cm" the amount is 2 and the unit cm: 2 × 72 / 2.54 = 56.69 points, or 720000 EMU. A bare
 * "120" counts as points. A missing or unreadable length gives NaN, and that falls back to the
 * default just as 0 does. The result is at least 1.
 */
function emuOf({ style }: VmlPicture, side: 'width' | 'height'): number {
  const [, amount, unit = 'pt'] = LENGTH.exec(style.get(side) ?? '') ?? [];
  const points = Number(amount) * POINTS_PER_UNIT[unit] || DEFAULT_POINTS[side];
  return Math.max(1, Math.round(points * EMU_PER_POINT));
}

/**
 * Writes shares in thousandths of a percent: "10%" becomes 10000. Sides without a readable crop
 * are left out, more than the whole is capped at 100000, and with no side left there is no element
 * at all.
 */
function cropOf({ imageData }: VmlPicture): string {
  const sides = Object.entries(CROPS).flatMap(([side, name]) => {
    const crop = CROP.exec(attributeOf(imageData, name)?.trim().toLowerCase() ?? '');
    if (!crop) return [];
    const share = Number(crop[1]) / CROP_DIVISORS[crop[2]];
    return ` ${side}="${Math.min(WHOLE_CROP, Math.round(share * WHOLE_CROP))}"`;
  });
  return sides.length > 0 ? `<a:srcRect${sides.join('')}/>` : '';
}

/**
 * A flip in the style goes before the attribute of the shape. DrawingML counts angles in 60000ths
 * of a degree, so 90 becomes 5400000.
 */
function turnOf({ shape, style }: VmlPicture): string {
  const degrees = ROTATION.exec(style.get('rotation') ?? '')?.[1];
  const flips = (style.get('flip') ?? attributeOf(shape, 'flip') ?? '').toLowerCase().split(/[\s,]+/);
  return (
    (degrees ? ` rot="${Math.round(Number(degrees) * 60_000)}"` : '') +
    (flips.includes('x') ? ' flipH="1"' : '') +
    (flips.includes('y') ? ' flipV="1"' : '')
  );
}

function quoted(value: string): string {
  // The ampersand has to go first, or it would escape the references that the other replacements
  // put in.
  const escaped = value.replaceAll('&', '&amp;').replaceAll('"', '&quot;');
  return `"${escaped.replaceAll('<', '&lt;').replaceAll('>', '&gt;')}"`;
}

/**
 * The relationship id is taken over, so the image file and its relationship stay as they are. The
 * namespaces wp, a, pic and r are declared within the element, because the story's root may lack
 * them; only w has to be known there. The size appears twice, for the space in the line and for
 * the shape itself, and both must agree.
 */
function inlinePicture(picture: VmlPicture, drawingId: number): string {
  const name = quoted(attributeOf(picture.shape, 'id') || `图片 ${drawingId}`);
  const size = `cx="${emuOf(picture, 'width')}" cy="${emuOf(picture, 'height')}"`;
  const drawingMl = `xmlns:a="${OPEN_XML}/drawingml/2006/main"`;
  const pictureType = `${OPEN_XML}/drawingml/2006/picture`;
  return (
    `<w:drawing><wp:inline xmlns:wp="${OPEN_XML}/drawingml/2006/wordprocessingDrawing" distT="0" distB="0" distL="0" distR="0">` +
    `<wp:extent ${size}/><wp:effectExtent l="0" t="0" r="0" b="0"/><wp:docPr id="${drawingId}" name=${name}/>` +
    `<wp:cNvGraphicFramePr><a:graphicFrameLocks ${drawingMl} noChangeAspect="1"/></wp:cNvGraphicFramePr>` +
    `<a:graphic ${drawingMl}><a:graphicData uri="${pictureType}"><pic:pic xmlns:pic="${pictureType}">` +
    `<pic:nvPicPr><pic:cNvPr id="0" name=${name}/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill>` +
    `<a:blip xmlns:r="${OPEN_XML}/officeDocument/2006/relationships" r:embed=${quoted(picture.relationshipId)}/>` +
    `${cropOf(picture)}<a:stretch><a:fillRect/></a:stretch></pic:blipFill>` +
    `<pic:spPr><a:xfrm${turnOf(picture)}><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm>` +
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr>' +
    '</pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing>'
  );
}
