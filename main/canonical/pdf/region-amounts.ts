// Finds amounts in the text lines that touch a rectangle drawn by the user, and says how far each can be
// trusted. One without a reason can be added as it is; any other needs the user's word.

import { charBoxesBounds, holdsCentre } from '#shared/geometry/box-math.ts';
import type { Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import type { RegionAmountCandidate, RegionAmountReason } from '#shared/pdf/region-amount-candidate.ts';
import {
  charBoxFromRect,
  isRegionAmountText,
  normalizeRegionAmount,
  REGION_AMOUNT_PATTERN,
  regionOverlap,
  regionRectContains,
  sharedRegionShare,
  unionRegionRect,
  validRegionRect,
} from '#shared/pdf/region-amount-rules.ts';

export interface RegionTextLine {
  text: string;
  bbox: Rect;
  confidence: number;
  source: RegionAmountCandidate['source'];
  role?: string;
  charBoxes?: SourceCharBox[];
}

const MIN_CONFIDENCE = 0.9;
const SAME_PLACE = 0.65;
/**
 * In heights of the lower of the two lines. The negative minimum lets boxes overlap a little: at
 * height 12 the gap may run from -1.2 to 2.16.
 */
const JOIN_GAP = { min: -0.1, max: 0.18 };
const JOIN_TOP_DISTANCE = 0.15;
/**
 * In heights of the taller neighbour: at 12, a gap over 7.8 starts a new group.
 */
const WORD_GAP = 0.65;
const ROW_DISTANCE = 0.6;

// 2023年5月1日, 2023-05
const DATE = /[0-9０-９]{1,4}[-/年][0-9０-９]{1,2}(?:[-/月][0-9０-９]{1,2}日?)?/g;
const NUMBER_LABELS = ['账号', '帐号', '票据号', '发票号', '证件号', '流水号', '编号'];
// Beside one of these a number is part of something else: 12%, 30㎡, 3/4
const FOREIGN_NEIGHBOUR = /[0-9０-９A-Za-z/%％年月日㎡²]/;
const LONG_NUMBER = /^[0-9]{8,}$/;
const IDENTIFIER = /^[0-9]{15,}$/;

/**
 * One character with its box, or a whole line where the places of its characters aren't known. The
 * offsets count in the text of the group, and end is excluded.
 */
interface TextUnit {
  start: number;
  end: number;
  box: Rect;
}

/** A run of characters that stand together, with the place of each. */
interface CharacterGroup {
  text: string;
  units: TextUnit[];
}

/**
 * Lines are joined before the region is tested, so an amount with a piece outside is still read to
 * its end.
 */
export function detectRegionAmounts(lines: readonly RegionTextLine[], region: Rect): RegionAmountCandidate[] {
  const candidates = joinLines(lines)
    .filter(
      (line) =>
        regionOverlap(line.bbox, region) > 0 && line.role !== 'watermark' && line.role !== 'annotation',
    )
    .flatMap((line) => characterGroups(line).flatMap((group) => amountsIn(group, line, region)));
  return mergeRegionAmountCandidates(candidates);
}

/** OCR may split an amount after its thousands: neighbours on one row are read as one line. */
function joinLines(lines: readonly RegionTextLine[]): RegionTextLine[] {
  // Each line is compared with just the one before it, so pieces of one source must stand together
  // here. The order also puts crop before native, which decides what stays when merging meets two
  // equally good readings.
  const sorted = lines
    .filter((line) => validRegionRect(line.bbox))
    .sort(
      (a, b) =>
        Number(a.source > b.source) - Number(a.source < b.source) ||
        a.bbox.y - b.bbox.y ||
        a.bbox.x - b.bbox.x,
    );
  const joined: RegionTextLine[] = [];
  for (const line of sorted) {
    const open = joined.at(-1);
    if (open && continuesLine(open, line)) {
      // A new object, so the caller's line stays as it was. The lowest confidence counts for the
      // whole.
      joined[joined.length - 1] = {
        ...open,
        text: open.text + line.text,
        bbox: unionRegionRect([open.bbox, line.bbox]),
        confidence: Math.min(open.confidence, line.confidence),
        charBoxes: [...characterBoxes(open), ...characterBoxes(line)],
      };
    } else {
      joined.push(line);
    }
  }
  return joined;
}

function continuesLine(open: RegionTextLine, next: RegionTextLine): boolean {
  const height = Math.min(open.bbox.height, next.bbox.height);
  const gap = next.bbox.x - (open.bbox.x + open.bbox.width);
  return (
    open.source === next.source &&
    open.role === next.role &&
    gap >= JOIN_GAP.min * height &&
    gap <= JOIN_GAP.max * height &&
    Math.abs(next.bbox.y - open.bbox.y) <= JOIN_TOP_DISTANCE * height
  );
}

function characterBoxes(line: RegionTextLine): SourceCharBox[] {
  // Without boxes the whole text counts as one character, so the joined boxes still spell the
  // joined text, which characterGroups checks.
  return line.charBoxes?.length ? line.charBoxes : [charBoxFromRect(line.text, line.bbox)];
}

function characterGroups(line: RegionTextLine): CharacterGroup[] {
  const { text, charBoxes } = line;
  const whole = [{ text, units: [{ start: 0, end: text.length, box: line.bbox }] }];
  if (!charBoxes?.length) return whole;
  const spelt = charBoxes.map((box) => box.char).join('');
  // Boxes that spell another text can't say where an amount stands, so the line becomes one unit
  // with its own box.
  if (normalizeRegionAmount(spelt) !== normalizeRegionAmount(text)) return whole;

  const groups: CharacterGroup[] = [];
  let previous: Rect | undefined;
  for (const charBox of charBoxes) {
    const box = charBox.bbox?.length >= 4 ? charBoxesBounds([charBox]) : undefined;
    if (!box) return whole;
    // The character of a box without extent is left out of the group's text too, so text and
    // offsets stay in step.
    if (box.width <= 0 || box.height <= 0) continue;
    let group = groups.at(-1);
    if (!group || !previous || standsApart(previous, box)) {
      group = { text: '', units: [] };
      groups.push(group);
    }
    const start = group.text.length;
    group.text += charBox.char;
    group.units.push({ start, end: group.text.length, box });
    previous = box;
  }
  return groups;
}

function standsApart(previous: Rect, next: Rect): boolean {
  const height = Math.max(previous.height, next.height);
  const centreDistance = next.y + next.height / 2 - (previous.y + previous.height / 2);
  return (
    next.x - (previous.x + previous.width) > WORD_GAP * height ||
    Math.abs(centreDistance) > ROW_DISTANCE * height
  );
}

function amountsIn(group: CharacterGroup, line: RegionTextLine, region: Rect): RegionAmountCandidate[] {
  // 2023年5月 gives the range 0 to 6, so 2023 at 0 to 4 and 5 at 5 to 6 are both passed over below.
  const dates = [...group.text.matchAll(DATE)].map((date) => [date.index, date.index + date[0].length]);
  return [...group.text.matchAll(REGION_AMOUNT_PATTERN)].flatMap((match) => {
    const [text] = match;
    const start = match.index;
    const end = start + text.length;
    if (dates.some(([from, to]) => from < end && to > start)) return [];
    if (followsNumberLabel(group.text.slice(0, start))) return [];
    // US$1,234 begins with the name of its currency.
    const before = /^[¥￥$€]/.test(text) ? '' : group.text.slice(Math.max(0, start - 1), start);
    // One character on each side is enough: in 12% the sign after the number rules it out, while a
    // comma isn't in the class and does no harm.
    if (FOREIGN_NEIGHBOUR.test(before + group.text.slice(end, end + 1))) return [];

    const units = group.units.filter((unit) => unit.start < end && unit.end > start);
    if (units.length === 0) return [];
    const bbox = unionRegionRect(units.map((unit) => unit.box));
    if (regionOverlap(bbox, region) <= 0) return [];
    // In 合计100元 as a single unit, the match begins at 2 but the unit at 0. The box is then that of
    // the whole line, and the place is inexact.
    const precise = units[0].start === start && units[units.length - 1].end === end;
    const reason = precise ? reasonToAsk(text, bbox, line.confidence, region) : 'geometry';
    const { confidence, source } = line;
    return [{ key: '', text, bbox, confidence, source, precise, ...(reason && { reason }) }];
  });
}

/**
 * Blanks are trimmed on both sides of one colon, so a label followed by a colon and a blank is
 * still found at the end.
 */
function followsNumberLabel(before: string): boolean {
  const label = before
    .trimEnd()
    .replace(/[:：]$/, '')
    .trimEnd();
  return NUMBER_LABELS.some((name) => label.endsWith(name));
}

const isConfident = (confidence: number): boolean => confidence >= MIN_CONFIDENCE;

/**
 * Gives the first reason that applies, so an amount on the boundary may be of low confidence as
 * well; resolveRegionAmountCandidates looks at that again.
 */
function reasonToAsk(
  text: string,
  bbox: Rect,
  confidence: number,
  region: Rect,
): RegionAmountReason | undefined {
  if (!regionRectContains(region, bbox)) return 'boundary';
  if (!isRegionAmountText(text) || LONG_NUMBER.test(normalizeRegionAmount(text))) return 'format';
  return isConfident(confidence) ? undefined : 'confidence';
}

/** Settles what a second look at text, place and confidence can settle without the user. */
export function resolveRegionAmountCandidates(
  candidates: readonly RegionAmountCandidate[],
  region: Rect,
): RegionAmountCandidate[] {
  return candidates
    .filter(
      ({ text, reason, bbox }) =>
        !IDENTIFIER.test(normalizeRegionAmount(text)) && (reason !== 'boundary' || holdsCentre(region, bbox)),
    )
    .map((candidate) => {
      const { reason: oldReason, ...rest } = candidate;
      // An inexact place, or a text that doesn't pass as an amount, keeps its reason and is left
      // to the user.
      if (!candidate.precise || !isRegionAmountText(candidate.text)) return { ...candidate };
      const confident = isConfident(candidate.confidence);
      if (oldReason === 'boundary') return confident ? rest : { ...rest, reason: 'confidence' };
      // A text that passes as an amount got its format reason from its length, so 8 to 14 digits
      // are accepted once confidence reaches 0.9.
      return oldReason === 'format' && confident ? rest : { ...candidate };
    });
}

/** Keeps one candidate for each place; two exact readings that differ make a conflict. */
export function mergeRegionAmountCandidates(
  candidates: readonly RegionAmountCandidate[],
): RegionAmountCandidate[] {
  // The first at a place is the one that stays, so the best come first: without a reason before
  // with one, then exact before inexact. The sort is stable, so ties keep their order.
  const ordered = [...candidates].sort(
    (a, b) =>
      Number(a.reason !== undefined) - Number(b.reason !== undefined) ||
      Number(b.precise) - Number(a.precise),
  );
  const kept: RegionAmountCandidate[] = [];
  for (const candidate of ordered) {
    const same = kept.find((other) => sharedRegionShare(other.bbox, candidate.bbox) > SAME_PLACE);
    if (same) {
      if (normalizeRegionAmount(same.text) === normalizeRegionAmount(candidate.text)) continue;
      if (same.precise && candidate.precise) {
        same.reason = 'conflict';
        continue;
      }
    }
    // Two different texts are both kept where one of them has no exact place. The copy lets a
    // later conflict be noted without touching the input.
    kept.push({ ...candidate });
  }
  // Keys are numbered anew on each call, from the top down and then from the left, so they hold
  // for this result alone.
  return kept
    .sort((a, b) => a.bbox.y - b.bbox.y || a.bbox.x - b.bbox.x)
    .map((candidate, index) => ({ ...candidate, key: `amount-${index}` }));
}
