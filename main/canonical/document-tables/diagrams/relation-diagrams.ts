// Finds the ownership diagrams of a page: boxes of text below a title, or around a row of shares.

import { countBefore } from '#shared/count-before.ts';
import {
  bottomOf,
  boundingBoxOfBoxes,
  byTopThenLeft,
  centreXOf,
  centreYOf,
  rightOf,
} from '#shared/geometry/box-math.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';
import {
  classifyRelationDiagramNode,
  type DiagramNode,
  isNumberedHeading,
  isOwnershipChartTitle,
  isPercentText,
} from './diagram-nodes.ts';

export interface RelationDiagram {
  heading: DiagramNode;
  nodes: DiagramNode[];
  percentages: DiagramNode[];
}

const TITLED_HEIGHT = 460;
const MIN_TITLED_HEIGHT = 80;
const HEADING_OVERLAP = 4;
const MIN_PERCENTAGES = 2;
const LONGEST_TITLE = 6;

const isPercentage = ({ text }: DiagramNode) => isPercentText(text);

/** The tokens are those of one page. */
export function findPageDiagrams(tokens: readonly LayoutToken[]): RelationDiagram[] {
  const page = [...tokens]
    .sort(byTopThenLeft)
    .map((token): DiagramNode => ({ token, text: withoutSpace(token.text) }));
  const titled = findRelationDiagrams(page);
  return titled.length > 0 ? titled : findUntitledRelationDiagrams(page);
}

function findRelationDiagrams(page: readonly DiagramNode[]): RelationDiagram[] {
  const sections = page.filter(({ text }) => isNumberedHeading(text)).map(({ token }) => token.bbox.y);
  const tops = page.map(({ token }) => token.bbox.y);
  const countAbove = (y: number) => countBefore(tops, y, (top) => top);
  return diagramHeadings(page).flatMap((heading) => {
    const { bbox } = heading.token;
    const nextSection = sections.find((y) => y > bottomOf(bbox) && y - bbox.y > MIN_TITLED_HEIGHT);
    const end = Math.min(bbox.y + TITLED_HEIGHT, nextSection ?? Number.POSITIVE_INFINITY);
    const start = bottomOf(bbox) - HEADING_OVERLAP;
    const below = page.slice(countAbove(start), countAbove(end)).filter(({ token }) => token.bbox.y > start);
    const nodes = joinNodes(below);
    const percentages = nodes.filter(isPercentage);
    return percentages.length >= MIN_PERCENTAGES ? [{ heading, nodes, percentages }] : [];
  });
}

function diagramHeadings(page: readonly DiagramNode[]): DiagramNode[] {
  const whole = page.filter(({ text }) => isOwnershipChartTitle(text));
  const joined: DiagramNode[] = [];
  let run: DiagramNode[] = [];
  // The end of the run's text, in which a title may have begun.
  let tail = '';
  for (const node of page) {
    const last = run.at(-1);
    const gap = Math.max(8, node.token.bbox.height);
    const continues = last !== undefined && continuesText(last.token, node.token, gap);
    if (continues) run.push(node);
    else run = [node];
    tail = (continues ? tail : '') + node.text;
    if (isOwnershipChartTitle(tail)) {
      if (run.length > 1 && !isOwnershipChartTitle(node.text)) joined.push(joinRun(run, 'relation-heading'));
      run = [];
    }
    tail = tail.slice(-LONGEST_TITLE);
  }
  return [...whole, ...joined];
}

function joinNodes(nodes: readonly DiagramNode[]): DiagramNode[] {
  const runs: DiagramNode[][] = [];
  for (const node of nodes) {
    const run = runs.at(-1);
    const gap = Math.max(4, 0.65 * node.token.bbox.height);
    if (run && continuesText(run.at(-1)!.token, node.token, gap)) run.push(node);
    else runs.push([node]);
  }
  return runs.map((run) => joinRun(run, 'relation-node'));
}

function continuesText(
  { bbox: last }: LayoutToken,
  { bbox: next }: LayoutToken,
  largestGap: number,
): boolean {
  const distance = Math.abs(centreYOf(last) - centreYOf(next));
  return (
    distance <= Math.max(3, 0.45 * Math.min(last.height, next.height)) &&
    next.x >= last.x &&
    next.x - rightOf(last) <= largestGap
  );
}

function joinRun(run: readonly DiagramNode[], idPrefix: string): DiagramNode {
  const [first] = run;
  if (run.length === 1) return first!;
  const tokens = run.map(({ token }) => token);
  const { globalTextEnd } = tokens.at(-1)!;
  return {
    token: {
      ...first!.token,
      id: [idPrefix, ...tokens.map(({ id }) => id)].join('-'),
      text: tokens.map(({ text }) => text).join(''),
      bbox: boundingBoxOfBoxes(tokens.map(({ bbox }) => bbox)),
      globalTextEnd,
    },
    text: run.map(({ text }) => text).join(''),
  };
}

const UNTITLED_HEADING = '股权关系图';
const MIN_ROW_SHARES = 4;
const MIN_ROW_SPREAD = 160;
const ABOVE_ROW = 120;
const BELOW_ROW = 240;
const MIN_NODES = 4;

function findUntitledRelationDiagrams(page: readonly DiagramNode[]): RelationDiagram[] {
  const row = widestShareRow(page.filter(isPercentage));
  if (!row) return [];
  const { token: first } = row[0];
  const { y, height } = boundingBoxOfBoxes(row.map(({ token }) => token.bbox));
  const nodes = page.filter(
    ({ token: { bbox } }) => bbox.y > y - ABOVE_ROW && bbox.y < y + height + BELOW_ROW,
  );
  const named = nodes.filter((node) => !isPercentage(node) && classifyRelationDiagramNode(node, row));
  if (named.length < MIN_NODES) return [];
  const heading = { ...first, id: `relation-cluster-${first.pageNumber}`, text: UNTITLED_HEADING };
  return [{ heading: { token: heading, text: UNTITLED_HEADING }, nodes, percentages: row }];
}

/** The row with the most shares among those that spread over the page as the lines of a diagram do. */
function widestShareRow(percentages: readonly DiagramNode[]): DiagramNode[] | undefined {
  const rows: DiagramNode[][] = [];
  for (const node of percentages) {
    const { bbox } = node.token;
    const row = rows.find(([first]) => {
      const other = first!.token.bbox;
      const limit = Math.max(10, 0.8 * Math.max(other.height, bbox.height));
      return Math.abs(centreYOf(other) - centreYOf(bbox)) <= limit;
    });
    if (row) row.push(node);
    else rows.push([node]);
  }
  return rows
    .sort((a, b) => b.length - a.length)
    .find((row) => {
      const centres = row.map(({ token }) => centreXOf(token.bbox));
      return row.length >= MIN_ROW_SHARES && Math.max(...centres) - Math.min(...centres) >= MIN_ROW_SPREAD;
    });
}
