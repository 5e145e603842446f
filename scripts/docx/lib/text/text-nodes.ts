import type { XmlElement } from '#main/base/xml/xml-tree.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  findHits,
  type Hit,
  type HitFilter,
  type LiteralLookup,
  writtenText,
} from '../literals/literal-lookup.ts';

/** A replacement together with the text nodes that it reaches. */
export interface NodeHit extends Hit {
  nodes: XmlElement[];
  replacement: string;
  original: string;
}

export interface NodeReplacement {
  accepts?: HitFilter;
  marked?: readonly TextSpan[];
  /** Makes a replacement fit for the place, such as one that allows no punctuation. */
  adapt?: (replacement: string) => string;
}

/**
 * Replaces the entities in a text that is spread over several elements. The first element that a replacement
 * touches takes it; every element keeps what is its own around it.
 */
export function replaceInTextNodes(
  nodes: readonly XmlElement[],
  lookup: LiteralLookup,
  { accepts, marked, adapt = (replacement) => replacement }: NodeReplacement = {},
): NodeHit[] {
  const texts = nodes.map((node) => node.children.join(''));
  const text = texts.join('');
  const hits = findHits(lookup, text, accepts, { marked });
  if (hits.length === 0) return [];

  const done: NodeHit[] = [];
  let next = 0;
  let nodeStart = 0;
  texts.forEach((own, index) => {
    const nodeEnd = nodeStart + own.length;
    let written = '';
    let copied = nodeStart;
    // A hit that goes on in the next node is looked at there again.
    while (next < hits.length && hits[next].start < nodeEnd) {
      const hit = hits[next];
      if (hit.start >= nodeStart) {
        const replacement = adapt(writtenText(lookup, hit));
        written += text.slice(copied, hit.start) + replacement;
        done.push({ ...hit, nodes: [], replacement, original: text.slice(hit.start, hit.end) });
      }
      done[done.length - 1].nodes.push(nodes[index]);
      copied = Math.min(nodeEnd, hit.end);
      if (hit.end > nodeEnd) break;
      next++;
    }
    if (copied > nodeStart || written) nodes[index].children = [written + text.slice(copied, nodeEnd)];
    nodeStart = nodeEnd;
  });
  return done;
}
