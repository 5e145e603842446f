// XJTU_Aurora beside the members of the team: by its first letters the name tells at which school they study.
import { LATIN_FORMS } from '#main/engine/names/known/school-short-names.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const TEAM = /^\s*([A-Z]{3,6})[_-][A-Za-z\p{Script=Han}]/u;

export function schoolsOfTeams({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const teams = spans.filter(({ value }) => LATIN_FORMS.has(TEAM.exec(value)?.[1] ?? ''));
  if (teams.length === 0) return [];
  const withPeople = new Set(
    findings.flatMap(({ type, position }) => {
      const span = type === 'name_cn' && spanAround(spans, position);
      return span ? rowOf(span.cellRef) : [];
    }),
  );
  return teams.flatMap(({ value, start, cellRef }) => {
    if (!withPeople.has(rowOf(cellRef))) return [];
    const school = TEAM.exec(value)![1];
    const from = start + value.indexOf(school);
    return tableMatch('org_name', school, { start: from, end: from + school.length });
  });
}
