// Websites put a small picture behind their text, again and again. What stands in it is read once, from a tile that is put
// together out of all on a page, since text lies over each of them. A large picture under the text is read
// once too, without that text.
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import { type ColourTest, decodeRgb, shareOfPixels } from '#main/visual/pixels.ts';
import { intersectionArea } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { IDENTITY_TRANSFORM, readTransform6 } from '#shared/pdf/page-geometry.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { RepeatedTile } from '#shared/pdf/repeated-tiles.ts';
import { boxOfItem } from '#shared/pdf/text-item-roles.ts';
import { greyRegionOf } from './grey-region.ts';

/** Text covers a place in fewer than half of them. */
const MOST_SAMPLES = 15;
/** A ring or a line may be read as one. */
const WORD = /[\p{L}\p{N}]{2}/u;
/** Those of a name may stand so far apart that each is read as a line. */
const CHINESE = /\p{Script=Han}/gu;
/** 裁判文书, 中国裁判文书网: the courts' website names itself on what is printed from it. */
const NAMES_WEBSITE = /^[中国人民法院裁判文书网]+$/;

/** Of a backdrop. On a scan there is print, which is darker. A pale pen or seal is too, and may be missed by who reads it. */
const FAINT = { darkest: 200, share: 0.0005 };
/** Of a pale seal, which the text of the first page may hide and that of the next one not. */
const isReddish: ColourTest = (red, green, blue) => red - Math.max(green, blue) > 20;
/** In pixels. The outermost may be filled only in part. */
const EDGE = 2;
/** In pixels, around what may be writing. */
const MARGIN = 40;
/** Characters that lie over it. A scan may have a page number of its own. */
const LEAST_TEXT = 50;

interface Picture extends Size {
  png: Uint8Array;
}

type DrawPage = (structure: PdfPageStructure, onlyOperator?: number) => Promise<PdfPageImage>;

/** Of one document. */
export class TileReader {
  /** By their keys. */
  readonly empty = new Set<string>();
  readonly #known = new Set<string>();
  readonly #pageImageOf: DrawPage;
  readonly #read: (picture: Picture) => Promise<PdfOcrLine[] | undefined>;

  constructor(pageImageOf: DrawPage, read: (picture: Picture) => Promise<PdfOcrLine[] | undefined>) {
    this.#pageImageOf = pageImageOf;
    this.#read = read;
  }

  /** Whether the page is to be analysed again, now that more of its tiles are known to be empty. */
  async read(structure: PdfPageStructure): Promise<boolean> {
    const before = this.empty.size;
    const isNew = ({ key }: { key?: string }) => key !== undefined && !this.#known.has(key);
    const tiles = structure.imagePlan?.unreadTiles?.filter(isNew) ?? [];
    if (tiles.length > 0) {
      const page = await this.#pageImageOf(structure);
      for (const tile of tiles)
        await this.#judge(tile.key, await tilePicture(page, tile, page.width / structure.width));
    }
    for (const backdrop of structure.imagePlan ? structure.backdrops.filter(isNew) : []) {
      if (lengthOfTextOn(structure, backdrop) < LEAST_TEXT) continue;
      const page = await this.#pageImageOf(structure, backdrop.operator);
      await this.#judge(backdrop.key!, await faintPicture(page));
    }
    return this.empty.size > before;
  }

  async #judge(key: string, picture: Picture | undefined): Promise<void> {
    this.#known.add(key);
    const lines = picture && (await this.#read(picture));
    const said = lines?.map(({ text }) => text).filter((text) => !NAMES_WEBSITE.test(text));
    if (!said || said.some((text) => WORD.test(text))) return;
    if (new Set(said.join('').match(CHINESE)).size < 2) this.empty.add(key);
  }
}

function lengthOfTextOn({ items, viewportTransform }: PdfPageStructure, area: Rect): number {
  const toViewport = readTransform6(viewportTransform) ?? IDENTITY_TRANSFORM;
  return items
    .filter((item) => item.role === 'body' && intersectionArea(boxOfItem(item, toViewport), area) > 0)
    .reduce((length, { str }) => length + str.trim().length, 0);
}

