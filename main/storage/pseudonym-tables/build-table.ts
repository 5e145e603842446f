// From the reviewed matches of an export to the table that leads its pseudonyms back.
import { turnTaker } from '#main/base/long-work.ts';
import { restoreBasisOf } from '#main/office/pseudonyms/restore-basis.ts';
import { normalizeEntityIdentityText, removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isFuzzedAmount, leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { longestEntityRestoreText } from '#shared/entities/restore-text.ts';
import { codedError } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import type { RestoreGroup } from '#shared/joined-pseudonyms.ts';
import { countPatternOccurrences } from '#shared/literal-finder.ts';
import { fieldsOf, isFiniteNumber, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { noteCopy } from './copy-notes.ts';
import { buildOverlappingPseudonymGroups } from './overlap-groups.ts';
import type { EntityForm, PseudonymMappingTable, TokenDetail, TokenOccurrence } from './table.ts';

/** 【姓名001】 */
const BRACKETED = /^【.+】$/s;
const ONLY_ASTERISKS = /^\*+$/;

interface Sighting {
  match: PIIMatch;
  occurrence: TokenOccurrence & Required<Pick<TokenOccurrence, 'entityType' | 'role'>>;
}

export function buildPseudonymTable(
  matches: readonly PIIMatch[],
  sourceFile?: string,
): PseudonymMappingTable {
  const selected = pseudonymisedIn(matches);
  const sightings = sightingsOf(selected, sourceFile);
  const entities = [...groupBy(sightings, ({ occurrence }) => occurrence.token)].map(([token, own]) =>
    describeToken(token, own),
  );
  const mappings = new Map(entities.map(({ detail, canonical }) => [detail.pseudonym, canonical]));
  const fuzzed = matches.filter(isFuzzedAmount);
  const vagueTexts = [...new Set(fuzzed.map(({ masked }) => textOf(masked)).filter(Boolean))];
  addJoinedTokens(mappings, matches, vagueTexts);
  assertAmountsStayVague([...mappings.keys()], vagueTexts);
  if (selected.some((match) => !mappings.get(tokenOf(match)))) {
    throw new Error('存在缺少原文的假名映射，已停止导出；请检查审查实体后重试');
  }

  const details = entities.map(({ detail }) => detail);
  const byType = [...groupBy(details, ({ entityType }) => entityType)];
  return {
    _meta: {
      version: '0.6',
      createdAt: new Date().toISOString(),
      ...(sourceFile && { sourceFile }),
      totalMappings: details.length,
      byType: Object.fromEntries(byType.map(([type, tokens]) => [type, tokens.length])),
      restoreStrategy: 'token-canonical',
      restoreTextPolicy: 'entity-compact-longest-v3',
      irreversibleAmountCount: fuzzed.length,
    },
    mappings: Object.fromEntries(mappings),
    details,
    entityMap: Object.fromEntries(
      entities.map(({ canonical, detail: { pseudonym, subjectIds, entityType, forms } }) => [
        pseudonym,
        { canonical, subjectIds, entityType, forms },
      ]),
    ),
    occurrences: sightings.map(({ occurrence }) => occurrence),
  };
}

function pseudonymisedIn(matches: readonly PIIMatch[]): PIIMatch[] {
  return inDocumentOrder(matches).filter((match) => leavesAsPseudonym(match) && tokenOf(match));
}

function sightingsOf(selected: readonly PIIMatch[], sourceFile: string | undefined): Sighting[] {
  return selected
    .map((match) => sightingOf(match, sourceFile))
    .filter(({ occurrence }) => occurrence.original);
}

/** `texts`: the reviewed text of each document that has one, by its name. */
export async function noteCopies(
  matches: readonly PIIMatch[],
  sourceFile: string | undefined,
  texts: Readonly<Record<string, string>> = {},
): Promise<Required<Pick<PseudonymMappingTable, 'copies' | 'formPlaces'>>> {
  const nameOf = ({ meta }: PIIMatch) => textOf(meta?.sourceFile) || sourceFile;
  const byName = groupBy(matches, nameOf);
  const notes: ReturnType<typeof noteCopy>[] = [];
  const letOthersIn = turnTaker();
  for (const [name, text] of Object.entries(texts)) {
    await letOthersIn();
    const own = byName.get(name) ?? [];
    notes.push(noteCopy(name, text, own, sightingsOf(pseudonymisedIn(own), name)));
  }
  return { copies: notes.map(({ copy }) => copy), formPlaces: notes.flatMap(({ forms }) => forms) };
}

function tokenOf({ masked, meta }: PIIMatch): string {
  const written = textOf(masked);
  if (BRACKETED.test(written)) return written;
  return typeof meta.pseudonym === 'string' ? meta.pseudonym : written.trim();
}

const pageOf = (match: PIIMatch): number | undefined => match.pageNumber ?? match.meta?.pageNumber;

function inDocumentOrder(matches: readonly PIIMatch[]): PIIMatch[] {
  return matches
    .map((match, index) => ({ match, page: pageOf(match) ?? 0, start: match.position?.start ?? index }))
    .sort((a, b) => a.page - b.page || a.start - b.start)
    .map(({ match }) => match);
}

function sightingOf(match: PIIMatch, tableSource: string | undefined): Sighting {
  const { meta, position } = match;
  const kept = trimmedTextOf(meta.restoreOriginal);
  // What recognition misread doesn't come back.
  const corrected = trimmedTextOf(fieldsOf(meta.ocrTextCorrection).correctedText);
  const original =
    corrected || (kept && !ONLY_ASTERISKS.test(kept) ? kept : trimmedTextOf(match.original || match.text));
  const role = restoreBasisOf(match, original);
  const sourceFile = typeof meta.sourceFile === 'string' ? meta.sourceFile : tableSource;
  const pageNumber = pageOf(match);
  const occurrence = {
    token: tokenOf(match),
    original,
    entityType: textOf(meta.pseudonymBaseType) || match.type || 'other',
    role,
    ...(role === 'definedAlias' && { aliasOf: trimmedTextOf(meta.fullName) }),
    ...(sourceFile !== undefined && { sourceFile }),
    ...(isFiniteNumber(pageNumber) && { pageNumber }),
    ...(position && { position: { start: position.start, end: position.end } }),
  };
  return { match, occurrence };
}

function describeToken(
  token: string,
  sightings: readonly Sighting[],
): { canonical: string; detail: TokenDetail } {
  const occurrences = sightings.map(({ occurrence }) => occurrence);
  const forms = [...groupBy(occurrences, ({ role, original }) => `${role}:${original}`).values()].map(
    (same): EntityForm => {
      const { original, role, aliasOf } = same[0];
      return { original, role, count: same.length, ...(aliasOf && { aliasOf }) };
    },
  );
  const canonical =
    longestEntityRestoreText(occurrences.flatMap(({ original, aliasOf }) => [original, aliasOf])) ?? '';
  const detail = {
    entityType: occurrences[0].entityType,
    normalized: normalizeEntityIdentityText(canonical),
    pseudonym: token,
    subjectIds: [...new Set(sightings.map(({ match }) => textOf(match.meta.subjectId)).filter(Boolean))],
    createdAt: Date.now(),
    occurrences: sightings.length,
    forms,
  };
  return { canonical, detail };
}

function addJoinedTokens(
  mappings: Map<string, string>,
  matches: readonly PIIMatch[],
  vagueTexts: readonly string[],
): void {
  const exact = matches.filter((match) => !isFuzzedAmount(match));
  const noted = matches.flatMap(({ meta }): Partial<RestoreGroup>[] =>
    Array.isArray(meta?.markdownRestoreGroups) ? meta.markdownRestoreGroups : [],
  );
  const groups = groupBy([...buildOverlappingPseudonymGroups(exact), ...noted], ({ token }) => token);
  for (const [token, same] of groups) {
    if (!token || vagueTexts.some((vague) => token.includes(vague))) continue;
    const originals = same.map(({ original }) => original);
    // 【*某1】 is what may be left of 【王某1】 and of 【李某1】. It stays, and the user hears of it.
    const isAnybody = token.includes('*') && new Set(originals.map(removeEntityTextSpaces)).size > 1;
    if (isAnybody) continue;
    const known = [mappings.get(token), ...originals];
    const longest = longestEntityRestoreText(known);
    // Nothing else in the table knows where the blanks of "Tom Lee" were.
    const written = known.find((text) => removeEntityTextSpaces(text) === longest);
    if (written) mappings.set(token, written);
  }
}

/** A restore would put an exact text into a figure that was made vague on purpose. */
function assertAmountsStayVague(keys: readonly string[], vagueTexts: readonly string[]): void {
  const counts = countPatternOccurrences(vagueTexts.join('\0'), keys);
  if ([...counts.values()].some((count) => count > 0)) {
    throw codedError('AMOUNT_FUZZ_RESTORE_COLLISION', '普通假名与模糊金额重合，请更换普通假名后重新导出');
  }
}
