// A watermark is a text object that repeats: several times on its page, or at the same place on other pages.
import type { PageContentRuns, TextRun } from './text-runs.ts';

export interface WatermarkEvidence {
  fingerprint: string;
  /** How many text objects of the page carry it. */
  groups: number;
}

export interface WatermarkGroups {
  evidence: WatermarkEvidence[];
  /** The runs of each confirmed group, by text object. */
  confirmed: Map<number, TextRun[]>;
}

/** "COPY", or "机密": a Chinese character says as much as two letters. */
const MIN_TEXT_LENGTH = 4;
const MIN_REPETITIONS = 3;

/** Finds the watermarks of the page and turns every unconfirmed candidate back into ordinary text. */
export function settleWatermarks(
  { runs, closedTextObjects }: PageContentRuns,
  hints: ReadonlySet<string>,
): WatermarkGroups {
  const groups = new Map<number, TextRun[]>();
  for (const run of runs) {
    if (run.textObject < 0) continue;
    const members = groups.get(run.textObject);
    if (members) members.push(run);
    else groups.set(run.textObject, [run]);
  }
  const candidates = [...groups].flatMap(([textObject, members]) => {
    const text = members.map((run) => run.text).join('');
    const qualifies =
      closedTextObjects.has(textObject) &&
      members.every((run) => run.role === 'watermark') &&
      text.replace(/\p{Script=Han}/gu, '汉字').length >= MIN_TEXT_LENGTH;
    if (!qualifies) return [];
    // Fingerprints travel between the back end and the page: both must write them alike.
    const textAndAngle = JSON.stringify([text, Math.round(members[0].angle)]);
    const fingerprint = JSON.stringify([textAndAngle, members[0].placement]);
    return [{ textObject, members, textAndAngle, fingerprint }];
  });

  const repetitions = countBy(candidates.map((candidate) => candidate.textAndAngle));
  const fingerprints = countBy(candidates.map((candidate) => candidate.fingerprint));
  const confirmed = new Map<number, TextRun[]>();
  for (const { textObject, members, textAndAngle, fingerprint } of candidates) {
    if ((repetitions.get(textAndAngle) ?? 0) >= MIN_REPETITIONS || hints.has(fingerprint)) {
      confirmed.set(textObject, members);
    }
  }
  for (const run of runs) {
    if (run.role === 'watermark' && !confirmed.has(run.textObject)) run.role = run.otherRole;
  }
  return {
    evidence: [...fingerprints].map(([fingerprint, count]) => ({ fingerprint, groups: count })),
    confirmed,
  };
}

function countBy(keys: string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const key of keys) counts.set(key, (counts.get(key) ?? 0) + 1);
  return counts;
}
