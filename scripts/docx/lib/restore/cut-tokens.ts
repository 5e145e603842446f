// Whoever works with revision marks often changes one character of a pseudonym, and so makes it that of another party:
// 【甲方某公司】 with 乙 in the place of 甲. Only whole pseudonyms can give way to names. The change is therefore widened to
// all of them that it cuts, the old ones deleted and the new ones inserted.
import {
  attributeName,
  isElement,
  newChild,
  replaceElement,
  visitElements,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { isEmptyRun, keepSpaces, readStory, type StoryParagraph } from '../text/story-text.ts';
import { DELETED, INSERTED, splitRun, textLike, textNodesOf, textOfNode } from './passages.ts';
import { findTokens } from './token-search.ts';

type Version = 'old' | 'new';
const VERSIONS: readonly Version[] = ['old', 'new'];

/** A text of one element, or the break after a paragraph, with its place among all that the paragraphs ever held. */
interface Piece {
  start: number;
  text: string;
  /** None: a break. */
  node: XmlElement | null;
  /** The revision mark around it. */
  change: XmlElement | undefined;
  /** What shows it when all changes are rejected, and when all are accepted. */
  nodes: Partial<Record<Version, XmlElement | null>>;
}

/** Paragraphs that the changes part or join. */
type Chain = Piece[];

interface Hit {
  version: Version;
  start: number;
  end: number;
}

const endOf = ({ start, text }: Piece): number => start + text.length;

/** Answers whether there were any. */
export function joinCutTokens(root: XmlElement, tokens: readonly string[]): boolean {
  const chains = changedChainsIn(root);
  if (chains.length === 0) return false;
  const found = findTokens(
    chains.flatMap((chain) => VERSIONS.map((version) => textIn(chain, version))),
    tokens,
  );
  let nextId: number | undefined;
  const takeId = (): string => {
    nextId ??= highestId(root);
    nextId += 1;
    return String(nextId);
  };
  let hasJoined = false;
  for (const [index, chain] of chains.entries()) {
    const hits = VERSIONS.flatMap((version, at) =>
      found[index * VERSIONS.length + at].map(({ start, end }): Hit => ({ version, start, end })),
    );
    const groups = overlappingHits(hits).filter((group) => isCut(chain, group));
    if (groups.length === 0) continue;
    hasJoined = true;
    const pieces = splitAt(chain, [...new Set(groups.flat().flatMap(({ start, end }) => [start, end]))]);
    for (const group of groups) joinGroup(pieces, group, takeId);
  }
  return hasJoined;
}

function changedChainsIn(root: XmlElement): Chain[] {
  const chains: Chain[] = [];
  /** By what holds the paragraphs: text boxes come between those of the text around them. */
  const open = new Map<XmlElement | null, Chain>();
  for (const paragraph of readStory(root).paragraphs) {
    const { parent } = paragraph.element;
    const chain = open.get(parent) ?? [];
    if (chain.length === 0) chains.push(chain);
    addPieces(chain, paragraph);
    if (chain.at(-1)!.change) open.set(parent, chain);
    else open.delete(parent);
  }
  return chains.filter((chain) => chain.some(({ change }) => change));
}

function addPieces(chain: Chain, { element, runs }: StoryParagraph): void {
  const add = (text: string, node: XmlElement | null, changes: readonly XmlElement[]): void => {
    const isInserted = changes.some(({ tag }) => INSERTED.has(tag));
    const isDeleted = changes.some(({ tag }) => DELETED.has(tag));
    const last = chain.at(-1);
    chain.push({
      start: last ? endOf(last) : 0,
      text,
      node,
      change: changes[0],
      nodes: { ...(!isInserted && { old: node }), ...(!isDeleted && { new: node }) },
    });
  };
  for (const run of runs) {
    if (run.tag !== 'w:r') continue;
    const changes: XmlElement[] = [];
    for (let around = run.parent; around && around !== element; around = around.parent)
      if (isChange(around)) changes.push(around);
    for (const node of textNodesOf(run)) add(textOfNode(node), node, changes);
  }
  const properties = element.children.filter(isElement).find(({ tag }) => tag === 'w:pPr');
  const mark = properties?.children.filter(isElement).find(({ tag }) => tag === 'w:rPr');
  add('\0', null, mark?.children.filter(isElement).filter(isChange) ?? []);
}

const isChange = ({ tag }: XmlElement): boolean => INSERTED.has(tag) || DELETED.has(tag);

/** With blanks, past which the search looks, for what is in the other version only. */
function textIn(chain: Chain, version: Version): string {
  return chain.map(({ text, nodes }) => (version in nodes ? text : ' '.repeat(text.length))).join('');
}

function overlappingHits(hits: Hit[]): Hit[][] {
  const groups: Hit[][] = [];
  let end = 0;
  for (const hit of hits.sort((a, b) => a.start - b.start)) {
    if (hit.start < end) groups.at(-1)!.push(hit);
    else groups.push([hit]);
    end = Math.max(end, hit.end);
  }
  return groups;
}

function piecesWithin(chain: Chain, { start, end }: Pick<Hit, 'start' | 'end'>): Chain {
  const first = firstPassing(chain.length, (index) => endOf(chain[index]) > start);
  let last = first;
  while (last < chain.length && chain[last].start < end) last += 1;
  return chain.slice(first, last);
}

const isCut = (chain: Chain, group: readonly Hit[]): boolean =>
  group.some((hit) => new Set(piecesWithin(chain, hit).map(({ change }) => change)).size > 1);

function splitAt(chain: Chain, borders: number[]): Chain {
  borders.sort((a, b) => a - b);
  let next = 0;
  return chain.flatMap((piece) => {
    while (borders[next] <= piece.start) next += 1;
    const starts = [piece.start];
    for (; borders[next] < endOf(piece); next += 1) starts.push(borders[next]);
    const { node } = piece;
    if (starts.length === 1 || !node) return [piece];
    const parts = starts.map((start, index): Piece => {
      const text = piece.text.slice(start - piece.start, (starts[index + 1] ?? endOf(piece)) - piece.start);
      const part = textLike(node, text);
      const nodes = Object.fromEntries(Object.keys(piece.nodes).map((version) => [version, part]));
      return { ...piece, start, text, node: part, nodes };
    });
    replaceElement(
      node,
      parts.map((part) => part.node!),
    );
    return parts;
  });
}

function joinGroup(chain: Chain, group: readonly Hit[], takeId: () => string): void {
  const [start, end] = [group[0].start, Math.max(...group.map((hit) => hit.end))];
  const pieces = piecesWithin(chain, { start, end });
  const { change } = pieces.find((piece) => piece.change)!;
  for (const piece of pieces) if (!piece.change && piece.nodes.new) markAsChanged(piece, change!, takeId);
  for (const hit of group) {
    const own = piecesWithin(pieces, hit).filter(({ nodes }) => nodes[hit.version]);
    const [first, ...others] = own.map(({ nodes }) => nodes[hit.version]!);
    first.children = [own.map(({ text }) => text).join('')];
    keepSpaces(first);
    for (const node of others) dropText(node);
    if (hit.version === 'old') continue;
    // One put it in, another took it out again.
    for (const { node, nodes } of piecesWithin(pieces, hit))
      if (node && !('old' in nodes || 'new' in nodes)) dropText(node);
  }
}

/** What stood in both versions stands in each by itself. */
function markAsChanged(piece: Piece, change: XmlElement, takeId: () => string): void {
  const node = piece.nodes.new!;
  const run = node.parent!;
  const marks = (['del', 'ins'] as const).map((local) => {
    const mark = newChild(run, local);
    mark.attributes = { ...change.attributes, [attributeName(change, 'id') ?? 'w:id']: takeId() };
    return mark;
  });
  const old: XmlElement = node.tag === 'w:t' ? newChild(run, 'delText', [piece.text]) : { ...node };
  keepSpaces(old);
  splitRun(run, node, marks, [old, node]);
  piece.nodes = { old, new: node };
}

function dropText(node: XmlElement): void {
  const run = node.parent!;
  const around = run.parent!;
  replaceElement(node);
  if (!isEmptyRun(run)) return;
  replaceElement(run);
  if (isChange(around) && !around.children.some(isElement)) replaceElement(around);
}

function highestId(root: XmlElement): number {
  let highest = 0;
  visitElements(root, ({ attributes }) => {
    const id = Number(attributes['w:id']);
    if (id > highest && id < 2 ** 30) highest = id;
  });
  return highest;
}
