// Reads the one line inside a detected box, whichever way up it stands.
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { insertDroppedGaps } from './dropped-gaps.ts';
import { type DecodedLine, decodeLine, withPlainNumbers, worthOf } from './line-decoding.ts';
import { characterBoxes, type InkRun, inkProfile, inkRunsOf, insertDroppedSpaces } from './line-geometry.ts';
import type { OcrModels } from './models.ts';
import {
  cropQuad,
  inGreys,
  type Raster,
  redShare,
  sizeOfQuad,
  toModelInput,
  withMargin,
  withoutRed,
} from './raster.ts';
import { withoutRules } from './without-rules.ts';

const LINE_HEIGHT = 48;
const MIN_WIDTH = 320;
const MAX_WIDTH = 3200;
const MIN_SIDE = 4;
const MIN_CLASSIFIED_SIDE = 8;
const NORMALISATION = { mean: [0.5, 0.5, 0.5], std: [0.5, 0.5, 0.5] };
/** A box this much taller than wide holds a line on its side, or a single narrow character. */
const SIDEWAYS_RATIO = 1.5;
const SINGLE_CHARACTER_RATIO = 2.5;
/** Cut close, the mark behind a single character looks as large as one: 8。 is read as 80. */
const SHORT_RATIO = 2.5;
const MARGIN = 0.2;
/** A reading this sure needs no second one the other way up. */
const SURE = 0.9;
/** With a seal across it, a line is read less surely than this, and more of its box is red. */
const CLEAR = 0.99;
const STAMPED_SHARE = 0.02;
/** A single character more may be a speck of the seal. */
const FEWEST_LOST = 2;

/** Fewer characters may read as well on their head: 8。 as °8, and 69 as itself. */
const MIN_CHARACTERS = 6;
const MIN_IDEOGRAPHS = 2;
const IDEOGRAPH = /[\u3400-\u9fff]/;

export interface TurnedLine extends OcrLine {
  /** How many quarters the text is turned clockwise. */
  quarters: number;
  runs: InkRun[];
}

interface Reading extends DecodedLine {
  /** Begins at the corner where the text does. */
  quad: Point[];
  image: Raster;
  frameWidth: number;
}

export async function readLine(
  models: OcrModels,
  tile: Raster,
  box: Point[],
  withCharBoxes: boolean,
  /** Of the pixels that are looked at. */
  scale = 1,
): Promise<TurnedLine | undefined> {
  const { width, height } = sizeOfQuad(box);
  if (Math.min(width, height) < MIN_SIDE) return undefined;
  const readings: Reading[] = [];
  if (height < width * SINGLE_CHARACTER_RATIO) readings.push(await readEitherWayUp(models, tile, box, scale));
  if (height >= width * SIDEWAYS_RATIO)
    readings.push(await readEitherWayUp(models, tile, turned(box, 1), scale));
  const best = await withoutStamp(models, tile, readings.reduce(better));
  const { spans: read, confidence, quad, image, frameWidth } = best;
  const ink = { profile: inkProfile(image), height: image.height, frameWidth };
  const spans = insertDroppedGaps(insertDroppedSpaces(withPlainNumbers(read), ink), image, frameWidth);
  const text = spans.map(({ char }) => char).join('');
  if (!text.trim()) return undefined;
  return {
    quarters: box.indexOf(quad[0]),
    runs: inkRunsOf(spans, ink),
    text,
    confidence: Math.round(confidence * 10_000) / 10_000,
    bbox: box,
    ...(withCharBoxes && { charBoxes: characterBoxes(quad, spans, ink) }),
  };
}

function turned(quad: Point[], quarters: number): Point[] {
  return [...quad.slice(quarters), ...quad.slice(0, quarters)];
}

/** The first reading wins a close race, and any in which the second is too short to tell how it stands. */
function better(first: Reading, second: Reading): Reading {
  if (first.spans.length > 0 && !tellsHowItStands(second)) return first;
  return worth(second) > worth(first) * 1.05 ? second : first;
}

function worth({ confidence, spans }: Reading): number {
  return worthOf(confidence, spans.length);
}

function tellsHowItStands({ spans }: Reading): boolean {
  const ideographs = spans.filter(({ char }) => IDEOGRAPH.test(char));
  return spans.length >= MIN_CHARACTERS || ideographs.length >= MIN_IDEOGRAPHS;
}

/** In greys, the stamp over a firm's name is as dark as the name. */
async function withoutStamp(models: OcrModels, tile: Raster, reading: Reading): Promise<Reading> {
  if (tile.isGrey || reading.confidence >= CLEAR) return reading;
  const crop = cropQuad(tile, reading.quad);
  if (redShare(crop) < STAMPED_SHARE) return reading;
  const unstamped = await recognize(models, withoutRed(crop), reading.quad);
  const [whole, rest] = [reading, unstamped].map(({ spans }) => spans.map(({ char }) => char).join(''));
  // 法定代表人：王建国, of which the name itself is a red stamp
  if (whole.includes(rest) && whole.length >= rest.length + FEWEST_LOST) return reading;
  return worth(unstamped) > worth(reading) ? unstamped : reading;
}

/** The orientation model errs both ways and a line read on its head is lost, so it only says what to doubt. */
async function readEitherWayUp(
  models: OcrModels,
  tile: Raster,
  quad: Point[],
  scale: number,
): Promise<Reading> {
  const image = inGreys(cropQuad(tile, quad, scale));
  const upright = await recognize(models, image, quad);
  const fillsLine = upright.spans.length * 2 >= image.width / image.height;
  if (upright.confidence >= SURE && fillsLine && !(await looksUpsideDown(models, image))) return upright;
  const other = turned(quad, 2);
  return better(upright, await recognize(models, inGreys(cropQuad(tile, other, scale)), other));
}

async function looksUpsideDown({ classify }: OcrModels, image: Raster): Promise<boolean> {
  if (!classify || Math.min(image.width, image.height) < MIN_CLASSIFIED_SIDE) return false;
  const width = Math.min(MAX_WIDTH, Math.max(8, Math.trunc((image.width * LINE_HEIGHT) / image.height)));
  const size = { width, height: LINE_HEIGHT };
  try {
    const { data } = await classify(toModelInput(image, size, NORMALISATION), size);
    return data[1] > data[0];
  } catch {
    return false;
  }
}

async function recognize(models: OcrModels, crop: Raster, quad: Point[]): Promise<Reading> {
  const image = withoutRules(crop);
  const margin = image.width < SHORT_RATIO * image.height ? Math.round(MARGIN * image.height) : 0;
  const seen = margin > 0 ? withMargin(image, margin) : image;
  const width = Math.min(MAX_WIDTH, Math.ceil((LINE_HEIGHT * seen.width) / seen.height));
  const padded = Math.max(MIN_WIDTH, width);
  const input = toModelInput(seen, { width, height: LINE_HEIGHT }, NORMALISATION, padded);
  const { data, dims } = await models.recognize(input, { width: padded, height: LINE_HEIGHT });
  const [, frames, classes] = dims;
  const frameWidth = (Math.round(padded / frames) * seen.width) / width;
  const { spans, confidence } = decodeLine(data, classes, models.characters);
  const inImage = (frame: number) => frame - margin / frameWidth;
  return {
    spans: spans.map(({ char, first, last }) => ({ char, first: inImage(first), last: inImage(last) })),
    confidence,
    quad,
    image,
    frameWidth,
  };
}
