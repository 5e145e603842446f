import type { Nodes, Root } from 'mdast';

/** A tree's nodes, each after the one that holds it. */
export function nodesOf(tree: Root): Nodes[] {
  const nodes: Nodes[] = [tree];
  // Grows while it is read.
  for (const node of nodes) if ('children' in node) for (const child of node.children) nodes.push(child);
  return nodes;
}
