// Ties the drawn text of a Word file to the text that detection read. Both come from the same XML in the same order,
// so one walk does it; they differ in blanks and in the form of some signs, and rarely in a piece that one lacks.

import {
  buildCompactTextIndex,
  foldAnchorText,
  foldPunctuation,
} from '#renderer/review/model/entities/text/blank-text.ts';
import { LINE_MARKER } from '#renderer/review/model/entities/text/docx-line-region.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { groupBy } from '#shared/group-by.ts';
import { UNSEEN } from '#shared/unseen.ts';
import type { RunPlace } from '../marks/text-run.ts';

/** The text nodes of a paragraph up to its end or a line break. */
type DrawnLine = readonly { data: string }[];

export interface DrawnStory {
  /** "body", "header", "footer", "footnote" or "endnote". */
  region: string;
  /** The id of a note, or the part of a header: the same for its copy on each page. */
  key: string;
  lines: readonly DrawnLine[];
}

export interface TextLine extends TextSpan {
  /** Of a line behind the body, whose `start` then lies behind the marker: "页眉", "脚注" … */
  label?: string;
  noteId?: string;
}

export interface Alignment<Node> {
  places: Map<Node, RunPlace>;
  /** Lines of the document text of which something isn't drawn. Text in pictures is not among them. */
  undrawn: TextLine[];
  bodyEnd: number;
}

const LABEL_OF_REGION: Readonly<Record<string, string>> = {
  header: '页眉',
  footer: '页脚',
  footnote: '脚注',
  endnote: '尾注',
};
/** How many drawn lines are tried to find the two texts in step again. */
const LOOK_AHEAD = 200;
/** How far ahead a single text node is looked for, between lines that are in step. */
const NODE_REACH = 2000;

/** Beyond blanks and punctuation, detection unifies the dot in a name and shortens a row of dots. */
const evenOut = (text: string) => text.replace(/[\u30fb\u2027]/g, '·').replace(/[…⋯]/g, ' ');
export const foldForAlignment = (text: string): string => foldAnchorText(evenOut(text));
const UNCOUNTED = new RegExp(`[\\s${UNSEEN}…⋯]`);

export function readTextLines(text: string): TextLine[] {
  let start = 0;
  const lines: TextLine[] = text.split('\n').map(({ length }) => {
    const line = { start, end: start + length };
    start += length + 1;
    return line;
  });
  // From the end, since a paragraph of the body may begin like a marker.
  for (const line of lines.toReversed()) {
    const marker = LINE_MARKER.exec(text.slice(line.start, line.end));
    if (marker)
      Object.assign(line, { start: line.start + marker[0].length, label: marker[1], noteId: marker[2] });
    else if (line.end < text.length || line.end > line.start) break;
  }
  return lines.filter((line) => line.end > line.start);
}

/** Positions count in the compact text, which has no blanks. */
interface CompactLine extends TextSpan {
  line: TextLine;
  text: string;
}

export function alignStories<Node extends { data: string }>(
  documentText: string,
  stories: readonly (DrawnStory & { lines: readonly (readonly Node[])[] })[],
): Alignment<Node> {
  const aligner = new Aligner(documentText);
  const lines = readTextLines(documentText).map((line) => aligner.compactLine(line));
  const body = lines.filter(({ line }) => !line.label);
  const linesOfMarker = groupBy(lines, ({ line }) => `${line.label}${line.noteId ?? ''}`);
  const lineOfStory = new Map<string, CompactLine | undefined>();
  const taken = new Set<CompactLine | undefined>();

  for (const [index, { region, key, lines: drawn }] of stories.entries()) {
    if (region === 'body') {
      aligner.alignBody(drawn, body);
      continue;
    }
    const name = `${region}:${key}`;
    const nodes = drawn.flat();
    if (!lineOfStory.has(name)) {
      const label = LABEL_OF_REGION[region];
      const line = region.endsWith('note')
        ? linesOfMarker.get(label + key)?.[0]
        : mostAlike(
            (linesOfMarker.get(label) ?? []).filter((other) => !taken.has(other)),
            nodes,
          );
      lineOfStory.set(name, line);
      taken.add(line);
    }
    const line = lineOfStory.get(name);
    if (line) aligner.alignNodes(nodes, line, { story: `${name}:${index}`, end: line.line.start });
  }

  return {
    places: aligner.places as Map<Node, RunPlace>,
    undrawn: lines
      .filter((line) => line.line.label !== '图片OCR' && !aligner.isDrawn(line))
      .map(({ line }) => line),
    bodyEnd: body.at(-1)?.line.end ?? 0,
  };
}

