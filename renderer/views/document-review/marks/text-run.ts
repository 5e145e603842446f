// One drawn text node with its place in the document text, cut into plain and marked pieces.
import { entityHighlightPalette } from '#renderer/review/components/entity-colors.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';

export interface Mark extends TextSpan {
  id: string;
  type: string;
  title?: string;
  /** "long": this side of the conflict carries the warning button. */
  conflict?: 'long' | 'short';
  /** Shown in place of the text. */
  replacement?: string;
  pseudonym?: boolean;
  /** It runs over several paragraphs, of which the first takes the whole replacement. */
  spansParagraphs?: boolean;
}

/** The runs of one story share out its stretch of the document text without gaps. */
export interface RunPlace extends TextSpan {
  /**
   * The offset of each character, where they don't simply count up from `start`. A blank, which the document text
   * may lack, stands half a step behind the character before it.
   */
  positions?: Float32Array;
  /** A selection stays within one story. */
  story: string;
}

interface Piece {
  from: number;
  to: number;
  /** The longest first. */
  marks: readonly Mark[];
  node: ChildNode;
  textNode: Text;
}

export class TextRun implements TextSpan {
  readonly start: number;
  readonly end: number;
  readonly story: string;
  readonly text: string;
  marks: Mark[] = [];
  readonly #positions?: Float32Array;
  /** The node as it was drawn. It comes back with the last mark's going. */
  readonly #whole: Piece;
  #pieces: Piece[];

  constructor(node: Text, { start, end, positions, story }: RunPlace) {
    this.start = start;
    this.end = end;
    this.story = story;
    this.text = node.data;
    this.#positions = positions;
    this.#whole = { from: 0, to: node.length, marks: [], node, textNode: node };
    this.#pieces = [this.#whole];
  }

  get textNodes(): Text[] {
    return this.#pieces.map(({ textNode }) => textNode);
  }

  positionOf(index: number): number {
    return this.#positions ? this.#positions[index] : this.start + index;
  }

  /** Where a text node of this run begins in its text. */
  indexOfNode(node: Text): number {
    return this.#pieces.find(({ textNode }) => textNode === node)?.from ?? 0;
  }

  charactersOf({ start, end }: TextSpan): [from: number, to: number] {
    const { length } = this.text;
    return [
      firstPassing(length, (index) => this.positionOf(index) >= start),
      firstPassing(length, (index) => this.positionOf(index) > end - 1),
    ];
  }

  rangeOf(span: TextSpan): StaticRange | undefined {
    const [from, to] = this.charactersOf(span);
    if (from >= to) return undefined;
    const pieces = this.#pieces;
    const first = pieces[firstPassing(pieces.length, (index) => pieces[index].to > from)];
    const last = pieces[firstPassing(pieces.length, (index) => pieces[index].to >= to)];
    return new StaticRange({
      startContainer: first.textNode,
      startOffset: isReplaced(first) ? 0 : from - first.from,
      endContainer: last.textNode,
      endOffset: isReplaced(last) ? last.textNode.length : to - last.from,
    });
  }

