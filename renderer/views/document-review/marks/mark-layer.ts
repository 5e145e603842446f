// Keeps the marks of a set of runs in step with a list, touching only the runs in which something changed.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { SpanIndex } from './span-index.ts';
import type { Mark, TextRun } from './text-run.ts';

/** The ids that bear a class, by the name of the class. */
export type Emphasis = Readonly<Record<string, ReadonlySet<string> | undefined>>;

export interface StorySpan extends TextSpan {
  story: string;
}

const COMPARED = ['start', 'end', 'type', 'title', 'conflict', 'replacement', 'pseudonym'] as const;

export class MarkLayer {
  #runs = new SpanIndex<TextRun>([]);
  readonly #runOfNode = new WeakMap<Node, TextRun>();
  #marks = new Map<string, Mark>();
  #emphasis: Emphasis = {};

  /** Runs that were there before stay as they are. */
  setRuns(runs: readonly TextRun[]): void {
    const known = new Set(this.#runs.items);
    const added = new SpanIndex(runs.filter((run) => !known.has(run)));
    this.#runs = new SpanIndex(runs);
    for (const mark of this.#marks.values()) {
      for (const run of added.overlapping(mark)) run.marks.push(mark);
    }
    for (const run of added.items) this.#paint(run);
  }

  setMarks(marks: readonly Mark[]): void {
    const before = this.#marks;
    const touched = new Set<TextRun>();
    this.#marks = new Map();
    for (const mark of marks) {
      const known = before.get(mark.id);
      if (known && (known === mark || COMPARED.every((field) => known[field] === mark[field]))) {
        this.#marks.set(mark.id, known);
        before.delete(mark.id);
        continue;
      }
      this.#marks.set(mark.id, mark);
      for (const run of this.#runs.overlapping(mark)) {
        run.marks.push(mark);
        touched.add(run);
      }
    }
    const gone = new Set(before.values());
    for (const mark of gone) for (const run of this.#runs.overlapping(mark)) touched.add(run);
    for (const run of touched) {
      run.marks = run.marks.filter((mark) => !gone.has(mark));
      this.#paint(run);
    }
  }

  setEmphasis(emphasis: Emphasis): void {
    const changed = new Set<string>();
    for (const [name, ids] of Object.entries(emphasis)) {
      const before = this.#emphasis[name];
      for (const id of ids ?? []) if (!before?.has(id)) changed.add(id);
      for (const id of before ?? []) if (!ids?.has(id)) changed.add(id);
    }
    this.#emphasis = emphasis;
    for (const id of changed) {
      const mark = this.#marks.get(id);
      if (mark) for (const run of this.#runs.overlapping(mark)) this.#emphasize(run, mark);
    }
  }

  /** In the order of the text; a header has one for each page. */
  *rangesOf(span: TextSpan): Generator<StaticRange> {
    for (const run of this.#runs.overlapping(span)) {
      const range = run.rangeOf(span);
      if (range) yield range;
    }
  }

  /** Of the first piece of the stretch. */
  rectOf(span: TextSpan): DOMRect | null {
    const [first] = this.rangesOf(span);
    if (!first?.startContainer.isConnected) return null;
    const range = new Range();
    range.setStart(first.startContainer, first.startOffset);
    range.setEnd(first.endContainer, first.endOffset);
    return range.getClientRects()[0] ?? first.startContainer.parentElement!.getBoundingClientRect();
  }

  /** The first offset of the stretch that is drawn below a height of the screen. */
  firstOffsetBelow(top: number, { start, end }: TextSpan): number {
    const isBelow = (index: number) => (this.rectOf({ start: start + index, end })?.bottom ?? Infinity) > top;
    return start + firstPassing(end - start, isBelow);
  }

  /** What a range covers of each story, without white space at the ends. */
  spansOfRange(range: Range): StorySpan[] {
    const spans = new Map<string, StorySpan>();
    for (const node of textNodesOf(range)) {
      const run = this.#runOfNode.get(node);
      if (!run) continue;
      const from = node === range.startContainer ? range.startOffset : 0;
      const chosen = node.data.slice(from, node === range.endContainer ? range.endOffset : undefined);
      if (!chosen.trim()) continue;
      const base = run.indexOfNode(node) + from;
      const start = Math.ceil(run.positionOf(base + chosen.length - chosen.trimStart().length));
      const end = Math.floor(run.positionOf(base + chosen.trimEnd().length - 1)) + 1;
      const known = spans.get(run.story) ?? { start, end };
      if (start < end) {
        const { story } = run;
        spans.set(story, { story, start: Math.min(start, known.start), end: Math.max(end, known.end) });
      }
    }
    return [...spans.values()];
  }

  #paint(run: TextRun): void {
    run.paint();
    for (const node of run.textNodes) this.#runOfNode.set(node, run);
    const sets = Object.values(this.#emphasis);
    for (const mark of run.marks) if (sets.some((ids) => ids?.has(mark.id))) this.#emphasize(run, mark);
  }

  #emphasize(run: TextRun, mark: Mark): void {
    for (const element of run.elementsOf(mark)) emphasize(element, mark.id, this.#emphasis);
  }
}

export function emphasize(element: Element, id: string, emphasis: Emphasis): void {
  for (const [name, ids] of Object.entries(emphasis)) element.classList.toggle(name, ids?.has(id) === true);
}

function* textNodesOf(range: Range): Generator<Text> {
  const walker = document.createTreeWalker(range.commonAncestorContainer, NodeFilter.SHOW_TEXT);
  walker.currentNode = range.startContainer.childNodes[range.startOffset] ?? range.startContainer;
  for (let node: Node | null = walker.currentNode; node; node = walker.nextNode()) {
    if (!(node instanceof Text)) continue;
    if (range.intersectsNode(node)) yield node;
    else if (range.comparePoint(node, 0) > 0) return;
  }
}
