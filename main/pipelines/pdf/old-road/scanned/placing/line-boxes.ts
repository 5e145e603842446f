// The boxes of a finding's part in one recognised line, from the most exact geometry that the engine gave.
import { characterBoxesOf } from '#main/ocr/pages/match-location.ts';
import { type OcrItem, toOcrRect } from '#main/ocr/pages/ocr-items.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { rightOf, unionRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { isNameLike, isNumberType, toSearchForm } from './search-key.ts';
import { type BoxedText, findKeySpan, subBox } from './text-widths.ts';
import { bestWordFor, findKeyAcrossWordRows, type WordEntry, wordsInBand } from './word-search.ts';

/** A box that grows thicker than this many characters reaches into the lines beside it. */
const MAX_THICKNESS = 1.25;
/** Of a character, added after an estimate. */
const END_PAD = 0.3;
const WHOLE_LINE = 0.85;

export interface LineEntry extends BoxedText, TextSpan {
  item: OcrItem;
}

export interface PageWords {
  words: readonly WordEntry[];
  punctuationWeight: number;
}

/**
 * Boxes that follow the characters: one as a rule, more where the line wraps or is skewed. It also holds for a line
 * that runs down the page.
 */
export function exactBoxes({ item, rect }: LineEntry, local: TextSpan): Rect[] | undefined {
  const characters = characterBoxesOf(item, local);
  return characters && joinAlongLine(characters, rect.height > rect.width);
}

function joinAlongLine(characters: readonly Rect[], isVertical: boolean): Rect[] {
  const thickness = (box: Rect) => (isVertical ? box.width : box.height);
  const boxes: Rect[] = [];
  for (const character of characters) {
    const joined = boxes.length > 0 && unionRect(boxes[boxes.length - 1], character);
    if (joined && thickness(joined) <= MAX_THICKNESS * thickness(character)) boxes[boxes.length - 1] = joined;
    else boxes.push(character);
  }
  return boxes;
}

/** For a line without a box for each character: by its groups of characters, its words, or its width. */
export function estimatedBoxes(line: LineEntry, local: TextSpan, type: string, page: PageWords): Rect[] {
  const key = toSearchForm(line.text.slice(local.start, local.end));
  // Widths say nothing about a line that runs down the page.
  if (line.rect.height > line.rect.width) return [line.rect];
  const spread = subBox(line, local, page.punctuationWeight);
  const found = key && (charBoxSpan(line, key, type, local.start) ?? wordBox(line, key, type, spread, page));
  if (found) return found;
  const pad = (END_PAD * spread.width) / Math.max(1, key.length);
  return [{ ...spread, width: spread.width + pad }];
}

/** The boxes hold groups of characters, or spell the line with other blanks. */
function charBoxSpan(line: LineEntry, key: string, type: string, near: number): Rect[] | undefined {
  const characters = (line.item.charBoxes ?? []).flatMap(({ char, bbox }) => {
    const rect = toOcrRect(bbox);
    const units = char.replace(/\s/g, '').split('');
    if (!rect) return [];
    const width = rect.width / units.length;
    return units.map((unit, at) => ({ unit, group: char, rect: { ...rect, x: rect.x + at * width, width } }));
  });
  const before = line.text.slice(0, near).replace(/\s/g, '').length;
  const span = findKeySpan(characters.map(({ unit }) => unit).join(''), key, type, before);
  if (!span) return undefined;
  const found = characters.slice(span.start, span.end);
  const isCoarse = found.every(({ group }) => group === found[0].group && group.length > key.length + 2);
  const boxes = joinAlongLine(
    found.map(({ rect }) => rect),
    false,
  );
  const isTooWide =
    boxes[0].width > WHOLE_LINE * line.rect.width && key.length < WHOLE_LINE * toSearchForm(line.text).length;
  return isCoarse || isTooWide ? undefined : boxes;
}

function wordBox(
  line: LineEntry,
  key: string,
  type: string,
  spread: Rect,
  page: PageWords,
): Rect[] | undefined {
  // Only words about where the text stands: the same name may stand twice in one line.
  const slack = Math.max(spread.width / 2, line.rect.height);
  const words = wordsInBand(page.words, line.rect).filter(
    ({ rect }) => rightOf(rect) > spread.x - slack && rect.x < rightOf(spread) + slack,
  );
  const word = isNameLike(type) || isNumberType(type) ? bestWordFor(key, words) : undefined;
  const part = word && isNameLike(type) ? findKeySpan(word.text, key, type) : undefined;
  if (word) return [part ? subBox(word, part, page.punctuationWeight) : word.rect];
  const box = findKeyAcrossWordRows(key, words);
  return box && [box];
}
