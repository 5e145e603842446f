// 青州嘉禾贸易有限公司, 河南点石律师事务所, Orchid Bay Capital Limited: a legal form shows where the name of a firm ends, also where a line ends
// within it.

import { SpanIndex } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { nameStart } from '../bounds/org-name-start.ts';
import { isWordOfNoName } from '../dropped/words.ts';
import { orgMatch } from '../matches.ts';
import { findDefinedParties, startOfFirm } from './latin-definitions.ts';

/** A line of a PDF may end inside a name. */
export const wrapped = (name: string) => [...name].join('\\n?');
export const PARTNERSHIP = `[（(]\\n?(?:${['有限合伙', '普通合伙', '特殊普通合伙'].map(wrapped).join('|')})\\n?[）)]`;
const BRANCH = '(?:分公司|支公司|分行|支行|营业部)';
const LEGAL_FORM = new RegExp(
  `(?:${['有限责任公司', '有限公司', '律师事务所', '会计师事务所'].map(wrapped).join('|')}|${PARTNERSHIP})` +
    `(?:(?![与和及向在由的、])[\\u4e00-\\u9fa5]{1,12}?${BRANCH})?`,
  'g',
);
const CHARACTER = '[\\u4e00-\\u9fa5A-Za-z0-9（）()·&]';
/** Only a full line is broken inside a name; a short one ends with it. */
export const STEM = new RegExp(`(?:${CHARACTER}|(?<=[^\\n]{18}[\\u4e00-\\u9fa5])\\n(?=[\\u4e00-\\u9fa5]))+$`);
export const LONGEST_STEM = 40;
/** 业有限公司, behind the end of a line */
const SHORTEST_NAME = 5;

// Orchid Testing & Research Co., Ltd., Lanfeng (Hangzhou) Trading Co., Ltd., ZHEJIANG HAINACHUAN LAW FIRM
export const LATIN_COMPANY =
  /(?<![A-Za-z])(?:[A-Z][A-Za-z&'-]{0,30}[ ,]{1,2}(?:& )?(?:[（(][A-Z][A-Za-z]{1,20}[）)](?:[ ,]{1,2}|\n))?){1,7}(?:Limited|LIMITED|(?:P(?:te|TE)\.? )?L(?:td|TD)\.?|LLC|LLP|GmbH|Inc\.?|INC\.?|Corporation|CORPORATION|Corp\.?|C[oO]\.?,? ?L(?:td|TD)\.?|PLC|S\.A\.|B\.V\.|Law (?:Firm|Offices?)|LAW (?:FIRM|OFFICES?))(?![A-Za-z])/g;

const CLAUSE_NUMBER = /^[（(][\d一二三四五六七八九十]{1,3}[）)]/;
/** 一家有限责任公司, (成立)了股份有限公司 */
const WHICH = /^(?:[一几两多]家|了|[某该本])/;

const countOf = (text: string, brackets: RegExp): number => text.match(brackets)?.length ?? 0;
export const isUnbalanced = (name: string): boolean => countOf(name, /[（(]/g) !== countOf(name, /[）)]/g);

export function findLegalForms(text: string): PIIMatch[] {
  const found: PIIMatch[] = [];
  const add = (start: number, end: number) =>
    found.push(orgMatch(text, { start, end }, 0.9, { source: 'role_line_org' }));
  let reached = 0;
  for (const { index, 0: form } of text.matchAll(LEGAL_FORM)) {
    const end = index + form.length;
    const stem = STEM.exec(text.slice(Math.max(reached, index - LONGEST_STEM), index))?.[0] ?? '';
    const from = index - stem.length + nameStart(stem);
    const start = from + (CLAUSE_NUMBER.exec(text.slice(from, index))?.[0].length ?? 0);
    const name = withoutSpace(text.slice(start, end));
    if (start >= index || name.length < SHORTEST_NAME || isUnbalanced(name)) continue;
    if (isWordOfNoName('org_name', name.replace(WHICH, ''))) continue;
    add(start, end);
    reached = end;
  }
  return [...found, ...findLatinCompanies(text)];
}

/** Orchid Testing and Research Limited: what stands before a small word belongs to the name only where the text shows it. */
function findLatinCompanies(text: string): PIIMatch[] {
  const parties = new SpanIndex();
  const defined = findDefinedParties(text).map(({ start, end }) => {
    parties.add({ start, end }, { start, end });
    const original = text.slice(start, end);
    return orgMatch(text, { start, end }, 0.93, {
      source: 'role_line_org',
      glossaryEvidence: { definedFullOrg: original, confirmedByDefinition: true },
    });
  });
  const others = [...text.matchAll(LATIN_COMPANY)].flatMap(({ index, 0: name }) => {
    const end = index + name.length;
    if (parties.overlaps({ start: index, end })) return [];
    return orgMatch(text, { start: lineOfName(text, end) ?? index, end }, 0.9, { source: 'role_line_org' });
  });
  return [...defined, ...others];
}

/** Where the line begins that holds nothing but a name */
function lineOfName(text: string, end: number): number | undefined {
  if (!/^[^\S\n]*(?:\n|$)/.test(text.slice(end, end + 8))) return undefined;
  const start = startOfFirm(text, end);
  return start !== undefined && /(?:^|\n)[^\S\n]*$/.test(text.slice(Math.max(0, start - 8), start))
    ? start
    : undefined;
}
