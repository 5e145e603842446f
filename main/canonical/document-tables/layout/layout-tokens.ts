// Positioned pieces of text, as a PDF's text layer or OCR gives them, and the lines that they form on the page.

import { areTwoWords } from '#main/canonical/text-normalisation.ts';
import { bottomOf, centreYOf, unionRect, verticalOverlapRatio } from '#shared/geometry/box-math.ts';
import type { Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import type { AssembledMember, VectorTableCell } from '#shared/pdf/source-page.ts';
import { RunningMedian } from './running-median.ts';

export type LayoutSource = 'pdf-native' | 'pdf-ocr' | 'image';

export interface LayoutToken {
  /** Unique among the tokens of one call. */
  id: string;
  source: LayoutSource;
  /** Counted from 1. */
  pageNumber: number;
  text: string;
  /** In points of the page for native text, in pixels of the recognised image for OCR. */
  bbox: Rect;
  /** 0 to 1. */
  confidence: number;
  charBoxes?: readonly SourceCharBox[];
  /** Where the token stands in the text that detection scans. */
  globalTextStart?: number;
  globalTextEnd?: number;
  /** The cell of a table with ruled lines that holds the token. */
  vectorTableCell?: VectorTableCell;
  /** However close it stands to the token before it. */
  startsCell?: boolean;
  /** The pieces that the text layer joined into this token, in reading order. */
  assemblyMembers?: readonly AssembledMember[];
  /** The joined token that this one was a piece of. */
  ownerTokenId?: string;
}

/** Tokens beside each other on the page, from left to right. */
export interface PhysicalLine {
  tokens: LayoutToken[];
  centre: number;
  height: number;
  bbox: Rect;
}

export interface UnpackOptions {
  /** Brings the joined text of the members into the form of the token's text. */
  memberBaseline?: (text: string) => string;
}

// Centres this close count as one height when tokens are put in order.
const SAME_HEIGHT = 2;
const SAME_LINE_OVERLAP = 0.38;
const MIN_CENTRE_DISTANCE = 3;
const CENTRE_DISTANCE = 0.7;

/** White space runs become one space. */
export function collapsedText(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** The text of a cell. Where the page text parts its lines, there may have been a blank. */
export function joinedText(tokens: readonly LayoutToken[]): string {
  let joined = '';
  for (const [index, { text, globalTextStart }] of tokens.entries()) {
    const part = collapsedText(text);
    const end = tokens[index - 1]?.globalTextEnd;
    const isParted = end !== undefined && globalTextStart !== undefined && globalTextStart !== end;
    joined += isParted && areTwoWords(joined, part) ? ` ${part}` : part;
  }
  return joined;
}

/** Replaces joined tokens by their pieces: a table's columns show only where the text layer hasn't joined them. */
export function unpackAssemblyMemberTokens(
  tokens: readonly LayoutToken[],
  { memberBaseline = (text) => text }: UnpackOptions = {},
): LayoutToken[] {
  return tokens.flatMap((token) => {
    const { assemblyMembers, globalTextStart, globalTextEnd, charBoxes, ...shared } = token;
    if (!assemblyMembers?.length) return [token];
    const texts = sharedOut(
      token.text,
      assemblyMembers.map(({ text }) => memberBaseline(text)),
    );
    if (!texts && memberBaseline(assemblyMembers.map(({ text }) => text).join('')) !== token.text) {
      throw new Error(`行组装成员解包保真断言失败：成员文本拼接与块文本不一致（token=${token.id}）`);
    }
    let offset = globalTextStart ?? Number.NaN;
    let passed = 0;
    return assemblyMembers.map((member, index): LayoutToken => {
      const { x, y, width, height } = member;
      const text = texts?.[index] ?? member.text;
      const start = offset;
      offset += text.length;
      const first = passed;
      passed += [...text].length;
      return {
        ...shared,
        startsCell: shared.startsCell && index === 0,
        id: `${token.id}::member-${index}`,
        ownerTokenId: token.id,
        text,
        bbox: { x, y, width, height },
        ...(charBoxes && { charBoxes: charBoxes.slice(first, passed) }),
        ...(Number.isFinite(start) && { globalTextStart: start, globalTextEnd: offset }),
      };
    });
  });
}

/** The pieces as the text has them, from which blanks may have been cleaned; nothing when more differs. */
function sharedOut(text: string, pieces: readonly string[]): string[] | undefined {
  let at = 0;
  const parts = pieces.map((piece) => {
    const from = at;
    for (const char of piece) {
      if (text.startsWith(char, at)) at += char.length;
      else if (char.trim() !== '') return undefined;
    }
    return text.slice(from, at);
  });
  return at === text.length && parts.every((part) => part !== undefined) ? parts : undefined;
}

export function orderLayoutTokensByPhysicalLine(tokens: readonly LayoutToken[]): LayoutToken[] {
  return tokens.length < 2 ? [...tokens] : physicalLinesOf(tokens).flatMap((line) => line.tokens);
}

/** The lines of one page, from top to bottom. */
export function physicalLinesOf(tokens: readonly LayoutToken[]): PhysicalLine[] {
  const sorted = [...tokens].sort((a, b) => {
    const distance = centreYOf(a.bbox) - centreYOf(b.bbox);
    return Math.abs(distance) <= SAME_HEIGHT ? a.bbox.x - b.bbox.x : distance;
  });
  const tallest = tokens.reduce((height, { bbox }) => Math.max(height, bbox.height), 0);
  const reach = Math.max(MIN_CENTRE_DISTANCE, tallest) + SAME_HEIGHT;
  const lines: GrowingLine[] = [];
  // Tokens come from top to bottom, so lines out of reach of the tallest token take no more of them.
  let open: GrowingLine[] = [];
  for (const token of sorted) {
    const centre = centreYOf(token.bbox);
    open = open.filter((line) => Math.max(line.centre, bottomOf(line.bbox)) >= centre - reach);
    let nearest: GrowingLine | undefined;
    for (const line of open) {
      if (!line.accepts(token)) continue;
      if (!nearest || Math.abs(line.centre - centre) < Math.abs(nearest.centre - centre)) nearest = line;
    }
    if (nearest) {
      nearest.add(token);
    } else {
      const line = new GrowingLine(token);
      lines.push(line);
      open.push(line);
    }
  }
  for (const line of lines) line.tokens.sort((a, b) => a.bbox.x - b.bbox.x);
  return lines.sort((a, b) => a.centre - b.centre);
}

class GrowingLine implements PhysicalLine {
  readonly tokens: LayoutToken[] = [];
  bbox: Rect;
  centre = 0;
  height = 0;
  readonly #centres = new RunningMedian();
  readonly #heights = new RunningMedian();

  constructor(token: LayoutToken) {
    this.bbox = token.bbox;
    this.add(token);
  }

  accepts({ bbox }: LayoutToken): boolean {
    const distance = Math.abs(this.centre - centreYOf(bbox));
    const limit = Math.max(MIN_CENTRE_DISTANCE, CENTRE_DISTANCE * Math.min(this.height, bbox.height));
    return distance <= limit || verticalOverlapRatio(this.bbox, bbox) >= SAME_LINE_OVERLAP;
  }

  add(token: LayoutToken): void {
    this.tokens.push(token);
    this.bbox = unionRect(this.bbox, token.bbox);
    this.#centres.add(centreYOf(token.bbox));
    this.#heights.add(token.bbox.height);
    this.centre = this.#centres.value;
    this.height = this.#heights.value || this.bbox.height;
  }
}
