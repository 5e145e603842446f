// A PDF often draws a line letter by letter. Pieces that continue one another become one block, which remembers
// where each of them stands.
import { bottomOf, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { compactText } from '#shared/pdf/compact-text.ts';
import type { AssembledMember, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { areWords, standApart } from './text-rows.ts';

/**
 * A cosine: unit vectors up to about 3.6 degrees apart count as one direction.
 */
const SAME_DIRECTION = 0.998;
/**
 * A share of the larger font height, while the centre shift below is a share of the smaller one.
 */
const MAX_HEIGHT_DIFFERENCE = 0.3;
const MAX_CENTRE_SHIFT = 0.55;
/**
 * In page units, not scaled by the font height.
 */
const MAX_OVERLAP = 0.5;
/** In font heights. */
const MAX_GAP = 3;
/**
 * A share of the gap under test, see joinedIfClose.
 */
const CLOSE = 0.75;

/**
 * Blocks outside a table cell give undefined, so two of them compare as equal.
 */
export function vectorCellKey({ vectorTableCell: cell }: Pick<PdfTextBlock, 'vectorTableCell'>) {
  return cell && `${cell.tableId}:${cell.rowIndex}:${cell.colIndex}`;
}

/**
 * Goes through the pieces once in drawing order and either extends the open line or closes it and
 * starts another. Fewer than two blocks come back as they are, without the fidelity check.
 */
export function assemblePdfTextLines(blocks: PdfTextBlock[]): PdfTextBlock[] {
  if (blocks.length < 2) return blocks;
  const lines: PdfTextBlock[] = [];
  const pieces = withLatePieces(blocks);
  let open = new OpenLine(pieces[0]);
  // The index counts from the second piece, so index + 2 is the piece after next; it is undefined
  // at the end.
  for (const [index, next] of pieces.slice(1).entries()) {
    if (isSameKind(open.first, next) && followsOn(open, next, pieces[index + 2])) open.add(next);
    else {
      lines.push(open.finish());
      open = new OpenLine(next);
    }
  }
  lines.push(open.finish());
  assertFidelity(pieces, lines);
  return lines;
}

/**
 * 禤 of 禤伟强: a character that the font of its line lacks may be drawn from another one once the line is done. It goes
 * where the line has left room for it.
 */
function withLatePieces(blocks: readonly PdfTextBlock[]): PdfTextBlock[] {
  // Without this step 厂长 and 伟强 would be joined across the hole that 禤 fills later, and 禤 would
  // then overlap their box.
  const ordered: PdfTextBlock[] = [];
  for (const block of blocks) {
    let place = ordered.length;
    while (place > 0 && standsBehind(ordered[place - 1], block)) place--;
    // A piece moves only when it lands between two others and shares a line with the one before
    // it. Otherwise it keeps its drawing order, so a page is not sorted as a whole.
    const fits = place > 0 && place < ordered.length && isOnLine(ordered[place - 1], block);
    if (fits) ordered.splice(place, 0, block);
    else ordered.push(block);
  }
  return ordered;
}

const isOnLine = (one: PdfTextBlock, other: PdfTextBlock): boolean =>
  Math.abs(centreYOf(one) - centreYOf(other)) <= MAX_CENTRE_SHIFT * Math.min(one.height, other.height);

/**
 * An overlap of up to one unit still counts as standing behind.
 */
const standsBehind = (one: PdfTextBlock, other: PdfTextBlock): boolean =>
  one.x >= rightOf(other) - 1 && isOnLine(one, other);

/** Keeps edges, not sizes: adding and subtracting widths would let the box drift from that of its members. */
class Bounds {
  /**
   * The infinities let the first box set all four edges.
   */
  #left = Number.POSITIVE_INFINITY;
  #top = Number.POSITIVE_INFINITY;
  #right = Number.NEGATIVE_INFINITY;
  #bottom = Number.NEGATIVE_INFINITY;

  add(boxes: readonly Rect[]): this {
    for (const box of boxes) {
      this.#left = Math.min(this.#left, box.x);
      this.#top = Math.min(this.#top, box.y);
      this.#right = Math.max(this.#right, rightOf(box));
      this.#bottom = Math.max(this.#bottom, bottomOf(box));
    }
    return this;
  }

  get box(): Rect {
    const [width, height] = [this.#right - this.#left, this.#bottom - this.#top];
    // Sizes are at least 1. The fidelity check uses this getter too, so very thin lines still
    // match.
    return { x: this.#left, y: this.#top, width: Math.max(1, width), height: Math.max(1, height) };
  }
}

class OpenLine {
  readonly first: PdfTextBlock;
  readonly #parts: PdfTextBlock[];
  readonly #bounds: Bounds;

  constructor(first: PdfTextBlock) {
    this.first = first;
    this.#parts = [first];
    this.#bounds = new Bounds().add(membersOf(first));
  }

  get box(): Rect {
    // A lone piece keeps its own box, even where its members would give another; assertFidelity
    // finds such a difference.
    return this.#parts.length === 1 ? this.first : this.#bounds.box;
  }

  /** The last two pieces, of which a spread name may have one for each character. */
  get end(): PdfTextBlock[] {
    return this.#parts.slice(-2);
  }

  add(block: PdfTextBlock): void {
    this.#parts.push(block);
    this.#bounds.add(membersOf(block));
  }

  /**
   * A lone piece is returned as the same object with its offsets intact. A joined line takes the
   * first piece's remaining fields, then overrides the box, text and members.
   */
  finish(): PdfTextBlock {
    if (this.#parts.length === 1) return this.first;
    // These speak of the first piece's text alone.
    const {
      textStart: _start,
      textEnd: _end,
      sourceOffsetMap: _map,
      advances: _advances,
      ...common
    } = this.first;
    return {
      ...common,
      ...this.box,
      ...(common.descent && { descent: Math.max(...this.#parts.map(({ descent = 0 }) => descent)) }),
      slant: Math.max(...this.#parts.map(({ slant = 0 }) => slant)),
      text: joinedText(this.#parts),
      assembledItemCount: this.#parts.reduce((count, part) => count + (part.assembledItemCount ?? 1), 0),
      assembledMembers: this.#parts.flatMap(membersOf),
    };
  }
}

function membersOf({
  assembledMembers,
  text,
  x,
  y,
  width,
  height,
  advances,
}: PdfTextBlock): AssembledMember[] {
  // A piece that was assembled earlier hands on its members, so the list stays flat and a second
  // pass loses no letter positions.
  return assembledMembers?.length
    ? assembledMembers
    : [{ text, x, y, width, height, ...(advances && { advances }) }];
}

const joinedText = (pieces: readonly { text: string }[]): string => pieces.map(({ text }) => text).join('');

function isPlainBody({ sourceRole = 'body', sourceCharBoxes, sourceGroup }: PdfTextBlock): boolean {
  // Group 0 is a group too, hence the test against undefined instead of a truth test.
  return sourceRole === 'body' && !sourceCharBoxes?.length && sourceGroup === undefined;
}

/**
 * The open line is represented by its first piece. Only b is asked for startsCell, because a piece
 * that starts a cell may be continued but may not continue another. A missing direction matches
 * any other.
 */
function isSameKind(a: PdfTextBlock, b: PdfTextBlock): boolean {
  const [first, second] = [a.sourceDirection, b.sourceDirection];
  return (
    a.pageNumber === b.pageNumber &&
    !b.startsCell &&
    isPlainBody(a) &&
    isPlainBody(b) &&
    (a.qualitySource ?? 'native_text') === (b.qualitySource ?? 'native_text') &&
    vectorCellKey(a) === vectorCellKey(b) &&
    a.fontName === b.fontName &&
    (!first || !second || first[0] * second[0] + first[1] * second[1] >= SAME_DIRECTION)
  );
}

function fontHeightOf({ fontHeight = 0 }: PdfTextBlock, { height }: Rect): number {
  // The final 1 keeps the height limits above zero for a box without height.
  return Number.isFinite(fontHeight) && fontHeight > 0 ? fontHeight : height || 1;
}

/** 姚　远　　连　战: what stands closer together than the two words in question is one of them. */
const joinedIfClose = (left: PdfTextBlock, right: PdfTextBlock, gap: number): boolean => {
  // With pieces 10.1 wide at 0, 20, 50 and 70, the gap before 连 is 19.9. 姚 and 远 are 9.9 apart,
  // less than 0.75 × 19.9 = 14.9, so they are compared as one word, and so are 连 and 战.
  const own = right.x - rightOf(left);
  return own >= -MAX_OVERLAP && own < CLOSE * gap && Math.abs(centreYOf(left) - centreYOf(right)) <= 2;
};

function followsOn({ first, end, box }: OpenLine, next: PdfTextBlock, afterNext?: PdfTextBlock): boolean {
  const heights = [fontHeightOf(first, box), fontHeightOf(next, next)];
  const [smaller, larger] = [Math.min(...heights), Math.max(...heights)];
  // Measured from the right edge of the whole open line, not from its last piece.
  const gap = next.x - rightOf(box);
  const [last, beforeLast] = end.toReversed();
  const left = beforeLast && joinedIfClose(beforeLast, last, gap) ? beforeLast.text + last.text : last.text;
  const right = afterNext && joinedIfClose(next, afterNext, gap) ? next.text + afterNext.text : next.text;
  // The wording can separate pieces that the geometry below would join, such as two numbers side
  // by side.
  if (standApart(last.text, next.text, gap, smaller) || areWords(left, right, gap, smaller)) return false;
  // For two heights of 10 the centres may differ by 5.5, and the gap may run from -0.5 to 30.
  // Small fonts get fixed minimums of 2 and 3.
  return (
    larger - smaller <= MAX_HEIGHT_DIFFERENCE * larger &&
    Math.abs(centreYOf(box) - centreYOf(next)) <= Math.max(2, MAX_CENTRE_SHIFT * smaller) &&
    gap >= -MAX_OVERLAP &&
    gap <= Math.max(3, MAX_GAP * smaller)
  );
}

/** Masks are placed by these boxes: a document is refused sooner than masked in the wrong places. */
function assertFidelity(blocks: readonly PdfTextBlock[], lines: readonly PdfTextBlock[]): void {
  // Compares against the reordered pieces, since moving a late character changes the text order on
  // purpose.
  if (compactText(joinedText(blocks)) !== compactText(joinedText(lines))) {
    throw new Error('行组装保真断言失败：组装改变了块序列的文本内容');
  }
  for (const line of lines) {
    const members = line.assembledMembers;
    if (!members?.length) continue;
    if (members.length !== (line.assembledItemCount ?? 1)) {
      throw new Error('成员几何保真断言失败：成员计数与 assembledItemCount 不一致');
    }
    if (joinedText(members) !== line.text) {
      throw new Error('成员几何保真断言失败：成员文本拼接与组装块文本不一致');
    }
    // Exact comparison works because the same minimums and maximums are taken over the same
    // members, so no rounding difference can arise.
    const { x, y, width, height } = new Bounds().add(members).box;
    if (x !== line.x || y !== line.y || width !== line.width || height !== line.height) {
      throw new Error('成员几何保真断言失败：成员几何并集与组装块 bbox 不一致');
    }
  }
}
