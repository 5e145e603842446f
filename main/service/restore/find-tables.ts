// Which pseudonym table belongs to documents that came back. Their names say nothing: two matters have an 起诉状.md
// each, and 【姓名001】 stands in both. What tells is the text around the pseudonyms, of which each table keeps a note.
// The right table may be on another computer, so that being more like than all others here proves nothing either.
import type { FindTablesAnswer, FindTablesRequest, RestoreProgress } from '#bridge/contract/pseudonym.ts';
import { pseudonymSpelling } from '#main/entities/pseudonym-spelling.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import {
  areTelling,
  figuresAt,
  isAlike,
  isInPlace,
  likeness,
  notedFigures,
  ownFigurePlaces,
  type Prints,
  printsOf,
  printsOnlyIn,
  sharedPrints,
  withJoinedFigures,
} from '#main/storage/pseudonym-tables/copy-notes.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { PseudonymMappingTable } from '#main/storage/pseudonym-tables/table.ts';
import { isDistinctPseudonym } from '#shared/entities/distinct-pseudonym.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { surnameOf } from '#shared/entities/surnames.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { ListedPseudonymTable, RestoreCandidate } from '#shared/pseudonym-table.ts';
import { isRecord, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { readDocumentText } from './document-text.ts';
import { unrestoredTokensIn } from './unrestored-tokens.ts';

const NAMED = 4;
const READ_AT_ONCE = 16;
/** A workbook may hold tens of thousands of pseudonyms. */
const MOST_PLACED = 500;
const NAME_TYPES = ['name_cn', 'org_name', 'org'];
const BRACKETED = /【[^【】]{1,256}】/g;
const WHOLE_IN_BRACKETS = /^【[^【】]+】$/;
const AT_ITS_ENDS = /^[【［[〔〖⟦]|[】］\]〕〗⟧]$/g;

/** What only one of two tables knows of a text decides between them, unless the other knows a good part as well. */
const TELLING_PRINTS = 3;
const CLEAR_MAJORITY = 4;
/** So many come from a sentence that was taken over. */
const FOREIGN_PRINTS = 12;
const MOSTLY = 0.5;
/** So many figures and surnames of its own a document shares with no other client's copy of the same form. */
const TELLING_SIGNS = 6;
const LEAST_FIGURES = 2;
/** Two may be those who sign for the user's own firm, in a colleague's contract of the same day as well. */
const LEAST_SURNAMES = 3;
/** They are enough where no other name is in the document. */
const SURNAMES_OF_PARTIES = 2;

interface Returned {
  /** With its pseudonyms and figures in their usual form. */
  text: string;
  bracketed: ReadonlySet<string>;
  prints: Prints;
  figures: Prints;
  /** Those of them that an earlier version noted. */
  earlierFigures: Prints;
  figurePlaces: ReturnType<typeof ownFigurePlaces>;
  /** Whatever looks like one, with or without brackets. */
  pseudonyms: readonly string[];
  /** In simplified characters, which it may have left with. */
  simplified?: Returned;
}

/** What a table knows of one document. */
interface Evidence {
  /** As it was read for this table. */
  document?: Returned;
  tokens: string[];
  /** Two tables that answer alike are as good as one. */
  answers: string;
  mappings: PseudonymMappingTable['mappings'];
  like?: ReturnType<typeof likeness>;
  /** Against those of its copy. An edit may add figures or take some out; another client's copy has other ones. */
  ownFigures: 'same' | 'edited' | 'other';
  /** Those of the document that its copies had. Without any, the table says nothing about the others. */
  figures: Prints;
  /** Its copies had some, and none of them came back: whoever fills in the same form anew writes his own date. */
  lacksFigures?: boolean;
  /** Those that stand there in the same words. Some date or other is in many documents. */
  figuresInPlace: readonly number[];
  originals: ReadonlySet<string>;
  /** From a token of the document to a person or company. */
  names: ReadonlyMap<string, string>;
}

interface Owner {
  table: ListedPseudonymTable;
  answers: string;
  /** A passage comes from another copy. */
  isMixed: boolean;
  isProven: boolean;
}

interface Candidate {
  table: ListedPseudonymTable;
  names: string[];
  evidence: Evidence[];
}

export async function findRestoreTables(
  { inputPaths }: Pick<FindTablesRequest, 'inputPaths'>,
  tables: Pick<PseudonymMappingStore, 'list' | 'read'>,
  legacyOffice: Pick<LegacyOfficeService, 'importLegacyToDocx'>,
  onProgress: (progress: RestoreProgress) => void = () => undefined,
): Promise<Extract<FindTablesAnswer, { success: true }>> {
  const returned: (Returned | undefined)[] = [];
  for (const path of inputPaths) {
    // What is wrong with the document is told by its restore.
    const text = await readDocumentText(path, legacyOffice).catch(() => undefined);
    returned.push(text === undefined ? undefined : returnedOf(text));
  }
  async function candidateOf(table: ListedPseudonymTable): Promise<Candidate> {
    // One that can't be read stays in the list, and says why when it is chosen.
    const content = await tables.read(table.id).catch((): PseudonymMappingTable => ({ mappings: {} }));
    const evidence = returned.map((document) => evidenceOf(content, document));
    const known = new Set(evidence.flatMap(({ tokens }) => tokens));
    return { table, names: namesIn(content, known), evidence };
  }
  const listed = await tables.list();
  const candidates: Candidate[] = [];
  while (candidates.length < listed.length) {
    const next = listed.slice(candidates.length, candidates.length + READ_AT_ONCE);
    candidates.push(...(await Promise.all(next.map(candidateOf))));
    const percent = Math.round((100 * candidates.length) / listed.length);
    onProgress({ percent, message: `正在比对假名表 ${candidates.length}/${listed.length}` });
  }

  const scoreOf = ({ evidence }: Candidate) =>
    evidence.reduce((sum, { like }) => sum + (like?.ofReturned ?? 0), 0);
  const knownBy = ({ evidence }: Candidate) => new Set(evidence.flatMap(({ tokens }) => tokens)).size;
  // The list is newest first, and so are tables that are equally like the documents.
  candidates.sort((a, b) => scoreOf(b) - scoreOf(a) || knownBy(b) - knownBy(a));
  const owners = returned.map((document, index) => ownerOf(document, index, candidates));
  const matched = new Set(owners.map((owner) => (typeof owner === 'object' ? owner.table : owner)));
  const [only] = matched.size === 1 ? matched : [];
  const areProven = owners.every((owner) => typeof owner === 'object' && owner.isProven);
  // Of two exports of one project the later may know all that the earlier does.
  const fitsAll = ({ evidence }: Candidate) =>
    owners.every((owner, index) => typeof owner !== 'object' || owner.answers === evidence[index].answers);
  const isMixed = owners.some((owner) => owner === 'mixed' || (typeof owner === 'object' && owner.isMixed));
  const isDivided = candidates.length > 0 && !candidates.some(fitsAll);
  const doubt = isDivided ? 'divided' : isMixed ? 'mixed' : undefined;
  return {
    success: true,
    tables: candidates.map(
      (candidate): RestoreCandidate => ({
        ...candidate.table,
        names: candidate.names,
        knownTokens: knownBy(candidate),
      }),
    ),
    ...(returned.every(Boolean) && { tokenCount: countTokens(returned, candidates) }),
    ...(typeof only === 'object' && areProven && { matchedPath: only.filePath }),
    ...(doubt && { doubt }),
  };
}

const withoutBrackets = (token: string) =>
  pseudonymSpelling(removeEntityTextSpaces(token)).replace(AT_ITS_ENDS, '');

const usualForm = (token: string) => (WHOLE_IN_BRACKETS.test(token) ? removeEntityTextSpaces(token) : token);

function returnedOf(written: string): Returned {
  const text = withJoinedFigures(written.replace(BRACKETED, removeEntityTextSpaces));
  const bracketed = new Set(text.match(BRACKETED));
  const figurePlaces = ownFigurePlaces(text);
  const converted = pseudonymSpelling(written);
  return {
    text,
    bracketed,
    prints: printsOf(text),
    figures: figuresAt(figurePlaces),
    earlierFigures: figuresAt(
      new Map([...figurePlaces].filter(([, places]) => places.some(({ isLabelled }) => !isLabelled))),
    ),
    figurePlaces,
    pseudonyms: unrestoredTokensIn(written, { mappings: {} }),
    ...(converted !== written && { simplified: returnedOf(converted) }),
  };
}

function evidenceOf(table: PseudonymMappingTable, document: Returned | undefined): Evidence {
  const [written, converted] = [document, document?.simplified].map((one) => readEvidence(table, one));
  const isConverted =
    converted.tokens.length - written.tokens.length ||
    (converted.like?.ofReturned ?? 0) - (written.like?.ofReturned ?? 0);
  return isConverted > 0 ? converted : written;
}

function readEvidence(table: PseudonymMappingTable, document: Returned | undefined): Evidence {
  const nothing = {
    ...{ figures: new Uint32Array(), figuresInPlace: [], ownFigures: 'other' as const },
    ...{ originals: new Set<string>(), names: new Map<string, string>(), mappings: table.mappings },
  };
  if (!document) return { ...nothing, tokens: [], answers: '' };
  const isThere = (token: string) =>
    WHOLE_IN_BRACKETS.test(token) ? document.bracketed.has(usualForm(token)) : document.text.includes(token);
  const present = Object.keys(table.mappings).filter((token) => token.trim() && isThere(token));
  const copies = Array.isArray(table.copies) ? table.copies : [];
  const [like] = (present.length > 0 ? copies : [])
    .map((copy) => likeness(copy, document.prints))
    .sort((a, b) => b.ofReturned - a.ofReturned);
  // 甲 stands in any contract, so that the text around it has to speak for the table.
  const telling = present.filter(isDistinctPseudonym);
  const tokens = telling.length === 0 && like && isAlike(like) ? present : telling;
  const answers = JSON.stringify(tokens.sort().map((token) => [token, table.mappings[token]]));
  const shared = copies.map(notedFigures).map((noted) => ({
    noted,
    figures: sharedPrints(noted, document.figures),
  }));
  const figures = Uint32Array.from(new Set(shared.flatMap((copy) => [...copy.figures]))).sort();
  if (figures.length === 0) {
    const lacksFigures = shared.some(({ noted }) => noted.length > 0);
    return { ...nothing, document, tokens, answers, like, lacksFigures };
  }
  const has = (number: typeof Math.max) => (copy: (typeof shared)[number]) =>
    copy.figures.length === number(copy.noted.length, document.figures.length);
  const figuresInPlace = shared.flatMap((one, index) => {
    const copy = one.figures.length > 0 && likeness(copies[index], document.prints);
    const isThere = (figure: number) =>
      copy && isInPlace(copy, document.text, document.figurePlaces.get(figure) ?? []);
    return [...one.figures].filter(isThere);
  });
  const originals = new Set(Object.values(table.mappings).map(trimmedTextOf));
  const isName = nameTest(table);
  const names = new Map(
    tokens.filter(isName).map((token) => [token, trimmedTextOf(table.mappings[token])] as const),
  );
  const isEarlierNote = ({ noted }: (typeof shared)[number]) =>
    noted.length === document.earlierFigures.length &&
    noted.every((figure, index) => figure === document.earlierFigures[index]);
  const isSame = shared.some(has(Math.max)) || shared.some(isEarlierNote);
  const ownFigures = isSame ? 'same' : shared.some(has(Math.min)) ? 'edited' : 'other';
  const { mappings } = table;
  return { document, tokens, answers, mappings, like, ownFigures, figures, figuresInPlace, originals, names };
}

/**
 * Whether the document can be of no other matter, though its own table may be on another computer. Figures that stand in
 * the copies of other clients too come from a template or a letterhead, and prove nothing. The client is whom the document
 * names first: lawyers and courts are the same for many. An edit adds figures or takes some out; then the surnames that
 * the pseudonyms show have to speak for the table as well, and no other may know all pseudonyms. Of a contract's figures
 * often only its date stays readable: while no word has changed, that and three surnames are enough, one of them the client's.
 * The others may be lawyers who sign for all clients of a day.
 *
 * Dates alone never do: on one day a client signs the same contract with several suppliers or employees. Something has to
 * tell who the other party is: a number of this very contract, or surnames.
 */
function isProven(document: Returned, best: Evidence, all: readonly Evidence[]): boolean {
  const { tokens, like, ownFigures, names, originals: own } = best;
  const known = new Set(tokens.map(withoutBrackets));
  const knowsAll = document.pseudonyms.every((token) => known.has(withoutBrackets(token)));
  if (!like || ownFigures === 'other' || !knowsAll) return false;
  const places = findPatternMatches(document.text, tokens.map(usualForm));
  const placesOf = (token: string) => places.get(usualForm(token)) ?? [];
  const firstPlace = ([token]: [string, string]) => placesOf(token)[0]?.start ?? Number.POSITIVE_INFINITY;
  const [[, client] = []] = [...names].sort((a, b) => firstPlace(a) - firstPlace(b));
  const others = all.filter(({ originals }) => originals !== own && !(client && originals.has(client)));
  const common = new Set(others.flatMap(({ figuresInPlace }) => figuresInPlace));
  const figures = best.figures.filter((figure) => !common.has(figure));
  const people = [...names].filter(([, name]) => !others.some(({ originals }) => originals.has(name)));
  const isOnlyOne = all.every(
    ({ answers, tokens: { length } }) => answers === best.answers || length < tokens.length,
  );
  const surnames = countSurnames(people);
  const hasNumber = figures.some((figure) =>
    document.figurePlaces.get(figure)?.some(({ isShared }) => !isShared),
  );
  const hidesNobody = surnames >= SURNAMES_OF_PARTIES && [...names].every(showsSurname);
  if (!hasNumber && !hidesNobody && surnames < LEAST_SURNAMES) return false;
  const showsClient = people.some((person) => person[1] === client && showsSurname(person));
  const isUntouched = ownFigures === 'same' && like.ofReturned === 1 && like.ofNoted === 1;
  const hasSigns =
    (figures.length >= LEAST_FIGURES && figures.length + surnames >= TELLING_SIGNS) ||
    (isUntouched && figures.length > 0 && surnames >= LEAST_SURNAMES && showsClient);
  if (!(ownFigures === 'same' && areTelling(figures)) && !(isOnlyOne && hasSigns)) return false;
  const inPlace = tokens
    .slice(0, MOST_PLACED)
    .map((token) => isInPlace(like, document.text, placesOf(token)));
  return inPlace.includes(true) && !inPlace.includes(false);
}

const showsSurname = ([token, name]: [token: string, name: string]): boolean =>
  token.includes(`${surnameOf(name) ?? name[0]}某`);

/** Those that the pseudonyms show, as 【原告张某】 does. */
function countSurnames(people: [token: string, name: string][]): number {
  return new Set(people.filter(showsSurname).map(([, name]) => name[0])).size;
}

/** Of all tables here the one of a document, when no other comes near. */
function ownerOf(
  document: Returned | undefined,
  index: number,
  candidates: readonly Candidate[],
): Owner | 'mixed' | undefined {
  const ranked = candidates
    .map(({ table, evidence }) => ({ table, ...evidence[index] }))
    .filter(({ tokens }) => tokens.length > 0)
    .sort((a, b) => (b.like?.ofReturned ?? 0) - (a.like?.ofReturned ?? 0));
  const [best, ...others] = ranked;
  if (!document || !best?.like) return undefined;
  const rivals = others.filter(({ answers }) => answers !== best.answers);
  // A table without notes may be that of a document from the same template.
  const isUnnoted = rivals.some(({ like, tokens }) => !like && tokens.length >= best.tokens.length);
  if (isUnnoted || !isAlike(best.like)) return undefined;
  const contests = rivals.flatMap((rival) =>
    rival.like
      ? { rival, ours: printsOnlyIn(best.like!, rival.like), theirs: printsOnlyIn(rival.like, best.like!) }
      : [],
  );
  if (contests.some((contest) => isJoinedTo(best, contest))) return 'mixed';
  const doubts = contests.filter(
    ({ ours, theirs }) => ours < TELLING_PRINTS || ours < theirs * CLEAR_MAJORITY,
  );
  if (doubts.length === 0) {
    const isMixed = contests.some(({ theirs }) => theirs >= FOREIGN_PRINTS);
    const all = candidates.map(({ evidence }) => evidence[index]);
    const { table, answers } = best;
    const isCertain = isProven(best.document ?? document, best, all);
    const isOfRival = rivals.some(
      ({ figures }) => knowsMore(figures, best.figures) && !knowsMore(best.figures, figures),
    );
    return isCertain || !isOfRival ? { table, answers, isMixed, isProven: isCertain } : 'mixed';
  }
  return doubts.some(({ ours, theirs }) => Math.min(ours, theirs) >= TELLING_PRINTS) ? 'mixed' : undefined;
}

interface Contest {
  rival: Evidence;
  /** Prints that only the one or the other knows. */
  ours: number;
  theirs: number;
}

/** Whether a good part comes from another copy, in which a pseudonym means somebody else. */
function isJoinedTo(best: Evidence, { rival, ours, theirs }: Contest): boolean {
  const { document, like, tokens, mappings, figures, lacksFigures } = rival;
  // In other characters the same text has other prints.
  if (!like || !best.like || !document || document !== best.document || lacksFigures) return false;
  const originalIn = (table: Evidence['mappings'], token: string) => trimmedTextOf(table[token]);
  const disputed = tokens.filter(
    (token) =>
      Object.hasOwn(best.mappings, token) && originalIn(best.mappings, token) !== originalIn(mappings, token),
  );
  if (disputed.length === 0) return false;
  // Letters of one form differ in little else.
  const haveOwnFigures = knowsMore(figures, best.figures) && knowsMore(best.figures, figures);
  if (haveOwnFigures && Math.min(ours, theirs) >= TELLING_PRINTS && ours < theirs * CLEAR_MAJORITY)
    return true;

  // Of a long copy only a sample is noted.
  const lastCompared = Math.min(like.lastCompared, best.like.lastCompared);
  const comparable = like.shared.filter((print) => print <= lastCompared);
  if (!isAlike(like) || theirs < Math.max(FOREIGN_PRINTS, comparable.length * MOSTLY)) return false;
  const common = new Set(best.like.noted);
  const own = { ...like, lastCompared, noted: like.noted.filter((print) => !common.has(print)) };
  const places = findPatternMatches(document.text, disputed.map(usualForm));
  return disputed.some((token) => {
    // One copy begins the document, the other ends it.
    const all = places.get(usualForm(token)) ?? [];
    return isInPlace(own, document.text, [...all.slice(0, 4), ...all.slice(-4)]);
  });
}

/** Dates and sums of the matter itself. A clause of the firm's template, which other clients have too, brings none along. */
const knowsMore = (figures: Prints, others: Prints): boolean =>
  sharedPrints(figures, others).length < figures.length;

function countTokens(returned: readonly (Returned | undefined)[], candidates: readonly Candidate[]): number {
  const known = candidates.flatMap(({ evidence }) => evidence.flatMap(({ tokens }) => tokens));
  const unknown = returned.flatMap((document) => document?.pseudonyms ?? []);
  return new Set([...known, ...unknown].map(withoutBrackets)).size;
}

/** The most frequent first. Of the pseudonyms in the documents, where the table knows any. */
function namesIn(table: PseudonymMappingTable, known: ReadonlySet<string>): string[] {
  const { mappings } = table;
  const tokens = known.size > 0 ? [...known] : Object.keys(mappings);
  const isName = nameTest(table);
  const counts = new Map<unknown, number>();
  for (const { pseudonym, occurrences } of detailsOf(table))
    counts.set(pseudonym, (counts.get(pseudonym) ?? 0) + (Number(occurrences) || 0));
  const ranked = tokens.toSorted(
    (a, b) => Number(isName(b)) - Number(isName(a)) || (counts.get(b) ?? 0) - (counts.get(a) ?? 0),
  );
  return [...new Set(ranked.map((token) => trimmedTextOf(mappings[token])).filter(Boolean))].slice(0, NAMED);
}

const detailsOf = ({ details }: PseudonymMappingTable) =>
  (Array.isArray(details) ? details : []).filter(isRecord);

function nameTest(table: PseudonymMappingTable): (token: string) => boolean {
  const types = new Map(detailsOf(table).map((detail) => [detail.pseudonym, textOf(detail.entityType)]));
  return (token) => NAME_TYPES.includes(types.get(token) ?? '');
}
