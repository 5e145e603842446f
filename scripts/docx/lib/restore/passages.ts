// A passage is a text in which a token can stand whole, with the elements over which an editor has spread it.
import { newChild, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { isEmptyRun, keepSpaces, readStory, textPieces } from '../text/story-text.ts';

const TEXT_TAGS: ReadonlySet<string> = new Set(['w:t', 'm:t', 'w:delText']);
export const NOT_IN_XML = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;

export interface Passage {
  text: string;
  nodes: XmlElement[];
}

export interface PassageEdit {
  start: number;
  end: number;
  text: string;
}

export interface WrittenEdit {
  /** Holds the new text and nothing else. */
  node: XmlElement;
  /** The runs in which the old text stood. */
  runs: Set<XmlElement>;
}

/** Tabs and line breaks are white space to the search. */
function textOfNode(node: XmlElement): string {
  if (TEXT_TAGS.has(node.tag)) return node.children.join('');
  return node.tag === 'w:noBreakHyphen' ? '-' : ' ';
}

const passageOf = (nodes: XmlElement[]): Passage => ({ nodes, text: nodes.map(textOfNode).join('') });

export function paragraphsIn(root: XmlElement): Passage[] {
  return readStory(root).paragraphs.map(({ runs }) =>
    passageOf(runs.flatMap(textPieces).flatMap(({ nodes }) => nodes)),
  );
}

/** The texts of tracked deletions. One in a deleted text box is a passage of its own. */
export function deletionsIn(root: XmlElement): Passage[] {
  const deletions = new Map<XmlElement, XmlElement[]>();
  visitElements(root, (element) => {
    if (element.tag !== 'w:delText') return;
    let deletion = element.parent;
    while (deletion && deletion.tag !== 'w:del') deletion = deletion.parent;
    if (!deletion) return;
    if (!deletions.has(deletion)) deletions.set(deletion, []);
    deletions.get(deletion)!.push(element);
  });
  return [...deletions.values()].map(passageOf);
}

/** The edits come from left to right. Each new text goes where its old one began, and so takes that run's format. */
export function editPassage({ text, nodes }: Passage, edits: readonly PassageEdit[]): WrittenEdit[] {
  const written: WrittenEdit[] = [];
  let next = 0;
  let nodeEnd = 0;
  for (const node of nodes) {
    const nodeStart = nodeEnd;
    nodeEnd += textOfNode(node).length;
    if (next === edits.length || edits[next].start >= nodeEnd) continue;
    const run = node.parent!;
    const pieces: XmlElement[] = [];
    let copied = nodeStart;
    const copyUntil = (end: number): void => {
      if (end > copied) pieces.push(textLike(node, text.slice(copied, end)));
    };
    while (next < edits.length && edits[next].start < nodeEnd) {
      const edit = edits[next];
      if (!written[next]) {
        copyUntil(edit.start);
        written[next] = { node: textLike(node, edit.text.replace(NOT_IN_XML, '')), runs: new Set() };
        pieces.push(written[next].node);
      }
      written[next].runs.add(run);
      copied = edit.end;
      if (edit.end > nodeEnd) break;
      next += 1;
    }
    copyUntil(nodeEnd);
    replaceElement(node, pieces);
  }
  return written;
}

export function dropEmptiedRuns(written: readonly WrittenEdit[]): void {
  for (const { runs } of written) for (const run of runs) if (isEmptyRun(run)) replaceElement(run);
}

function textLike(node: XmlElement, text: string): XmlElement {
  const element = newChild(node.parent!, node.tag === 'w:delText' ? 'delText' : 't', [text]);
  keepSpaces(element);
  return element;
}
