// A short name shares the entry, and so the token, of the full name that it stands for.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { fullNamesFor, isFullNameOfAlias, shortFormGroupOf } from '#shared/entities/org-alias.ts';
import { unquotedName } from '#shared/entities/org-suffix.ts';
import { groupBy } from '#shared/group-by.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { makePseudonymKey, textOfKey } from '../entity-keys.ts';
import type { IncomingEntity } from '../review-entity.ts';

/** The organisations of a document as they are written, by their comparison form. */
type OrgNames = ReadonlyMap<string, string>;
export type OrgAliasResolver = (shortName: string, orgNames: OrgNames, position?: number) => string | null;

const LONGEST_NAME = 80;
const LONGEST_DEFINITION = 64;
/** What a bracket says before the short name: a number, a former name, who represents the company. */
const LONGEST_REMARK = 200;
/** A line of a PDF may end anywhere in them. */
const DEFINING_WORDS = ['以下简称为', '以下简称', '简称为', '简称作', '下称', '简称', '以下称', '又称']
  .map((words) => [...words].join('\\s*'))
  .join('|');
const QUOTED = '["“‘「『][^"”’」』]{1,40}["”’」』]';
const OR = '(?:或者?|[、/])';
/**
 * （以下简称“甲乙公司”）, （法定代表人李明，下称甲乙公司）, （“甲乙公司”）, ，以下简称甲乙公司，
 */
const ORG_DEFINITION_PATTERN = new RegExp(
  `(?:${DEFINING_WORDS})\\s*为?[：:、]?\\s*|[(（](?=\\s*${QUOTED}(?:\\s*${OR}\\s*${QUOTED})*\\s*[)）])`,
  'g',
);
const OTHER_NAME = new RegExp(OR);
/** Up to a comma or the end of the bracket; a name may have brackets of its own. */
const NAMES_AT_START = /^(?:[^，,；;。()（）]|[(（][^()（）]*[)）])+/;
const COMMA_AT_END = /[，,]\s*$/;
const LINE_END = /\s*\n\s*/g;
const OUTER_QUOTE = /^["“”‘’'「『]|["“”‘’'」』]$/g;
/** With its brackets, or 甲（北京）科技有限公司 and 乙（上海）科技有限公司 would both be 科技有限公司. */
const NAME_AT_END = /[\u4e00-\u9fa5A-Za-z\d·()（）-]+$/;

function orgNamesOf(entities: readonly IncomingEntity[]): OrgNames {
  const orgs = entities.filter(({ type }) => normalizeEntityType(type) === 'org_name');
  const texts = new Set(orgs.map(({ text, original }) => (text || original || '').trim()));
  return new Map([...texts].map((text) => [unquotedName(text), text]));
}

/** What was read as the full name often begins too early; a finding that ends it knows better. */
function resolveOrgFullName(text: string, fullName: string | undefined, orgNames: OrgNames): string | null {
  const full = unquotedName(fullName ?? '');
  for (let start = 0; start < full.length; start++) {
    const found = orgNames.get(full.slice(start));
    if (found && isFullNameOfAlias(text, found)) return found;
  }
  return full && isFullNameOfAlias(text, full) ? full : null;
}

/** Where the bracket opens in which the text at `end` stands; -1 outside of one. */
function openBracketBefore(text: string, end: number): number {
  let depth = 0;
  for (let at = end - 1; at >= Math.max(0, end - LONGEST_REMARK); at--) {
    if (')）'.includes(text[at])) depth++;
    else if ('(（'.includes(text[at]) && --depth < 0) return at;
  }
  return -1;
}

interface Definition {
  shortName: string;
  fullName: string | undefined;
  start: number;
  /** Without one, what stands before a comma may be anything. */
  isInBracket: boolean;
}

function definitionsAt(text: string, opening: string, index: number): Definition[] {
  const start = index + opening.length;
  const bracket = '(（'.includes(opening) ? index : openBracketBefore(text, index);
  const isInBracket = bracket >= 0;
  const before = text.slice(
    Math.max(0, (isInBracket ? bracket : index) - LONGEST_NAME),
    isInBracket ? bracket : index,
  );
  if (!isInBracket && !COMMA_AT_END.test(before)) return [];
  const fullName = NAME_AT_END.exec(before.replace(COMMA_AT_END, '').trimEnd().replace(LINE_END, ''))?.[0];
  const [names = ''] = NAMES_AT_START.exec(text.slice(start, start + LONGEST_DEFINITION)) ?? [];
  return names
    .split(OTHER_NAME)
    .map((name) => withoutSpace(name).replace(OUTER_QUOTE, ''))
    .map((shortName) => ({ shortName, fullName, start, isInBracket }));
}

export function buildOrgAliasResolver(documentText: string): OrgAliasResolver {
  const definitions = [...documentText.matchAll(ORG_DEFINITION_PATTERN)].flatMap(({ 0: opening, index }) =>
    definitionsAt(documentText, opening, index),
  );
  const definitionsOf = groupBy(definitions, ({ shortName }) => shortName);
  return (shortName, orgNames, position = 0) => {
    const nearestFirst = definitionsOf
      .get(withoutSpace(shortName))
      ?.toSorted((a, b) => Math.abs(a.start - position) - Math.abs(b.start - position));
    for (const { fullName, isInBracket } of nearestFirst ?? []) {
      const resolved = resolveOrgFullName(shortName, fullName, orgNames);
      if (resolved && (isInBracket || orgNames.has(unquotedName(resolved)))) return resolved;
    }
    return null;
  };
}

/** 锦川公司 for 成都锦川建材有限公司. The short name itself when it can be several organisations of the document. */
function fittingNames(orgNames: OrgNames): (shortName: string) => string | null {
  const groups = groupBy(orgNames.keys(), shortFormGroupOf);
  return (written) => {
    const shortName = unquotedName(written);
    const full = fullNamesFor(shortName, groups.get(shortFormGroupOf(shortName)));
    return full.length > 1 ? written : (orgNames.get(full[0]) ?? null);
  };
}

/**
 * The keys of short names, each with the key of its full name, or with itself where that stays open. What one mention
 * knows holds for all, since a key has one token.
 */
export function fullNameKeysOf(
  entities: readonly IncomingEntity[],
  definedIn: OrgAliasResolver,
): Map<string, string> {
  const orgNames = orgNamesOf(entities);
  const fittingName = fittingNames(orgNames);
  const fullKeys = new Map<string, string>();
  for (const { type, text: reviewed, original, canonicalKey, meta, startOffset } of entities) {
    if (normalizeEntityType(type) !== 'org_name') continue;
    const text = reviewed || original || '';
    const key = makePseudonymKey(type, text);
    if (fullKeys.has(key)) continue;
    const fullName =
      resolveOrgFullName(text, canonicalKey && textOfKey(canonicalKey), orgNames) ??
      resolveOrgFullName(text, meta?.fullName, orgNames) ??
      definedIn(text, orgNames, startOffset) ??
      (canonicalKey ? null : fittingName(text));
    const fullKey = fullName && makePseudonymKey(type, fullName);
    if (fullKey) fullKeys.set(key, fullKey);
  }
  // A short name may have a shorter one. Full names grow along such a chain, so it ends.
  for (const [key, fullKey] of fullKeys) {
    let last = fullKey;
    for (let next = fullKeys.get(last); next && next.length > last.length; next = fullKeys.get(last))
      last = next;
    fullKeys.set(key, last);
  }
  return fullKeys;
}
