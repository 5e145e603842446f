// What characters look like in the fonts of this system, against which those of a document are held.
import { CHINESE_TYPEFACES } from '#main/base/fallback-fonts.ts';
import { lazily } from '#main/base/lazily.ts';
import { foldConfusables } from '#main/canonical/pdf/source-pages.ts';
import {
  apartFrom,
  type CharacterDrawer,
  FONT_SIZE,
  likeness,
  meanOf,
  type Shape,
  shapesOf,
} from './shapes.ts';

export const LATIN = /^[A-Za-z\d]$/;
export const IDEOGRAPH = /^\p{Script=Han}$/u;
/** From the simplest to those of many strokes, so that their mean is that of any text. */
const USUAL =
  '一二人十口中山水日月木土王子女大小上下不在有我他这国和地以会可要出也时年得就那着过家学对生能而作方成者多天后面所定法行发动同工理体起看进种心前开样力外点长明公司合签章被请律赔偿嬴鼎藏曦';

/** The same character is hardly ever less like itself in another font, and two characters hardly ever more like each other. */
export const LEAST_LIKENESS = 0.5;
const SURE = 0.8;

const DIGITS = '0123456789';

/** O and o or 0, l and I: in some typeface they are the same. */
const areAlike = (text: string, other: string): boolean =>
  text === other || (LATIN.test(text) && foldConfusables(text) === foldConfusables(other));
/** In the order of their codes: a font whose table has slipped by one says so much. */
const NEIGHBOURS = [-2, -1, 1, 2];

const drawerOf = (families: string, text: string): CharacterDrawer => {
  return (context) => {
    context.font = `${FONT_SIZE}px ${families}`;
    context.fillText(text, 0, 0);
  };
};

export class Typeface {
  readonly #families: string;
  readonly #mean: Float32Array;
  readonly #known = new Map<string, Float32Array | undefined>();

  constructor(families: string) {
    this.#families = families;
    const usual = this.#shapesOf([...USUAL]).flatMap((shape) => (shape ? [shape.edges] : []));
    this.#mean = meanOf(usual);
  }

  #shapesOf(texts: readonly string[]): (Shape | undefined)[] {
    return shapesOf(texts.map((text) => drawerOf(this.#families, text)));
  }

  /** At once, which takes a fraction of the time. */
  learn(texts: Iterable<string>): void {
    const fresh = [...new Set(texts)].filter((text) => !this.#known.has(text));
    const shapes = this.#shapesOf(fresh);
    for (const [index, text] of fresh.entries()) {
      const edges = shapes[index]?.edges;
      this.#known.set(text, edges && apartFrom(this.#mean, edges));
    }
  }

  likeness({ edges }: Shape, text: string): number {
    if (!this.#known.has(text)) this.learn([text]);
    const known = this.#known.get(text);
    return known ? likeness(apartFrom(this.#mean, edges), known) : 0;
  }

  /** For what is said to be no letter. */
  showsDigit(shape: Shape): boolean {
    this.learn(DIGITS);
    return [...DIGITS].some((digit) => this.likeness(shape, digit) >= SURE);
  }

  /** Whether it looks like this text, and like no other that the document has. */
  confirms(shape: Shape, text: string): boolean {
    const own = this.likeness(shape, text);
    if (own >= SURE) return true;
    if (own < LEAST_LIKENESS) return false;
    if (IDEOGRAPH.test(text))
      this.learn(NEIGHBOURS.map((step) => String.fromCodePoint(text.codePointAt(0)! + step)));
    const apart = apartFrom(this.#mean, shape.edges);
    for (const [other, known] of this.#known) {
      if (known && likeness(apart, known) > own && !areAlike(text, other)) return false;
    }
    return true;
  }
}

/** In place of a font that it lacks, a system takes another one, or draws a box for every character. */
export const knownTypefaces = lazily((): Typeface[] => {
  const looks = new Set<string>();
  return CHINESE_TYPEFACES.flatMap((families) => {
    const [one, other] = shapesOf([...'国伟'].map((character) => drawerOf(families, character)));
    const look = String(one?.edges);
    if (looks.has(look) || look === String(other?.edges)) return [];
    looks.add(look);
    return [new Typeface(families)];
  });
});
