// Joins the pieces into which a misread character or two has cut the name of an organisation.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundingBoxOfBoxes, isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { hasOrgCategorySuffix } from './org-category-suffix.ts';

const MAX_GAP = 3;

const pageOf = (match: PIIMatch) => match.meta?.pageNumber ?? match.pageNumber ?? -1;

export function mergeAdjacentOrgFragments(matches: readonly PIIMatch[], text: string): PIIMatch[] {
  const placed = matches.filter(({ position }) => position.start >= 0 && position.end > position.start);
  const taken = new Uint8Array(text.length);
  for (const { position } of placed) taken.fill(1, position.start, position.end);
  const goesOn = (left: PIIMatch, right: PIIMatch | undefined) => {
    if (!right || pageOf(left) !== pageOf(right)) return false;
    const gap = right.position.start - left.position.end;
    return gap >= 1 && gap <= MAX_GAP && !taken.subarray(left.position.end, right.position.start).includes(1);
  };
  const fragments = placed
    .filter(({ type }) => type === 'org_name')
    .sort((a, b) => pageOf(a) - pageOf(b) || a.position.start - b.position.start);
  const replacements = new Map<PIIMatch, PIIMatch[]>();
  for (let first = 0; first < fragments.length; first++) {
    const isWholeAt = (index: number) =>
      hasOrgCategorySuffix(text.slice(fragments[first].position.start, fragments[index].position.end));
    let last = first;
    while (!isWholeAt(last) && goesOn(fragments[last], fragments[last + 1])) last++;
    const run = fragments.slice(first, last + 1);
    const readsSo = run.every(
      ({ original, position }) => text.slice(position.start, position.end) === original,
    );
    // A piece without a box would pass for masked under the box of the others.
    const isHalfPlaced = new Set(run.map((fragment) => collectMatchBoxes(fragment).length > 0)).size > 1;
    if (last === first || !isWholeAt(last) || !readsSo || isHalfPlaced) continue;
    for (const fragment of run) replacements.set(fragment, []);
    replacements.set(run[0], [buildMergedOrgMatch(run, text)]);
    first = last;
  }
  return matches.flatMap((match) => replacements.get(match) ?? match);
}

function buildMergedOrgMatch(fragments: readonly PIIMatch[], text: string): PIIMatch {
  const { bboxes: _boxes, meta: firstMeta, ...first } = fragments[0];
  const { bboxes: _metaBoxes, ...meta } = firstMeta;
  const position = { start: first.position.start, end: fragments.at(-1)!.position.end };
  const original = text.slice(position.start, position.end);
  const boxes = fragments.flatMap(collectMatchBoxes);
  const pageNumber = boxes[0]?.pageNumber;
  const place = boxes.length > 0 && {
    bbox: { ...boundingBoxOfBoxes(boxes), ...(pageNumber && { pageNumber }) },
  };
  return {
    ...first,
    ...place,
    original,
    position,
    confidence: Math.min(1, ...fragments.map(({ confidence }) => confidence ?? 1)),
    pageNumber: first.pageNumber ?? pageOf(fragments[0]),
    meta: { ...meta, ...place, orgFragmentMergedCount: fragments.length },
  };
}

function collectMatchBoxes({ bbox, bboxes = [], meta }: PIIMatch): PageBox[] {
  return [bbox, ...bboxes, meta?.bbox, ...(meta?.bboxes ?? [])].filter(isValidRect);
}
