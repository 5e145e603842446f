// A font tells by a table of its own which characters its glyphs stand for, and the table may be wrong for a few of them: a
// name is then searched for that no page shows. So each glyph is held against its character in the fonts of this system,
// once in a document. What isn't confirmed so has to be read.
import { createCanvas } from '#main/base/pictures/native-canvas.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import { median } from '#shared/numbers.ts';
import type { InkHeight } from '#shared/pdf/ink-reach.ts';
import type { PdfOperatorCodes } from '#shared/pdf/operator-list.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PdfStructureItem } from '#shared/pdf/text-item-roles.ts';
import type { PdfPage } from '../library/pdf-library.ts';
import { IDEOGRAPH, knownTypefaces, LATIN, LEAST_LIKENESS, type Typeface } from './known-characters.ts';
import { glyphsOf, type PageGlyph } from './page-glyphs.ts';
import { FONT_SIZE, type Shape, shapesOf } from './shapes.ts';

const LETTER = /[\p{L}\p{N}]/u;
/** What is said to be a bullet is worth reading when it has as many strokes as most characters. */
const COMPLEX = { density: 0.55, size: 0.6 };
/** Web pages hide their digits so. The codes of symbol fonts are left out: those are bullets and boxes. */
const NO_CHARACTER = /^(?![\uf000-\uf0ff])[\s\p{C}\ufffd]*$/u;
/** Of a digit. */
const MIN_SIZE = 0.2;
/** What recognition takes circles, boxes, ticks and lines for. */
const LIKE_SIGN = /^[0oO1lIxXvV口日田回囗一]$/;
/** How much less like its character a glyph may be than most of the others: 王 that is said to be 工 is less. */
const MAX_LAG = 0.18;
/** A page of running text has fewer different ones, and more could hardly be told apart in a sheet. */
const MAX_FRESH_GLYPHS = 1000;
/** Enough to tell which typeface a font is most like. */
const SAMPLE = 16;

/** Of a sheet, in pixels. */
const SHEET = { fontSize: 44, width: 64, height: 88, glyphsInRow: 16, margin: 16, baseline: 62 };

export interface GlyphInDoubt {
  id: string;
  /** What the file says. */
  text: string;
}

export interface GlyphReading extends GlyphInDoubt {
  read: string;
}

export interface GlyphSheet extends Size {
  png: Uint8Array;
  columnWidth: number;
  rowHeight: number;
  rows: GlyphInDoubt[][];
}

export interface GlyphReport {
  /** All on the page that the outlines leave in doubt. */
  inDoubt: string[];
  /** Those that no page had before, to be read. */
  sheet?: GlyphSheet;
  /** Reading the page takes less than comparing its glyphs. */
  hasTooMany?: boolean;
}

/** Of one document. */
export class GlyphCheck {
  readonly #shapes = new Map<string, Shape | undefined>();
  readonly #compared = new Set<string>();
  readonly #inDoubt = new Set<string>();
  readonly #typefaces = new Map<string, Typeface | undefined>();
  /** How much the ideographs of all fonts are like their characters in the typeface that each font is most like. */
  readonly #likenesses = new Map<Typeface, number[]>();

  /** The texts of a page, with the height of their glyphs. */
  async measure(
    page: PdfPage,
    ops: PdfOperatorCodes,
    structure: PdfPageStructure,
  ): Promise<PdfStructureItem[]> {
    const glyphs = await this.#lookAt(page, ops, structure);
    const heights = new Map<string, InkHeight>();
    for (const { id, fontId, text } of glyphs ?? []) {
      const height = this.#shapes.get(id)?.height;
      // A comma hangs lower, and nobody learns from it who is meant.
      if (height && LETTER.test(text)) heights.set(`${fontId}:${text}`, height);
    }
    return structure.items.map((item) => {
      const own = Array.from(
        item.str,
        (character) => heights.get(`${item.fontName}:${character}`) ?? [],
      ).flat();
      if (own.length === 0) return item;
      const [above, below] = [own.map((height) => height.above), own.map((height) => height.below)];
      return { ...item, ink: { above: Math.max(...above), below: Math.max(...below) } };
    });
  }

