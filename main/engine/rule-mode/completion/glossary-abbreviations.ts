import {
  DEFINITION_ENDINGS,
  NEVER_SHORT_FORMS,
  PUNCTUATION,
  standsInOrder,
} from '#main/engine/names/known/org-abbreviations.ts';
import { indexOrgSpans, propagatedOrg } from '#main/engine/names/known/org-consistency.ts';
import { isJudgmentLike } from '#main/engine/routing/judgment-text.ts';
import { isOrgFragment } from '#main/entities/organisations/org-name-validation.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';

// 甲乙科技：指北京甲乙科技有限公司
const NAME_CHARACTERS = '\u4e00-\u9fa5A-Za-z0-9（）()';
const DEFINITION = new RegExp(
  `([${NAME_CHARACTERS}]{2,16}?)\\s{0,20}[:：]?\\s{0,20}[是系即为]?指[:：]?\\s{0,20}` +
    `([${NAME_CHARACTERS}·]{2,40}?(?:${DEFINITION_ENDINGS.join('|')}))`,
);
/** The longest stretch of a definition before and after its 指. */
const DEFINITION_REACH = { before: 60, after: 80 };

/** Spreads the short forms that glossary sentences and glossary tables define. */
export function backfillGlossaryAbbreviations(
  matches: PIIMatch[],
  text: string,
  documentType: string,
): PIIMatch[] {
  if (!text || isJudgmentLike(text, documentType)) return matches;
  const shortForms = [...new Set([...definedShortForms(text), ...glossaryAliases(matches)])];
  const taken = indexOrgSpans(matches);
  const occurrences = findPatternMatches(text, shortForms);
  for (const shortForm of shortForms) {
    for (const span of occurrences.get(shortForm) ?? []) {
      if (taken.overlaps(span)) continue;
      taken.add(span, span);
      matches.push(propagatedOrg(text, shortForm, span, 0.9, { source: 'glossary_abbrev_fulltext' }));
    }
  }
  return matches;
}

function definedShortForms(text: string): string[] {
  const found: string[] = [];
  let from = 0;
  for (let at = text.indexOf('指'); at >= 0; at = text.indexOf('指', at + 1)) {
    const start = Math.max(from, at - DEFINITION_REACH.before);
    const definition = DEFINITION.exec(text.slice(start, at + DEFINITION_REACH.after));
    if (!definition) continue;
    from = start + definition.index + definition[0].length;
    at = Math.max(at, from - 1);
    const [subject, fullName] = [definition[1].trim(), definition[2].trim()];
    if (isShortForm(subject) && subject !== fullName && standsInOrder(subject, fullName)) found.push(subject);
  }
  return found;
}

function glossaryAliases(matches: readonly PIIMatch[]): string[] {
  return matches
    .filter(
      ({ type, meta }) =>
        type === 'org_name' && meta?.source === 'table_glossary_docx' && meta.matchMode === 'glossary_alias',
    )
    .map(({ original }) => original.trim())
    .filter(isShortForm);
}

function isShortForm(text: string): boolean {
  if (text.length < 3 || text.length > 16 || NEVER_SHORT_FORMS.has(text)) return false;
  return !PUNCTUATION.test(text) && !isOrgFragment(text);
}
