export interface PatternOccurrence {
  pattern: string;
  start: number;
  end: number;
}

interface Node {
  next: Map<number, number>;
  /** The node of the longest proper suffix of this node's text that starts a pattern. */
  failure: number;
  ends: string[];
}

function newNode(): Node {
  return { next: new Map(), failure: 0, ends: [] };
}

function buildTrie(patterns: Iterable<string>): Node[] {
  const nodes = [newNode()];
  for (const pattern of patterns) {
    let state = 0;
    for (let index = 0; index < pattern.length; index++) {
      const unit = pattern.charCodeAt(index);
      let child = nodes[state].next.get(unit);
      if (child === undefined) {
        child = nodes.length;
        nodes.push(newNode());
        nodes[state].next.set(unit, child);
      }
      state = child;
    }
    nodes[state].ends.push(pattern);
  }
  return nodes;
}

function step(nodes: Node[], state: number, unit: number): number {
  let from = state;
  while (from !== 0 && !nodes[from].next.has(unit)) from = nodes[from].failure;
  return nodes[from].next.get(unit) ?? 0;
}

function linkFailures(nodes: Node[]): void {
  const queue = [...nodes[0].next.values()];
  for (let head = 0; head < queue.length; head++) {
    const node = nodes[queue[head]];
    for (const [unit, child] of node.next) {
      const failure = step(nodes, node.failure, unit);
      nodes[child].failure = failure;
      nodes[child].ends.push(...nodes[failure].ends);
      queue.push(child);
    }
  }
}

/**
 * Finds every occurrence of many literal strings in one pass over each text (Aho-Corasick), also those that overlap. To be
 * made once for many texts.
 */
export function literalSearch(
  patterns: Iterable<string>,
): (text: string, onFound: (pattern: string, start: number, end: number) => void) => void {
  const nodes = buildTrie(patterns);
  linkFailures(nodes);
  const beginnings = nodes[0].next;
  return (text, onFound) => {
    let state = 0;
    for (let index = 0; index < text.length; index++) {
      const unit = text.charCodeAt(index);
      if (state === 0 && !beginnings.has(unit)) continue;
      state = step(nodes, state, unit);
      for (const pattern of nodes[state].ends) onFound(pattern, index + 1 - pattern.length, index + 1);
    }
  };
}

/**
 * The occurrences of one pattern never overlap each other; those of different patterns may. Every distinct non-empty
 * pattern has an entry, found or not.
 */
export function findPatternMatches(
  text: string,
  patterns: readonly string[],
): Map<string, PatternOccurrence[]> {
  const found = new Map<string, PatternOccurrence[]>();
  for (const pattern of patterns) if (pattern) found.set(pattern, []);
  if (found.size === 0 || !text) return found;
  literalSearch(found.keys())(text, (pattern, start, end) => {
    const occurrences = found.get(pattern)!;
    const last = occurrences[occurrences.length - 1];
    if (!last || start >= last.end) occurrences.push({ pattern, start, end });
  });
  return found;
}

export function countPatternOccurrences(text: string, patterns: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const [pattern, occurrences] of findPatternMatches(text, patterns)) {
    counts.set(pattern, occurrences.length);
  }
  return counts;
}
