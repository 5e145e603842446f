// The second line of an address on a licence. Beside it stands the text of the other column, which is read in between, so
// that only its place tells where it belongs: under the address, and without a label of its own.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { estimatedBoxOf, preciseBoxesOf } from './line-boxes.ts';

/** 经营场所, 住　所, or only 所 where its halves were read apart */
const ADDRESS_LABEL = /(?:所|址|场)\s*[:：]?\s*$/;
const LONGEST_REST = 30;
/** 楼305室, 业贸易学院, but not 中国, which would then be masked everywhere */
const REST =
  /[\dA-Za-z].*[\dA-Za-z号楼室层栋幢]|[\u4e00-\u9fa5]{2,}[路街巷弄村镇乡区号楼室层栋幢座院园厦场店侧]/;
/** Breaks off in the middle of a word: its rest may also begin below the label. */
const WHOLE = /[\d号楼室层栋幢座房院园厦路街内侧）)]\s*$/;
const OTHER_TEXT = /[:：。；;，]|^(?:经营范围|成立日期|法定代表|注册|登记|电话|邮编)/;

// In heights of a line.
const MAX_GAP = 0.9;
const MIN_GAP = -0.4;
const SAME_EDGE = 1.2;
const SAME_ROW = 0.5;

const areInOneRow = (one: Rect, other: Rect): boolean =>
  Math.abs(one.y + one.height / 2 - other.y - other.height / 2) <
  SAME_ROW * Math.min(one.height, other.height);

/** 青禾路12号1单 and 青禾大院办公楼1, of which 单 and 楼1 alone are no part of an address yet: its line goes on below. */
const CUT_WORD = /^\p{Script=Han}{0,2}\d{0,4}\s*$/u;

function toLineEnd(address: PIIMatch, lines: readonly OcrTextLine[]): PIIMatch {
  const { start, end } = address.position;
  const last = lines.find(({ charOffsets: [from, to] }) => from < end && end < to);
  const tail = last?.text.slice(end - last.charOffsets[0]).trimEnd();
  if (!tail || !CUT_WORD.test(tail)) return address;
  const original = address.original + tail;
  return { ...address, original, position: { start, end: end + tail.length } };
}

/** Where the value of a labelled address begins, and where its label does. */
function fieldEdges(
  address: PIIMatch,
  lines: readonly OcrTextLine[],
): { label: number; value: number; last: OcrTextLine } | undefined {
  const { start, end } = address.position;
  const first = lines.find(({ charOffsets: [from, to] }) => from <= start && start < to);
  const last = lines.find(({ charOffsets: [from, to] }) => from < end && end <= to);
  if (!first || !last || !isValidRect(first.bbox) || !isValidRect(last.bbox)) return undefined;
  const [from] = first.charOffsets;
  if (last.text.slice(end - last.charOffsets[0]).trim()) return undefined;
  const span = { start: start - from, end: Math.min(end - from, first.text.length) };
  const value = (preciseBoxesOf(first, span)?.[0] ?? estimatedBoxOf(first, span)).x;
  const inside = first.text.slice(0, start - from);
  if (inside.trim()) return ADDRESS_LABEL.test(inside) ? { label: first.bbox.x, value, last } : undefined;
  const label = lines
    .filter(
      ({ bbox }) =>
        isValidRect(bbox) && areInOneRow(bbox, first.bbox) && rightOf(bbox) <= value + bbox.height / 2,
    )
    .sort((a, b) => rightOf(b.bbox) - rightOf(a.bbox))[0];
  return label && ADDRESS_LABEL.test(label.text) ? { label: label.bbox.x, value, last } : undefined;
}

function restBelow(above: OcrTextLine, value: number, label: number, lines: readonly OcrTextLine[]) {
  const { height } = above.bbox;
  const edges = WHOLE.test(above.text) ? [value] : [value, label];
  const rest = lines.find(({ text, bbox }) => {
    const gap = bbox.y - bottomOf(above.bbox);
    return (
      isValidRect(bbox) &&
      gap > MIN_GAP * height &&
      gap < MAX_GAP * height &&
      edges.some((edge) => Math.abs(bbox.x - edge) < SAME_EDGE * height) &&
      text.trim().length <= LONGEST_REST &&
      REST.test(text) &&
      !OTHER_TEXT.test(text.trim())
    );
  });
  const hasLabel =
    rest &&
    lines.some(
      ({ bbox }) =>
        isValidRect(bbox) && areInOneRow(bbox, rest.bbox) && bbox.x < rest.bbox.x && rightOf(bbox) > label,
    );
  return hasLabel ? undefined : rest;
}

/** The positions of the matches are in the text of the lines. */
export function withRestOfAddresses(matches: readonly PIIMatch[], lines: readonly OcrTextLine[]): PIIMatch[] {
  const rests: PIIMatch[] = [];
  const whole = matches.map((match) => {
    const address = match.type === 'address' ? toLineEnd(match, lines) : match;
    const edges = match.type === 'address' ? fieldEdges(address, lines) : undefined;
    let above = edges?.last;
    let isContinued = false;
    while (edges && above) {
      const rest: OcrTextLine | undefined = restBelow(above, edges.value, edges.label, lines);
      above = rest;
      if (!rest) break;
      isContinued = true;
      const [start, end] = rest.charOffsets;
      const known = [...matches, ...rests].filter(
        ({ position }) => position.start < end && position.end > start,
      );
      // 号3幢（青禾小区）, of which the estate was found by itself
      const until = Math.min(end, ...known.map(({ position }) => position.start)) - start;
      const original = rest.text.slice(0, Math.max(0, until)).replace(/[（(\s]+$/, '');
      if (!original) continue;
      const { confidence } = address;
      rests.push({
        type: 'address',
        original,
        position: { start, end: start + original.length },
        confidence,
        meta: { source: 'address_label_anchor' },
      });
    }
    return isContinued ? address : match;
  });
  return [...whole, ...rests];
}
