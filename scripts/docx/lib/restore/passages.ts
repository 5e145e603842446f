// A passage is a text in which a token can stand whole, with the elements over which an editor has spread it.
import { isElement, newChild, replaceElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { groupBy } from '#shared/group-by.ts';
import { isEmptyRun, keepSpaces, readStory, shownText } from '../text/story-text.ts';

/** Revision marks around what is gone when the changes are rejected, and when they are accepted. */
export const INSERTED: ReadonlySet<string> = new Set(['w:ins', 'w:moveTo']);
export const DELETED: ReadonlySet<string> = new Set(['w:del', 'w:moveFrom']);
const TEXT_TAGS: ReadonlySet<string> = new Set(['w:t', 'm:t', 'w:delText']);
export const NOT_IN_XML = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;

export interface Passage {
  text: string;
  nodes: XmlElement[];
  /** The number of its paragraph in the part. */
  order: number;
  /** Of a paragraph with changes. */
  versions?: Versions;
}

/** How a paragraph read when the document left, and how it reads now. */
export interface Versions {
  old: string;
  new: string;
  /** Where each of its elements stands: in the old text, or in the new one if it came later. */
  places: ReadonlyMap<XmlElement, { order: number; isInserted: boolean; start: number }>;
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
export function textOfNode(node: XmlElement): string {
  if (TEXT_TAGS.has(node.tag)) return node.children.join('');
  return node.tag === 'w:noBreakHyphen' ? '-' : ' ';
}

export const textNodesOf = (run: XmlElement): XmlElement[] =>
  run.children.filter(isElement).filter((child) => child.tag === 'w:delText' || shownText(child) !== null);

const joinedText = (nodes: readonly XmlElement[]): string => nodes.map(textOfNode).join('');

/** The paragraphs, and apart from them each text that was deleted or moved away. */
export function passagesIn(root: XmlElement, firstOrder = 0): { texts: Passage[]; deletions: Passage[] } {
  const deletions: Passage[] = [];
  const texts = readStory(root).paragraphs.map(({ runs }, index): Passage => {
    const order = firstOrder + index;
    const all = runs.flatMap(textNodesOf);
    const byDeletion = groupBy(all, (node) => changeAround(node, DELETED));
    const nodes = byDeletion.get(null) ?? [];
    byDeletion.delete(null);
    const versions = byDeletion.size > 0 || nodes.some(isInserted) ? versionsOf(all) : undefined;
    for (const own of byDeletion.values())
      deletions.push({ nodes: own, text: joinedText(own), order, versions });
    return { nodes, text: joinedText(nodes), order, versions };
  });
  return { texts, deletions };
}

const isInserted = (node: XmlElement): boolean => changeAround(node, INSERTED) !== null;

/** Of the paragraph alone, but for texts that are marked as deleted: the mark may stand around their text box. */
function changeAround(node: XmlElement, tags: ReadonlySet<string>): XmlElement | null {
  let around = node.parent;
  while (around && !tags.has(around.tag) && (around.tag !== 'w:p' || node.tag === 'w:delText'))
    around = around.parent;
  return around && tags.has(around.tag) ? around : null;
}

function versionsOf(nodes: readonly XmlElement[]): Versions {
  const texts = { old: '', new: '' };
  const places = new Map<XmlElement, { order: number; isInserted: boolean; start: number }>();
  for (const [order, node] of nodes.entries()) {
    const isLater = isInserted(node);
    places.set(node, { order, isInserted: isLater, start: texts[isLater ? 'new' : 'old'].length });
    const text = textOfNode(node);
    if (!isLater) texts.old += text;
    if (!changeAround(node, DELETED)) texts.new += text;
  }
  return { ...texts, places };
}

/** The elements in which places of a passage begin, and where these begin themselves. The places come in their order. */
export function nodesAt(
  { nodes }: Passage,
  places: readonly { start: number }[],
): { node: XmlElement; start: number }[] {
  let index = 0;
  let start = 0;
  return places.map((place) => {
    for (let next = start; ; index += 1) {
      next += textOfNode(nodes[index]).length;
      if (next > place.start) return { node: nodes[index], start };
      start = next;
    }
  });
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

export function textLike(node: XmlElement, text: string): XmlElement {
  const element = newChild(node.parent!, node.tag === 'w:delText' ? 'delText' : 't', [text]);
  keepSpaces(element);
  return element;
}

/** Each of the nodes gets a run in one of the wrappers, which take the place of `node`; what stood beside it keeps its format. */
export function splitRun(
  run: XmlElement,
  node: XmlElement,
  wrappers: readonly XmlElement[],
  nodes: readonly XmlElement[],
): void {
  const content = run.children.filter(isElement).filter(({ tag }) => tag !== 'w:rPr');
  const at = content.indexOf(node);
  const [before, after] = [content.slice(0, at), content.slice(at + 1)].map((rest) =>
    [runLike(run, rest, run.parent)].filter((part) => !isEmptyRun(part)),
  );
  for (const [index, wrapper] of wrappers.entries())
    wrapper.children = [runLike(run, [nodes[index]], wrapper)];
  replaceElement(run, [...before, ...wrappers, ...after]);
}

/** A run of the same format around other content. */
function runLike(run: XmlElement, content: readonly XmlElement[], parent: XmlElement | null): XmlElement {
  const copy: XmlElement = { ...run, attributes: { ...run.attributes }, parent };
  const format = run.children.filter(isElement).filter(({ tag }) => tag === 'w:rPr');
  copy.children = [...format.map((element) => copyOf(element, copy)), ...content];
  for (const node of content) node.parent = copy;
  return copy;
}

function copyOf(element: XmlElement, parent: XmlElement): XmlElement {
  const copy: XmlElement = { ...element, attributes: { ...element.attributes }, parent };
  copy.children = element.children.map((child) => (isElement(child) ? copyOf(child, copy) : child));
  return copy;
}
