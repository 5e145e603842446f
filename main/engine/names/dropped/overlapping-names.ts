import { spanContains, spansOverlap } from '#main/engine/text/span-index.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** Keeps one person name where several overlap, and those within a longer text that the user wants masked. */
export function resolveOverlappingNameMatches(matches: PIIMatch[]): PIIMatch[] {
  const lengthOf = ({ position }: PIIMatch) => position.end - position.start;
  const names = matches
    .filter(({ type }) => type === 'name_cn')
    .sort(
      (a, b) =>
        a.position.start - b.position.start || b.confidence - a.confidence || lengthOf(b) - lengthOf(a),
    );
  const kept: PIIMatch[] = [];
  // The names come in the order of the text, so those that end before one never meet a later one either.
  let reachable: number[] = [];
  for (const name of names) {
    reachable = reachable.filter((index) => kept[index].position.end > name.position.start);
    const rival = reachable.find(
      (index) => spansOverlap(kept[index].position, name.position) && !isWithinForced(kept[index], name),
    );
    if (rival === undefined) reachable.push(kept.push(name) - 1);
    else if (isBetterName(name, kept[rival])) kept[rival] = name;
  }
  const others = matches.filter(({ type }) => type !== 'name_cn');
  return [...others, ...kept].sort(
    (a, b) =>
      a.position.start - b.position.start ||
      a.position.end - b.position.end ||
      Number(a.type > b.type) - Number(a.type < b.type),
  );
}

/** It counts again when the user takes the longer text back. */
function isWithinForced(a: PIIMatch, b: PIIMatch): boolean {
  const holds = (outer: PIIMatch, inner: PIIMatch) =>
    isForcedFinding(outer) &&
    spanContains(outer.position, inner.position) &&
    !spanContains(inner.position, outer.position);
  return holds(a, b) || holds(b, a);
}

/** Of 苗语中, alone in its cell below 姓名, the model may have read 苗语; but 李娜等 and 王建国签 say more than a name. */
const isWholeName = ({ original, meta }: PIIMatch, kept: PIIMatch): boolean =>
  meta?.field === '姓名' &&
  meta.matchMode === 'label_vertical' &&
  /^..[^等]$/.test(original) &&
  original.slice(0, -1) === kept.original;

function isBetterName(name: PIIMatch, kept: PIIMatch): boolean {
  if (isWholeName(name, kept)) return true;
  if (isSureFinding(kept) && !spanContains(name.position, kept.position)) return false;
  if (isSureFinding(name) && !spanContains(kept.position, name.position)) return true;
  const [isRepaired, isKeptRepaired] = [name, kept].map(({ meta }) => Boolean(meta?.boundaryNormalizedFrom));
  if (isRepaired !== isKeptRepaired) return isRepaired!;
  if (name.confidence !== kept.confidence) return name.confidence > kept.confidence;
  const isSamePlace = name.position.start === kept.position.start && name.position.end === kept.position.end;
  return isSamePlace && name.original.length < kept.original.length;
}