function mostAlike(lines: readonly CompactLine[], nodes: DrawnLine): CompactLine | undefined {
  const pieces = nodes.map(({ data }) => foldForAlignment(data));
  const whole = pieces.join('');
  const sharedLength = ({ text }: CompactLine) =>
    pieces.reduce((sum, piece) => sum + (text.includes(piece) ? piece.length : 0), 0);
  return (
    lines.find(({ text }) => text === whole) ??
    lines
      .filter((line) => sharedLength(line) > whole.length / 2)
      .sort((a, b) => sharedLength(b) - sharedLength(a))[0]
  );
}

/** How far the runs of a story have shared out the document text. */
interface Progress {
  story: string;
  end: number;
}

class Aligner {
  readonly places = new Map<object, RunPlace>();
  readonly #compact: string;
  readonly #offsets: Uint32Array;
  readonly #drawn: Uint8Array;

  constructor(text: string) {
    const { normalized, normalizedToSource } = buildCompactTextIndex(evenOut(text));
    this.#compact = foldPunctuation(normalized);
    this.#offsets = normalizedToSource;
    this.#drawn = new Uint8Array(normalized.length);
  }

  compactLine(line: TextLine): CompactLine {
    const [start, end] = [line.start, line.end].map((offset) =>
      firstPassing(this.#offsets.length, (index) => this.#offsets[index] >= offset),
    );
    return { line, start, end, text: this.#compact.slice(start, end) };
  }

  isDrawn({ start, end }: TextSpan): boolean {
    return !this.#drawn.subarray(start, end).includes(0);
  }

  alignBody(drawn: readonly DrawnLine[], body: readonly CompactLine[]): void {
    const texts = drawn.map((nodes) => foldForAlignment(nodes.map(({ data }) => data).join('')));
    const linesOfText = groupBy(body, ({ text }) => text);
    const bodyEnd = body.at(-1)?.end ?? 0;
    const progress: Progress = { story: 'body', end: 0 };
    let cursor = 0;
    for (let index = 0; index < drawn.length; ) {
      if (this.#compact.startsWith(texts[index], cursor)) {
        const end = cursor + texts[index].length;
        this.alignNodes(drawn[index++], { start: cursor, end }, progress);
        cursor = end;
        continue;
      }
      const next = nextInStep(texts, index, cursor, linesOfText);
      const nodes = drawn.slice(index, next?.index ?? index + 1).flat();
      const reached = this.alignNodes(nodes, { start: cursor, end: next?.start ?? bodyEnd }, progress);
      cursor = next?.start ?? reached;
      index = next?.index ?? index + 1;
    }
  }

  /** Places each node that the stretch holds, in order. Answers the compact position behind the last. */
  alignNodes(nodes: DrawnLine, { start, end }: TextSpan, progress: Progress): number {
    let cursor = start;
    for (const node of nodes) {
      const folded = foldForAlignment(node.data);
      let at = cursor;
      if (cursor + folded.length > end || !this.#compact.startsWith(folded, cursor)) {
        // A single character is found almost anywhere.
        const ahead = this.#compact.slice(cursor, Math.min(end, cursor + folded.length + NODE_REACH));
        const skipped = folded.length > 1 ? ahead.indexOf(folded) : -1;
        if (skipped < 0) continue;
        at += skipped;
      }
      this.#place(node, at, progress);
      cursor = at + folded.length;
      this.#drawn.fill(1, at, cursor);
    }
    return cursor;
  }

  #place(node: { data: string }, at: number, progress: Progress): void {
    const positions = new Float32Array(node.data.length);
    const start = progress.end;
    let next = at;
    for (let index = 0; index < positions.length; index++) {
      if (UNCOUNTED.test(node.data[index])) positions[index] = progress.end - 0.5;
      else {
        positions[index] = this.#offsets[next++];
        progress.end = positions[index] + 1;
      }
    }
    this.places.set(node, { start, end: progress.end, positions, story: progress.story });
  }
}

/** The drawn line and its place from which both texts agree again, with the fewest characters passed over. */
function nextInStep(
  texts: readonly string[],
  from: number,
  cursor: number,
  linesOfText: ReadonlyMap<string, readonly CompactLine[]>,
): { index: number; start: number } | undefined {
  let best: { index: number; start: number; cost: number } | undefined;
  let passed = 0;
  for (let index = from; index < Math.min(texts.length, from + LOOK_AHEAD); index++) {
    if (best && passed >= best.cost) break;
    const lines = (texts[index] && linesOfText.get(texts[index])) || [];
    const line = lines[firstPassing(lines.length, (candidate) => lines[candidate].start >= cursor)];
    const cost = line ? passed + line.start - cursor : Infinity;
    if (cost < (best?.cost ?? Infinity)) best = { index, start: line.start, cost };
    passed += texts[index].length;
  }
  return best;
}