  elementsOf(mark: Mark): Element[] {
    return this.#pieces.flatMap(({ marks, node }) => {
      let element = node as Element;
      const depth = marks.indexOf(mark);
      for (let level = 0; level < depth; level++) element = element.firstElementChild!;
      return depth < 0 ? [] : [element];
    });
  }

  /** Brings the nodes in step with `marks`. Pieces that stay as they are keep their nodes. */
  paint(): void {
    if (this.marks.length === 0 && this.#pieces[0] === this.#whole) return;
    const old = new Map(this.#pieces.map((piece) => [piece.from, piece]));
    const pieces = this.#cut().map(({ from, to, marks }) => {
      const known = old.get(from);
      const isSame =
        known?.to === to &&
        known.marks.length === marks.length &&
        known.marks.every((mark, index) => mark === marks[index]);
      if (!isSame) return this.#makePiece(from, to, marks);
      old.delete(from);
      return known;
    });
    const last = this.#pieces[this.#pieces.length - 1].node;
    const parent = last.parentNode!;
    let next = last.nextSibling;
    for (const { node } of old.values()) node.remove();
    for (const { node } of pieces.toReversed()) {
      if (!node.parentNode) parent.insertBefore(node, next);
      next = node;
    }
    this.#pieces = pieces;
  }

  #cut(): Pick<Piece, 'from' | 'to' | 'marks'>[] {
    const covers = this.marks
      .map((mark) => ({ mark, characters: this.charactersOf(mark) }))
      .filter(({ characters: [from, to] }) => from < to)
      .sort((a, b) => a.characters[0] - b.characters[0]);
    const edges = new Set([0, this.text.length, ...covers.flatMap(({ characters }) => characters)]);
    const cuts = [...edges].sort((a, b) => a - b);
    let open: typeof covers = [];
    let next = 0;
    return cuts.slice(1).map((to, index) => {
      const from = cuts[index];
      open = open.filter(({ characters }) => characters[1] > from);
      while (covers[next]?.characters[0] === from) open.push(covers[next++]);
      const marks = open.map(({ mark }) => mark).sort((a, b) => b.end - b.start - (a.end - a.start));
      return { from, to, marks };
    });
  }

  #makePiece(from: number, to: number, marks: readonly Mark[]): Piece {
    const [outer] = marks;
    if (!outer && to - from === this.text.length) return this.#whole;
    const textNode = new Text(
      outer?.replacement === undefined ? this.text.slice(from, to) : shareOfReplacement(outer, this),
    );
    let node: ChildNode = textNode;
    for (const mark of marks.toReversed()) {
      const element = markElement(mark);
      element.append(node);
      if (mark.conflict === 'long' && this.positionOf(to - 1) === mark.end - 1) {
        element.append(warningButton(mark));
      }
      node = element;
    }
    return { from, to, marks, node, textNode };
  }
}

function isReplaced({ marks }: Piece): boolean {
  return marks[0]?.replacement !== undefined;
}

/** A pseudonym stands whole in the first run. Stars are shared out, so that each run keeps its format. */
function shareOfReplacement(mark: Mark, run: TextSpan): string {
  const replacement = mark.replacement ?? '';
  if (mark.pseudonym || mark.spansParagraphs) return run.start <= mark.start ? replacement : '';
  const characters = [...replacement];
  const cutAt = (offset: number) =>
    Math.max(0, Math.round(((offset - mark.start) / (mark.end - mark.start)) * characters.length));
  return characters.slice(cutAt(run.start), cutAt(run.end)).join('');
}

export function applyEntityHighlightColors(element: HTMLElement, entityType: string): void {
  const { type, background, border, foreground } = entityHighlightPalette(entityType);
  element.dataset.entityColor = type;
  element.style.cssText +=
    `--entity-highlight-bg:${background};--entity-highlight-border:${border};` +
    `--entity-highlight-foreground:${foreground}`;
}

const blankMarks = new Map<string, HTMLElement>();

/** A copy shares the parsed style of its type. */
function blankMark(type: string): HTMLElement {
  let blank = blankMarks.get(type);
  if (!blank) {
    blank = document.createElement('mark');
    applyEntityHighlightColors(blank, type);
    blankMarks.set(type, blank);
  }
  return blank.cloneNode() as HTMLElement;
}

function markElement({ id, type, title, start, end, conflict, replacement, pseudonym }: Mark): HTMLElement {
  const element = blankMark(type);
  if (replacement !== undefined) element.className = `preview-mask${pseudonym ? ' preview-pseudonym' : ''}`;
  else element.className = `highlight${conflict ? ' docx-conflict-overlay' : ''}`;
  element.setAttribute('data-id', id);
  element.setAttribute('data-occurrence-start', String(start));
  element.setAttribute('data-occurrence-end', String(end));
  if (title) element.title = title;
  return element;
}

function warningButton({ id }: Mark): HTMLElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'docx-conflict-warning';
  button.dataset.id = id;
  button.title = '敏感信息交叉/重叠';
  return button;
}
