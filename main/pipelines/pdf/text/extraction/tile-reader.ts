// Websites put a small picture behind their text, again and again. What stands in it is read once, from a tile that is put
// together out of all on a page, since text lies over each of them.
import { imageLibrary } from '#main/base/image-library.ts';
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { RepeatedTile } from '#shared/pdf/repeated-tiles.ts';
import { greyRegionOf } from './grey-region.ts';

/** Text covers a place in fewer than half of them. */
const MOST_SAMPLES = 15;
/** A ring or a line may be read as one. */
const WORD = /[\p{L}\p{N}]{2}/u;
/** 裁判文书, 中国裁判文书网: the courts' website names itself on what is printed from it. */
const NAMES_WEBSITE = /^[中国人民法院裁判文书网]+$/;

interface Picture extends Size {
  png: Uint8Array;
}

/** Of one document. */
export class TileReader {
  /** By their keys. */
  readonly empty = new Set<string>();
  readonly #known = new Set<string>();
  readonly #pageImageOf: (structure: PdfPageStructure) => Promise<PdfPageImage>;
  readonly #read: (picture: Picture) => Promise<PdfOcrLine[] | undefined>;

  constructor(
    pageImageOf: (structure: PdfPageStructure) => Promise<PdfPageImage>,
    read: (picture: Picture) => Promise<PdfOcrLine[] | undefined>,
  ) {
    this.#pageImageOf = pageImageOf;
    this.#read = read;
  }

  /** Whether the page is to be analysed again, now that more of its tiles are known to be empty. */
  async read(structure: PdfPageStructure): Promise<boolean> {
    const tiles = structure.imagePlan?.unreadTiles?.filter(({ key }) => !this.#known.has(key)) ?? [];
    if (tiles.length === 0) return false;
    const page = await this.#pageImageOf(structure);
    const before = this.empty.size;
    for (const tile of tiles) {
      this.#known.add(tile.key);
      const lines = await this.#read(await tilePicture(page, tile, page.width / structure.width));
      if (lines?.every(({ text }) => !WORD.test(text) || NAMES_WEBSITE.test(text))) this.empty.add(tile.key);
    }
    return this.empty.size > before;
  }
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
  const raw = { ...size, channels: 1 as const };
  // A watermark is faint on purpose.
  return { ...size, png: await imageLibrary(picture, { raw }).normalise().png().toBuffer() };
}
