// The PDF library draws the outlines that it reads from embedded fonts. Some Chinese TrueType fonts, such as 標楷體, put
// their strokes in place only by instructions, which the canvas runs for them when it is given the font itself.
import { embeddedFamily } from '#main/base/fallback-fonts.ts';
import { getCanvasModule } from '#main/base/pictures/native-canvas.ts';

// Such fonts share 20 KB of instructions and more among their glyphs, other fonts a few KB.
const MIN_INSTRUCTION_BYTES = 16_384;

function needsInstructions(font: Buffer): boolean {
  const tables = font.subarray(12, 12 + 16 * font.readUInt16BE(4));
  const entry = tables.indexOf('fpgm');
  return entry >= 0 && tables.readUInt32BE(entry + 12) >= MIN_INSTRUCTION_BYTES;
}

/** What the library takes for the browser's `FontFace`. It draws the outlines of a font that does not load. */
export class InstructedFontFace {
  readonly loaded: Promise<void>;
  readonly #remove: () => void = () => undefined;

  constructor(family: string, data: Uint8Array) {
    const font = Buffer.from(data.buffer, data.byteOffset, data.byteLength);
    const { GlobalFonts } = getCanvasModule();
    const key = needsInstructions(font) ? GlobalFonts.register(font, embeddedFamily(family)) : null;
    if (key) this.#remove = () => void GlobalFonts.remove(key);
    this.loaded = key ? Promise.resolve() : Promise.reject(new Error('Drawn as outlines'));
  }

  remove(): void {
    this.#remove();
  }
}

/** Stands for the browser's document, of which the library uses only the set of fonts. */
export const fontOwner = {
  fonts: {
    add: () => undefined,
    delete: (face: InstructedFontFace) => face.remove(),
  },
};