  /** Nothing for a page with too many that are new. */
  async #lookAt(
    page: PdfPage,
    ops: PdfOperatorCodes,
    { textFontIds, embeddedFontIds, drawnFontIds }: PdfPageStructure,
  ): Promise<PageGlyph[] | undefined> {
    const withGlyphs = [...embeddedFontIds, ...drawnFontIds];
    const fontIds = new Set(textFontIds.filter((id) => withGlyphs.includes(id)));
    const glyphs = await glyphsOf(page, ops, fontIds);
    const fresh = glyphs.filter(({ id }) => !this.#shapes.has(id));
    if (fresh.length > MAX_FRESH_GLYPHS) return undefined;
    const shapes = shapesOf(
      fresh.map(
        ({ draw }) =>
          (context) =>
            draw(context, FONT_SIZE),
      ),
    );
    for (const [index, { id }] of fresh.entries()) this.#shapes.set(id, shapes[index]);
    return glyphs;
  }

  async check(page: PdfPage, ops: PdfOperatorCodes, structure: PdfPageStructure): Promise<GlyphReport> {
    const glyphs = await this.#lookAt(page, ops, structure);
    if (!glyphs) return { inDoubt: [], hasTooMany: true };
    const fresh = glyphs.filter(({ id }) => !this.#compared.has(id));
    for (const { id } of fresh) this.#compared.add(id);
    const fonts = groupBy(fresh, ({ fontId }) => fontId);
    for (const [fontId, ofFont] of fonts) this.#compare(fontId, ofFont);
    const unlike = [...fonts].flatMap(([fontId, ofFont]) => this.#unconfirmed(fontId, ofFont));
    for (const { id } of unlike) this.#inDoubt.add(id);
    return {
      inDoubt: glyphs.flatMap(({ id }) => (this.#inDoubt.has(id) ? [id] : [])),
      ...(unlike.length > 0 && { sheet: await drawSheet(unlike) }),
    };
  }

  /** Whether a glyph looks more like what was read than like what the file says. */
  confirmsReading({ id, text, read }: GlyphReading): boolean {
    const shape = this.#shapes.get(id);
    const typefaces = knownTypefaces();
    if (!shape || typefaces.length === 0) return true;
    const likest = (wanted: string) =>
      Math.max(...typefaces.map((typeface) => typeface.likeness(shape, wanted)));
    if (!LETTER.test(text) && LIKE_SIGN.test(read)) return false;
    // Recognition, too, takes a single slanted letter for another one, and a sign for a letter.
    const isEasilyMisread = LATIN.test(text) || !LETTER.test(text);
    return likest(read) > Math.max(likest(text), isEasilyMisread ? LEAST_LIKENESS : 0);
  }

  #compare(fontId: string, glyphs: readonly PageGlyph[]): void {
    if (!this.#typefaces.has(fontId))
      this.#typefaces.set(fontId, this.#nearestTypeface(glyphs.slice(0, SAMPLE)));
    const typeface = this.#typefaces.get(fontId);
    if (!typeface) return;
    typeface.learn(glyphs.map(({ text }) => text));
    const likenesses = this.#likenesses.get(typeface) ?? [];
    for (const { id, text } of glyphs) {
      const shape = this.#shapes.get(id);
      if (shape && IDEOGRAPH.test(text)) likenesses.push(typeface.likeness(shape, text));
    }
    this.#likenesses.set(typeface, likenesses);
  }

  #unconfirmed(fontId: string, glyphs: readonly PageGlyph[]): PageGlyph[] {
    const typeface = this.#typefaces.get(fontId);
    const usual = (typeface && median(this.#likenesses.get(typeface)!)) ?? 0;
    return glyphs.filter(({ id, text }) => {
      const shape = this.#shapes.get(id);
      const lagsBehind =
        shape && IDEOGRAPH.test(text) && (typeface?.likeness(shape, text) ?? 0) < usual - MAX_LAG;
      if (!shape || (typeface?.confirms(shape, text) && !lagsBehind)) return false;
      if (LETTER.test(text) || (NO_CHARACTER.test(text) && shape.size >= MIN_SIZE)) return true;
      return typeface?.showsDigit(shape) || (shape.density >= COMPLEX.density && shape.size >= COMPLEX.size);
    });
  }

  #nearestTypeface(sample: readonly PageGlyph[]): Typeface | undefined {
    const likenessTo = (typeface: Typeface) => {
      typeface.learn(sample.map(({ text }) => text));
      const each = sample.map(({ id, text }) => {
        const shape = this.#shapes.get(id);
        return shape ? typeface.likeness(shape, text) : 0;
      });
      return each.reduce((sum, own) => sum + own, 0);
    };
    const all = knownTypefaces().map((typeface) => ({ typeface, sum: likenessTo(typeface) }));
    return all.sort((a, b) => b.sum - a.sum)[0]?.typeface;
  }
}

/** Set apart, so that no character is taken for a part of the next one. */
async function drawSheet(glyphs: readonly PageGlyph[]): Promise<GlyphSheet> {
  const { fontSize, width, height, glyphsInRow, margin, baseline } = SHEET;
  const rows: PageGlyph[][] = [];
  for (let from = 0; from < glyphs.length; from += glyphsInRow)
    rows.push(glyphs.slice(from, from + glyphsInRow));
  const size = { width: width * (glyphsInRow + 1), height: height * rows.length };
  const canvas = createCanvas(size.width, size.height);
  const context = canvas.getContext('2d');
  context.fillStyle = '#ffffff';
  context.fillRect(0, 0, size.width, size.height);
  context.fillStyle = '#000000';
  for (const [row, ofRow] of rows.entries()) {
    for (const [column, { draw }] of ofRow.entries()) {
      context.save();
      context.translate(column * width + margin, row * height + baseline);
      draw(context, fontSize);
      context.restore();
    }
  }
  return {
    ...size,
    png: await canvas.encode('png'),
    columnWidth: width,
    rowHeight: height,
    rows: rows.map((ofRow) => ofRow.map(({ id, text }) => ({ id, text }))),
  };
}