/** Nothing when it is too dark, or may show a seal. */
async function faintPicture(page: PdfPageImage): Promise<Picture | undefined> {
  if (page.lacksPicture) return undefined;
  const { data, ...size } = await decodeRgb(page.buffer);
  const raw = { ...size, channels: 3 } as const;
  const greys = await imageLibrary(data, { raw }).greyscale().raw().toBuffer();
  let dark = 0;
  for (let at = 0; at < greys.length; at++) if (greys[at] < FAINT.darkest) dark++;
  if (dark > FAINT.share * greys.length) return undefined;
  if (shareOfPixels({ data, ...size }, { x: 0, y: 0, ...size }, isReddish) > FAINT.share) return undefined;
  const { top, bottom } = rowsWithContent(greys, size);
  const part = { width: size.width, height: bottom - top };
  return { ...part, png: await sharpened(greys.subarray(top * size.width, bottom * size.width), part) };
}

/** Without the part above and below where all pixels are the same: to search it takes as long as to search writing. */
function rowsWithContent(greys: Uint8Array, { width, height }: Size): { top: number; bottom: number } {
  const isPlain = (row: number, paper: number) =>
    greys.subarray(row * width + EDGE, (row + 1) * width - EDGE).every((grey) => grey === paper);
  let [top, bottom] = [EDGE, height - EDGE];
  const [paperAbove, paperBelow] = [top, bottom - 1].map((row) => greys[row * width + EDGE]);
  while (top < bottom && isPlain(top, paperAbove)) top++;
  while (top < bottom && isPlain(bottom - 1, paperBelow)) bottom--;
  return { top: Math.max(0, top - MARGIN), bottom: Math.min(height, bottom + MARGIN) };
}

/**
 * A watermark is faint on purpose. The darkest and the palest hundredth become black and white, as the library's own way does,
 * which takes ten times as long.
 */
function sharpened(greys: Uint8Array, size: Size): Promise<Uint8Array> {
  const counts = new Uint32Array(256);
  for (let at = 0; at < greys.length; at++) counts[greys[at]]++;
  const hundredth = greys.length / 100;
  const black = outermost(counts, hundredth);
  const white = 255 - outermost(counts.toReversed(), hundredth);
  const shades = Uint8ClampedArray.from(counts, (_, grey) => ((grey - black) * 255) / (white - black));
  const written = white > black ? greys.map((grey) => shades[grey]) : greys;
  return imageLibrary(written, { raw: { ...size, channels: 1 } })
    .png()
    .toBuffer();
}

/** The first shade at which more pixels have been passed than are left out. */
function outermost(counts: Uint32Array, leftOut: number): number {
  let passed = 0;
  return counts.findIndex((count) => (passed += count) > leftOut);
}

/** Twice as wide and as high as the tile: wherever that begins, each word of it is whole in one place. */
async function tilePicture(page: PdfPageImage, tile: RepeatedTile, scale: number): Promise<Picture> {
  const whole = { left: 0, top: 0, width: page.width, height: page.height };
  const { greys } = await greyRegionOf(page.buffer, whole, scale);
  const starts = (from: number, extent: number, step: number) =>
    Array.from({ length: Math.floor(extent / step) }, (_, index) =>
      Math.round((from + index * step) * scale),
    );
  const rows = starts(tile.area.y, tile.area.height, tile.height);
  const corners = starts(tile.area.x, tile.area.width, tile.width).flatMap((x) =>
    rows.map((y) => y * page.width + x),
  );
  const every = Math.ceil(corners.length / MOST_SAMPLES);
  const samples = corners.filter((_, index) => index % every === 0);
  const [width, height] = [tile.width, tile.height].map((side) => Math.max(1, Math.floor(side * scale)));
  const size = { width: 2 * width, height: 2 * height };
  const picture = new Uint8Array(size.width * size.height);
  const values = new Uint8Array(samples.length);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      for (const [index, corner] of samples.entries()) values[index] = greys[corner + y * page.width + x];
      values.sort();
      const place = y * size.width + x;
      for (const copy of [0, width, height * size.width, height * size.width + width])
        picture[place + copy] = values[values.length >> 1];
    }
  }
  return { ...size, png: await sharpened(picture, size) };
}
