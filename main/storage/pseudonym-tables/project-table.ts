// The table of a project holds the pseudonyms of all its documents. Each place names its document, and one in a
// spreadsheet its cell too: "名单.xlsx:sheet1:b12:value".

import { basename, parse } from 'node:path';
import { ROLES } from '#main/engine/names/roles.ts';
import { isDistinctPseudonym, isOneWord } from '#shared/entities/distinct-pseudonym.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { replaceSpans } from '#shared/replace-spans.ts';
import { textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { documentsIn, mostAlike, printsOf } from './copy-notes.ts';
import {
  type CopyNote,
  type FormPlace,
  metaOf,
  type PseudonymMappingTable,
  type TokenOccurrence,
} from './table.ts';

/** What exports and restores append: "合同_已脱敏.docx", "合同 (2).docx". Another document goes on: "合同2.docx". */
const ADDED = /^(?:$|[\s_\-.(（])/;

const IN_BRACKETS = /【[^【】]+】/g;

/** What other documents call their parties: earlier versions let it be typed without brackets. */
const ROLE =
  /^\p{Script=Han}{1,4}(?:[方人者商员告]|单位)$|^(?:目标|标的|项目)公司$|^(?:the )?(?:party( \w)?|company|client|customer|buyer|seller|purchaser|supplier|vendor|lender|borrower|lessor|lessee|landlord|tenant|employer|employee|contractor|guarantor|plaintiff|defendant)$/iu;

/** Whoever writes 甲, 出借人 or 公司 means no other document's, as he does with 星辰公司 and Tom Lee. */
function isMereWord(token: string): boolean {
  const text = token.trim();
  if (text.length < 2) return true;
  return !isDistinctPseudonym(text) && (isOneWord(text) || ROLE.test(text) || ROLES.includes(text));
}

const isOf = (documentName: string, { sourceFile }: TokenOccurrence) =>
  sourceFile === documentName || textOf(sourceFile).startsWith(`${documentName}:`);

const isOfAny = (documents: readonly string[], place: TokenOccurrence) =>
  documents.some((name) => isOf(name, place));

/**
 * The table as if it were that of the returned document alone, as far as its text or its name says which one it is. What left
 * with others only has no business in it: whoever works on a contract with 【乙方某公司二】 and writes 【乙方某公司】 doesn't mean
 * the seller of another one. A new text may name anybody.
 */
export function tableOfDocument(
  table: PseudonymMappingTable,
  returnedPath: string,
  text = '',
  isReport = false,
): PseudonymMappingTable {
  const { scope, sourceFiles = [], outputNames = {} } = metaOf(table);
  if (scope !== 'project' || !Array.isArray(table.occurrences)) return table;
  const names = [...sourceFiles.map((source) => [source, source]), ...Object.entries(outputNames)];
  const { copies = [] } = table;
  const named = sourceOf(basename(returnedPath), names);
  const documentsOf = (read: string) => {
    const prints = printsOf(read);
    const known = mostAlike(copies, prints) ?? named;
    return { documentName: known, documents: documentsIn(copies, prints, { known, named }) };
  };
  const asWritten = documentsOf(text);
  const asItLeft =
    asWritten.documents.length > 0 ? asWritten : documentsOf(withTokens(text, table.occurrences));
  const { documentName, documents } = asItLeft.documents.length > 0 ? asItLeft : asWritten;
  const sources = documentName === undefined ? documents : [documentName];
  if (sources.length === 0) return table;
  const ofOtherDocuments = [...tokensOfOthers(table, documents)];
  const words = ofOtherDocuments.filter(isMereWord);
  const foreign = new Set(isReport ? words : ofOtherDocuments);
  const occurrences = table.occurrences.filter(
    (place) => isOfAny(sources, place) && trimmedTextOf(place.original),
  );
  const own = new Set(occurrences.map(({ token }) => token));
  // Other documents may have written the same name in full, or with other brackets.
  const isOfOthers = (token: string) => !own.has(token) && !foreign.has(token);
  const ofOthers = <Value>(record: Readonly<Record<string, Value>> = {}) =>
    Object.fromEntries(Object.entries(record).filter(([token]) => isOfOthers(token)));
  return {
    ...table,
    mappings: ofOthers(table.mappings),
    details: table.details?.filter(({ pseudonym }) => isOfOthers(pseudonym)),
    entityMap: ofOthers(table.entityMap),
    occurrences,
    foreignTokens: [...foreign].filter((token) => !isMereWord(token)),
    formPlaces: table.formPlaces?.filter(({ sourceFile }) => sources.includes(sourceFile)),
  };
}

/** Whoever restores a document once more has names in it where its copy had pseudonyms. */
function withTokens(text: string, occurrences: readonly TokenOccurrence[]): string {
  const tokens = new Map(occurrences.map(({ original, token }) => [trimmedTextOf(original), token]));
  const places = [...findPatternMatches(text, [...tokens.keys()]).values()].flat();
  places.sort((a, b) => a.start - b.start || b.end - a.end);
  return replaceSpans(
    text,
    places.map(({ pattern, start, end }) => ({ start, end, replacement: tokens.get(pattern) ?? '' })),
  );
}

/** Those that none of these documents left with. Without any document, nobody can say. */
function tokensOfOthers(
  { mappings, occurrences = [] }: PseudonymMappingTable,
  documents: readonly string[],
): Set<string> {
  const foreign = new Set<string>();
  if (documents.length === 0) return foreign;
  const own = new Set(occurrences.filter((place) => isOfAny(documents, place)).map(({ token }) => token));
  for (const { token } of occurrences) if (!own.has(token)) foreign.add(token);
  // 【机构001】【地址001】 stands for a text that both cover, and has no place of its own.
  for (const token of Object.keys(mappings))
    if (!own.has(token) && token.match(IN_BRACKETS)?.some((part) => foreign.has(part))) foreign.add(token);
  return foreign;
}

/** Each source stands there with a name that its copies may bear. */
function sourceOf(returned: string, names: readonly string[][]): string | undefined {
  const { name, ext } = parse(returned.toLowerCase());
  const ranked = names
    .flatMap(([source, outputName]) => {
      const own = parse(outputName.toLowerCase());
      const added = name.slice(own.name.length);
      if (!name.startsWith(own.name) || !ADDED.test(added)) return [];
      // Copies of documents that differ only in their format are marked with it: "合同_DOCX_已脱敏.md".
      const isMarked = added.startsWith(`_${own.ext.slice(1)}_`);
      return { source, rank: own.name.length * 4 + (isMarked ? 2 : 0) + (own.ext === ext ? 1 : 0) };
    })
    .sort((a, b) => b.rank - a.rank);
  return ranked[0]?.rank === ranked[1]?.rank ? undefined : ranked[0].source;
}

/** What is noted of these copies takes the place of what was noted of them before. */
export function withCopies(
  table: PseudonymMappingTable,
  copies: readonly CopyNote[] = [],
  formPlaces: readonly FormPlace[] = [],
): PseudonymMappingTable {
  const names = new Set(copies.map(({ sourceFile }) => sourceFile));
  const ofOthers = <Note extends { sourceFile: string }>(notes: readonly Note[] = []) =>
    notes.filter(({ sourceFile }) => !names.has(sourceFile));
  return {
    ...table,
    copies: [...ofOthers(table.copies), ...copies],
    formPlaces: [...ofOthers(table.formPlaces), ...formPlaces],
  };
}

/**
 * What the writing of a document has found out about its originals takes the place of what the review knew of them.
 * The document then comes last.
 */
export function withDocumentPlaces(
  table: PseudonymMappingTable,
  documentName: string,
  places: readonly TokenOccurrence[],
): PseudonymMappingTable {
  const written = new Set(places.map(({ token }) => token));
  // The masking of a Word file doesn't know what stands in its pictures alone, which the Markdown copy has as text.
  const others = (table.occurrences ?? []).filter(
    (place) => !isOf(documentName, place) || !written.has(place.token),
  );
  return {
    ...table,
    occurrences: [...others, ...places.map((place) => ({ ...place, sourceFile: documentName }))],
  };
}

/** Only the writing of a workbook finds out what the results of its formulas show of its originals. */
export function withParts(
  table: PseudonymMappingTable,
  documentName: string,
  places: readonly TokenOccurrence[],
): PseudonymMappingTable {
  const others = (table.occurrences ?? []).filter((place) => !(place.isPart && isOf(documentName, place)));
  const parts = places.filter(({ isPart }) => isPart);
  return {
    ...table,
    occurrences: [
      ...others,
      ...parts.map((place) => ({ ...place, sourceFile: `${documentName}:${place.sourceFile}` })),
    ],
  };
}

/** The table with what an earlier state of it knew of this document. */
export function withNotesOf(
  table: PseudonymMappingTable,
  documentName: string,
  earlier: PseudonymMappingTable,
): PseudonymMappingTable {
  const isOwn = (note: { sourceFile?: string }) => note.sourceFile === documentName;
  const replaced = <Note extends { sourceFile?: string }>(
    now: readonly Note[] = [],
    then: readonly Note[] = [],
  ) => [...now.filter((note) => !isOwn(note)), ...then.filter(isOwn)];
  const isPlace = (place: TokenOccurrence) => isOf(documentName, place);
  return {
    ...table,
    occurrences: [
      ...(table.occurrences ?? []).filter((place) => !isPlace(place)),
      ...(earlier.occurrences ?? []).filter(isPlace),
    ],
    copies: replaced(table.copies, earlier.copies),
    formPlaces: replaced(table.formPlaces, earlier.formPlaces),
  };
}
