// Organisations without a legal form in their names: schools, inns, shops.

import { BEGINS_WITH_REGION, nameStart } from '#main/engine/names/bounds/org-name-start.ts';
import { orgMatch } from '#main/engine/names/matches.ts';
import { isUnbalanced, LONGEST_STEM, STEM } from '#main/engine/names/stated/legal-forms.ts';
import { placesOf, type SpanIndex } from '#main/engine/text/span-index.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { findLegalForms, NO_NAME } from './legal-forms.ts';
import { isProperName } from './name-shapes.ts';
import { findShops } from './shops.ts';

const OTHER_ENDING =
  /(?:信用社|小学|中学|大学|学院|幼儿园|医院|餐馆|餐厅|饭店|饭庄|酒店|酒楼|茶楼|宾馆|旅社|超市|药店|养老院|敬老院|加油站|驾校|诊所|门诊部|研究院|研究所|设计院|科学院|商店|协会|商会|基金会|工程[处队]|营业部)(?![生前后内里外教管服]|[\u4e00-\u9fa5]{0,2}[路街道巷])/g;

export function findNamedOrganisations(text: string): PIIMatch[] {
  const found = [...findLegalForms(text), ...findShops(text)];
  const known = placesOf(found);
  for (const bank of findBanksOfBranches(text, found)) {
    if (known.overlaps(bank.position)) continue;
    known.add(bank.position, bank.position);
    found.push(bank);
  }
  found.push(...findOtherOrganisations(text, known));
  return found;
}

// 青禾银行芜湖镜湖支行, 青禾银行股份有限公司
const BANK_OF_BRANCH = /^[\u4e00-\u9fa5]{2,8}?银行(?=[\u4e00-\u9fa5])/;

/** 青禾银行 alone, where the text names one of its branches. */
function findBanksOfBranches(text: string, organisations: readonly PIIMatch[]): PIIMatch[] {
  const banks = new Set(organisations.flatMap(({ original }) => BANK_OF_BRANCH.exec(original) ?? []));
  return [
    ...findPatternMatches(
      text,
      [...banks].filter((bank) => !NO_NAME.test(bank)),
    ).values(),
  ]
    .flat()
    .map(({ start, end }) => orgMatch(text, { start, end }, 0.9, { source: 'role_line_org' }));
}

/** Schools, inns and shops have no legal form in their names, so something else has to show that one is named. */
function findOtherOrganisations(text: string, known: SpanIndex<TextSpan>): PIIMatch[] {
  const found: PIIMatch[] = [];
  for (const { index, 0: ending } of text.matchAll(OTHER_ENDING)) {
    const end = index + ending.length;
    if (known.overlaps({ start: index, end })) continue;
    const stem = STEM.exec(text.slice(Math.max(0, index - LONGEST_STEM), index))?.[0] ?? '';
    const name = stem.slice(nameStart(stem));
    if (!isProperName(name) || isUnbalanced(name)) continue;
    found.push(orgMatch(text, { start: index - name.length, end }, 0.86, { source: 'role_line_org' }));
  }
  return found;
}

/** 湘江早晨尚欠炎陵黄桃合作社: what stands complete elsewhere shows where the name begins. */
export function withKnownStarts(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const complete = new Map<string, number>();
  for (const { type, original, position } of matches) {
    const isComplete = type === 'org_name' && !/[\u4e00-\u9fa5]/.test(text.charAt(position.start - 1));
    if (isComplete) complete.set(original, (complete.get(original) ?? 0) + 1);
  }
  return matches.map((match) => {
    const { type, original, position } = match;
    if (type !== 'org_name' || isSureFinding(match) || (complete.get(original) ?? 0) > 1) return match;
    const cut = [...original].findIndex(
      (_, at) => at > 1 && original.length - at > 3 && complete.has(original.slice(at)),
    );
    if (cut < 0 || BEGINS_WITH_REGION.test(original)) return match;
    const name = original.slice(cut);
    return {
      ...match,
      original: name,
      position: { start: position.start + cut, end: position.end },
    };
  });
}
