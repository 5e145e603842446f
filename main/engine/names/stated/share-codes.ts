// 证券代码：600991, 云帆音响（600991）: the code of a listed company leads to it as surely as its name.

import { placesOf } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const SHARE = '(?:00[0-3]|30[01]|60[0135]|68[89]|[48][3-7]\\d|92\\d|[29]00)\\d{3}(?:\\.(?:SH|SZ|BJ))?';
const LABELLED = new RegExp(
  `(?<=(?:(?:证券|股票|股份)代[码号]|公司代码)[：: \\t\\u3000]{1,5}(?:${SHARE}[、，,/]){0,2})${SHARE}(?![A-Za-z\\d])`,
  'g',
);
const BEHIND_NAME = new RegExp(`^[（(](${SHARE})[)）]`);
const LONGEST = 12;
const CONFIDENCE = 0.9;

export function findShareCodes(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const labelled = [...text.matchAll(LABELLED)].map(({ 0: code, index }) => ({ code, start: index }));
  const behindNames = matches.flatMap(({ type, position: { end } }) => {
    const code = type === 'org_name' ? BEHIND_NAME.exec(text.slice(end, end + LONGEST))?.[1] : undefined;
    return code ? { code, start: end + 1 } : [];
  });
  const taken = placesOf(matches);
  return [...labelled, ...behindNames].flatMap(({ code, start }) => {
    const position = { start, end: start + code.length };
    if (taken.overlaps(position)) return [];
    taken.add(position, position);
    const meta: PIIMatch['meta'] = { source: 'must_redact:cert_no_of_share' };
    return { type: 'cert_no', original: code, position, confidence: CONFIDENCE, meta };
  });
}
