// 证券简称：青禾重机公告编号, 云帆音响（600991）: the short name by which an exchange calls a company is made of any words, so that the
// name model passes over some. The label and the code beside it tell. The code leads to the company as surely as its name.

import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { placesOf, SpanIndex } from '../text/span-index.ts';
import { isModelMatch } from './model-match.ts';
import { orgMatch } from './named-organisations.ts';
import { shortFormOf } from './org-short-forms.ts';

const CONFIDENCE = 0.9;
const NAME = '(?:\\*?ST ?)?[\\u4e00-\\u9fa5A-Za-z]{2,8}';
/** The next label may follow without a gap. */
const LABELLED = new RegExp(
  `(?<=(?:证券|股票)简称[：:][ \\t\\u3000]{0,4})${NAME}?(?=公告编号|编号[：:]|(?:证券|股票|债券)(?:代码|简称)|主办券商|[\\s，,；;。（(]|$)`,
  'g',
);
const SHARE = '(?:00[0-3]|30[01]|60[0135]|68[89]|[48][3-7]\\d|92\\d|[29]00)\\d{3}(?:\\.(?:SH|SZ|BJ))?';
const CODE = `[（(]${SHARE}[)）]`;
const LABELLED_CODE = new RegExp(
  `(?<=(?:(?:证券|股票|股份)代[码号]|公司代码)[：: \\t\\u3000]{1,5}(?:${SHARE}[、，,/]){0,2})${SHARE}(?![A-Za-z\\d])`,
  'g',
);
const WITH_CODE = new RegExp(
  `(?<=^|[、，,；;：:\\s]|[)）][和及与])${NAME}(?<![省市区县镇乡村路街号厦园址])(?=${CODE})`,
  'gm',
);
const CODE_BEHIND = new RegExp(`^${CODE}`);
const CODE_LENGTH = 12;

export function withSecuritiesNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const named = withNames(text, matches);
  return [...named, ...codesOf(text, named)];
}

function codesOf(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const labelled = [...text.matchAll(LABELLED_CODE)].map(({ 0: original, index: start }) => ({
    original,
    start,
  }));
  const behindNames = matches.flatMap(({ type, position: { end } }) => {
    const code = type === 'org_name' && CODE_BEHIND.exec(text.slice(end, end + CODE_LENGTH))?.[0];
    return code ? { original: code.slice(1, -1), start: end + 1 } : [];
  });
  const taken = placesOf(matches);
  return [...labelled, ...behindNames].flatMap(({ original, start }) => {
    const position = { start, end: start + original.length };
    if (taken.overlaps(position)) return [];
    taken.add(position, position);
    const meta: PIIMatch['meta'] = { source: 'must_redact:cert_no_of_share' };
    return { type: 'cert_no', original, masked: '****', position, confidence: CONFIDENCE, meta };
  });
}

/** What the model has made of such a place gives way to what the label or the code shows, unless it is sure. */
function withNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const places = [...text.matchAll(LABELLED)];
  // 610000 in brackets is a postal code as well, unless a firm has such a number beside it.
  const isList = matches.some(
    ({ type, position: { end } }) =>
      type === 'org_name' && CODE_BEHIND.test(text.slice(end, end + CODE_LENGTH)),
  );
  if (isList) places.push(...text.matchAll(WITH_CODE));
  if (places.length === 0) return [...matches];
  const shown = new SpanIndex();
  for (const { 0: name, index } of places)
    shown.add({ start: index, end: index + name.length }, { start: index, end: index + name.length });
  const isGuess = (match: PIIMatch) =>
    isModelMatch(match) && !isSureFinding(match) && shown.overlaps(match.position);
  const kept = matches.filter((match) => !isGuess(match));
  const taken = placesOf(kept);
  const found = places.flatMap(({ 0: name, index }) => {
    const span = { start: index, end: index + name.length };
    if (taken.overlaps(span)) return [];
    taken.add(span, span);
    return orgMatch(text, span, CONFIDENCE, shortFormOf(name));
  });
  return [...kept, ...found];
}
