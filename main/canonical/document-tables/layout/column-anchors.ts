// The x positions where the columns of a table stand, read from what its lines have in common.
import { centreXOf, rightOf } from '#shared/geometry/box-math.ts';
import { median } from '#shared/numbers.ts';
import type { ColumnGroup, GroupedLine } from './column-groups.ts';
import { RunningMedian } from './running-median.ts';

interface ColumnCluster {
  points: RunningMedian;
  lines: Set<GroupedLine>;
}

const MIN_TOLERANCE = 5;
const TOLERANCE = 1.35;
const SUPPORT_SHARE = 0.45;
const MERGE_TOLERANCE = 1.25;
const MERGE_GAP_SHARE = 0.55;
/** Two columns that are filled in the same lines are two columns, however close they stand. */
const SHARED_LINES = 0.15;

export function findColumnAnchors(lines: readonly GroupedLine[], minRows: number): number[] {
  const tolerance = Math.max(MIN_TOLERANCE, TOLERANCE * (median(lines.map(({ line }) => line.height)) || 1));
  // Headings are often centred over their column; lines with figures show where the columns really stand.
  const numericRows = lines.filter(({ groups }) => groups.some(({ isNumeric }) => isNumeric));
  const support =
    numericRows.length > 0 && numericRows.length <= 2
      ? 1
      : Math.max(2, Math.min(minRows, Math.ceil(SUPPORT_SHARE * lines.length)));
  const columns = clusterPoints(numericRows.length > 0 ? numericRows : lines, tolerance)
    .filter(({ lines: supporting }) => supporting.size >= support)
    .sort((a, b) => a.points.value - b.points.value);
  while (columns.length > 2 && mergeFirstNeighbours(columns, tolerance));
  if (columns.length >= 2) return columns.map(({ points }) => points.value);
  const fullest = lines.reduce((best, line) => (line.groups.length > best.groups.length ? line : best));
  return fullest.groups.map(({ bbox }) => bbox.x).sort((a, b) => a - b);
}

function clusterPoints(lines: readonly GroupedLine[], tolerance: number): ColumnCluster[] {
  const clusters: ColumnCluster[] = [];
  for (const line of lines) {
    for (const { text, bbox, alignsRight } of line.groups) {
      if (/^[-—–]+$/.test(text)) continue;
      const point = alignsRight ? rightOf(bbox) : bbox.x;
      let nearest: ColumnCluster | undefined;
      let distance = tolerance;
      for (const cluster of clusters) {
        const own = Math.abs(cluster.points.value - point);
        if (cluster.lines.has(line) || own > distance || (nearest && own === distance)) continue;
        nearest = cluster;
        distance = own;
      }
      if (!nearest) clusters.push((nearest = { points: new RunningMedian(), lines: new Set() }));
      nearest.points.add(point);
      nearest.lines.add(line);
    }
  }
  return clusters;
}

/** Joins two neighbours that are one column whose texts begin at two places. Answers whether there were such. */
function mergeFirstNeighbours(columns: ColumnCluster[], tolerance: number): boolean {
  const gaps = columns.slice(1).map(({ points }, index) => points.value - columns[index].points.value);
  const typicalGap = median(gaps.filter((gap) => gap > 0)) || 2 * tolerance;
  const mergeDistance = Math.max(MERGE_TOLERANCE * tolerance, MERGE_GAP_SHARE * typicalGap);
  for (const [index, gap] of gaps.entries()) {
    if (gap > mergeDistance) continue;
    const [left, right] = [columns[index], columns[index + 1]];
    const [larger, smaller] = right.lines.size > left.lines.size ? [right, left] : [left, right];
    const shared = [...smaller.lines].filter((line) => larger.lines.has(line)).length;
    if (shared > SHARED_LINES * smaller.lines.size) continue;
    larger.points.addAll(smaller.points);
    for (const line of smaller.lines) larger.lines.add(line);
    columns.splice(index, 2, larger);
    return true;
  }
  return false;
}

/** The index of the column that a piece of a line stands in. */
export function nearestColumn({ bbox, alignsRight }: ColumnGroup, anchors: readonly number[]): number {
  const points = alignsRight ? [rightOf(bbox)] : [bbox.x, centreXOf(bbox), rightOf(bbox)];
  let nearest = 0;
  let distance = Number.POSITIVE_INFINITY;
  for (const [index, anchor] of anchors.entries()) {
    const own = Math.min(...points.map((point) => Math.abs(point - anchor)));
    if (own >= distance) continue;
    nearest = index;
    distance = own;
  }
  return nearest;
}
