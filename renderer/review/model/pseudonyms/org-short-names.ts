// A short name shares the entry, and so the token, of the full name that it stands for.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { isFullNameOfAlias } from '#shared/entities/org-alias.ts';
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
/** A line of a PDF may end anywhere in them. */
const DEFINING_WORDS = ['以下简称为', '以下简称', '简称为', '简称作', '下称', '简称', '以下称', '又称']
  .map((words) => [...words].join('\\s*'))
  .join('|');
// （以下简称“甲乙公司”）
const ORG_DEFINITION_PATTERN = new RegExp(`[(（]\\s*(?:${DEFINING_WORDS})\\s*为?[：:、]?\\s*`, 'g');
const LINE_END = /\s*\n\s*/g;
const OUTER_QUOTE = /^["“”‘’']|["“”‘’']$/g;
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

/** The text up to the bracket that closes the one which is open at `start`. */
function textInBracket(text: string, start: number): string {
  const ahead = text.slice(start, start + LONGEST_DEFINITION);
  let depth = 1;
  for (const { 0: bracket, index } of ahead.matchAll(/[()（）]/g)) {
    depth += '(（'.includes(bracket) ? 1 : -1;
    if (depth === 0) return ahead.slice(0, index);
  }
  return '';
}

export function buildOrgAliasResolver(documentText: string): OrgAliasResolver {
  const definitions = [...documentText.matchAll(ORG_DEFINITION_PATTERN)].map(({ 0: opening, index }) => ({
    shortName: withoutSpace(textInBracket(documentText, index + opening.length)).replace(OUTER_QUOTE, ''),
    fullName: NAME_AT_END.exec(
      documentText
        .slice(Math.max(0, index - LONGEST_NAME), index)
        .trimEnd()
        .replace(LINE_END, ''),
    )?.[0],
    start: index + opening.length,
  }));
  const definitionsOf = groupBy(definitions, ({ shortName }) => shortName);
  return (shortName, orgNames, position = 0) => {
    const nearestFirst = definitionsOf
      .get(withoutSpace(shortName))
      ?.toSorted((a, b) => Math.abs(a.start - position) - Math.abs(b.start - position));
    for (const { fullName } of nearestFirst ?? []) {
      const resolved = resolveOrgFullName(shortName, fullName, orgNames);
      if (resolved) return resolved;
    }
    return null;
  };
}

/**
 * The keys of short names, each with the key of its full name. What one mention knows holds for all, since a key
 * has one token.
 */
export function fullNameKeysOf(
  entities: readonly IncomingEntity[],
  definedIn: OrgAliasResolver,
): Map<string, string> {
  const orgNames = orgNamesOf(entities);
  const fullKeys = new Map<string, string>();
  for (const { type, text: reviewed, original, canonicalKey, meta, startOffset } of entities) {
    if (normalizeEntityType(type) !== 'org_name') continue;
    const text = reviewed || original || '';
    const key = makePseudonymKey(type, text);
    if (fullKeys.has(key)) continue;
    const fullName =
      resolveOrgFullName(text, canonicalKey && textOfKey(canonicalKey), orgNames) ??
      resolveOrgFullName(text, meta?.fullName, orgNames) ??
      definedIn(text, orgNames, startOffset);
    const fullKey = fullName && makePseudonymKey(type, fullName);
    if (fullKey && fullKey !== key) fullKeys.set(key, fullKey);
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
