// What one run of recognition knows across its chunks: a name that one cell proves is marked in all the others.
import { randomUUID } from 'node:crypto';
import {
  completeDocumentEntityOccurrences,
  registerDocumentEntitySeeds,
} from '#main/entities/document-occurrences.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { inTenThousands, TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { CORRECTION_SOURCE, RULE_SET_SOURCE } from '#shared/user-rules/forced-finding.ts';
import { recognitionLimit } from '../table-limits.ts';
import { AccountTails } from './account-tails.ts';
import { withAddressEnds } from './address-ends.ts';
import { balancesOfAccounts } from './balances-of-accounts.ts';
import { ColumnCodes } from './column-codes.ts';
import { ColumnCover } from './column-cover.ts';
import { ColumnPhones, phonesWithoutCode } from './column-phones.ts';
import { ColumnSums } from './column-sums.ts';
import { withEndsInBrackets } from './ends-in-brackets.ts';
import { EqualCells } from './equal-cells.ts';
import { missedBesideEqual } from './equal-in-rows.ts';
import { estatesInRows } from './estates-in-rows.ts';
import { collectTableFieldEvidence } from './field-evidence.ts';
import { TableFieldMemo } from './field-memo.ts';
import { FirmCores } from './firm-cores.ts';
import { makerBeforeModel } from './firms-before-models.ts';
import { firmsNamedInRow } from './firms-in-row.ts';
import { formerEmployersIn } from './former-employers.ts';
import { withoutHalfWords, withoutImpossible } from './impossible-findings.ts';
import { InitialsOfPeople } from './initials-of-people.ts';
import { joinedSums } from './joined-sums.ts';
import { partiesInJournals, withoutVerbs } from './journal-verbs.ts';
import { inLessons } from './lesson-cells.ts';
import { LettersOfPeople } from './letters-of-people.ts';
import { listMembers } from './list-members.ts';
import { listedSharesIn } from './listed-shares.ts';
import { LogInLists } from './log-in-lists.ts';
import { memberNumbersBeside } from './member-numbers.ts';
import { withoutMisread, withoutMistypedDays } from './misread-cells.ts';
import { namePartsInRows } from './name-parts.ts';
import { namedPlaceIn } from './named-places.ts';
import { shortFormsInRows } from './names-in-row.ts';
import { NicknameColumns } from './nickname-columns.ts';
import { numberedMembers } from './numbered-members.ts';
import { NumbersBesideNames, numbersForNames } from './numbers-beside-names.ts';
import { numbersByForm } from './numbers-by-form.ts';
import { partnersOfPeople } from './partners.ts';
import { partsOfMailsIn } from './parts-of-mails.ts';
import { peopleBehindCities } from './people-behind-cities.ts';
import { peopleInNotes } from './people-in-notes.ts';
import { peopleInSquares } from './people-in-squares.ts';
import { placesByForm } from './places-by-form.ts';
import { sitesInRows } from './project-sites.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { applyRulesPerCell, reconcileChunkMatches, type UserRuleContext } from './reconcile.ts';
import { RepeatedNames } from './repeated-names.ts';
import { RepeatedSums } from './repeated-sums.ts';
import { restsOfPlaces } from './rests-of-places.ts';
import { SameNames } from './same-names.ts';
import { secondNamesOfFirms } from './second-names.ts';
import { OrganisationIndex, SeedPresenceIndex } from './seed-presence.ts';
import { ShortNames } from './short-names.ts';
import { SlippedNumbers } from './slipped-numbers.ts';
import { smallSums } from './small-sums.ts';
import { withoutGaps } from './split-firms.ts';
import { starredNames } from './starred-names.ts';
import { sumsBesideLists } from './sums-beside-lists.ts';
import { FormulaSums } from './sums-by-formulas.ts';
import { sumsInRemarks } from './sums-in-remarks.ts';
import { SurnameColumns } from './surname-columns.ts';
import { schoolsOfTeams } from './teams-of-schools.ts';

const TOO_MANY_MARKS = `敏感标记超过 ${inTenThousands(TABLE_LIMITS.marks)}处，请按文件拆分审查；已完成范围和人工修改可保存`;

const RULE_SOURCES = [RULE_SET_SOURCE, CORRECTION_SOURCE];

const placeOf = ({ type, position }: PIIMatch) => `${type}:${position.start}:${position.end}`;

/**
 * What a rule only confirms stays a finding of the engine: the other documents of a batch teach the name of half a
 * column, and without it nothing would tell what the rest of the column holds.
 */
function withOwnRecords(ruled: PIIMatch[], found: readonly PIIMatch[]): PIIMatch[] {
  const isByRule = ({ meta }: PIIMatch) => isOneOf(meta?.source, RULE_SOURCES);
  if (!ruled.some(isByRule)) return ruled;
  const own = new Map(found.map((match) => [placeOf(match), match]));
  return ruled.map((match) => (isByRule(match) && own.get(placeOf(match))) || match);
}

export class RunFindings {
  readonly memo = new TableFieldMemo();
  readonly #seeds = new SeedPresenceIndex();
  readonly #accounts = new AccountTails();
  readonly #names = new RepeatedNames();
  readonly #columns = new ColumnCover();
  readonly #sums = new ColumnSums();
  readonly #repeatedSums = new RepeatedSums();
  readonly #formulaSums = new FormulaSums();
  readonly #phones = new ColumnPhones();
  readonly #codes = new ColumnCodes();
  readonly #numbers = new NumbersBesideNames();
  readonly #nicknames = new NicknameColumns();
  readonly #logIns = new LogInLists();
  readonly #surnames = new SurnameColumns();
  readonly #initials = new InitialsOfPeople();
  readonly #letters = new LettersOfPeople();
  readonly #equalCells = new EqualCells();
  readonly #shortNames = new ShortNames();
  readonly #firmCores = new FirmCores();
  readonly #sameNames = new SameNames();
  readonly #slipped = new SlippedNumbers();
  readonly #organisations = new OrganisationIndex();
  readonly #ids = new Map<string, string>();
  readonly #types: ReadonlySet<string>;
  readonly #rules: UserRuleContext;

  constructor(enabledTypes: ReadonlySet<string>, rules: UserRuleContext) {
    this.#types = enabledTypes;
    this.#rules = rules;
  }

  get entityCount(): number {
    return this.#ids.size;
  }

  /** The chunk's own findings, from what the engine or a checkpoint says. */
  settle(chunk: RecognitionChunk, found: readonly PIIMatch[]): PIIMatch[] {
    const reconciled = reconcileChunkMatches(
      chunk,
      [
        ...withoutMisread(chunk, withoutImpossible(chunk, withoutVerbs(chunk, found))),
        ...collectTableFieldEvidence(chunk),
      ],
      this.#types,
    );
    this.memo.learn(chunk, reconciled);
    return withOwnRecords(this.#underUserRules(chunk, reconciled), reconciled);
  }

  /** Also teaches the run the chunk's organisations. */
  withOrganisations(chunk: RecognitionChunk, findings: PIIMatch[], index: number): PIIMatch[] {
    if (!this.#types.has('org_name')) return findings;
    return this.#organisations.supplement(chunk.text, findings, index + 1);
  }

  /** With the other places of all that the run has found so far. A finding keeps its id throughout the run. */
  toTableEntities(chunk: RecognitionChunk, findings: PIIMatch[]): TableEntity[] {
    // The user's rules find their texts in every cell by themselves, and here they would keep off the names within those.
    const found = findings.filter(({ meta }) => !isOneOf(meta?.source, RULE_SOURCES));
    registerDocumentEntitySeeds(found, this.#seeds);
    const completed = completeDocumentEntityOccurrences(chunk.text, found, {
      registry: this.#seeds.present(chunk.text),
      canPropagateSpan: (start, end) => spanAround(chunk.spans, { start, end }) !== undefined,
    });
    this.#accounts.learn(found);
    const codes = this.#accounts.codesIn(chunk, completed);
    const shortForms = shortFormsInRows(chunk, completed);
    this.#names.learn([...found, ...shortForms]);
    const names = [
      ...shortForms,
      ...namePartsInRows(chunk, completed),
      ...this.#names.placesIn(chunk, [...completed, ...shortForms]),
    ];
    const missed = [
      ...this.#columns.missedIn(chunk, [...completed, ...names]),
      ...this.#sums.missedIn(chunk, completed),
      ...this.#repeatedSums.missedIn(chunk, completed),
    ];
    // A part of a name that was found elsewhere, 餐饮 or 圆通, may be a plain word here.
    const possible = withoutImpossible(chunk, [...completed, ...names, ...missed]);
    const atEnds = withAddressEnds(chunk, withoutMisread(chunk, possible));
    const ended = withoutGaps(chunk, withEndsInBrackets(chunk, atEnds));
    const all = [...codes, ...ended];
    this.#shortNames.learn(chunk, completed);
    this.#firmCores.learn(all);
    this.#firmCores.learnShort(chunk, found, all);
    this.#initials.learn(all);
    const inRemarks = sumsInRemarks(chunk);
    const numbers = this.#numbers.missedIn(chunk, all);
    const letters = this.#letters.missedIn(chunk, all);
    const sure = [
      ...this.#shortNames.placesIn(chunk, completed),
      ...memberNumbersBeside(chunk, completed),
      ...secondNamesOfFirms(chunk, completed),
      ...chunk.spans.flatMap(namedPlaceIn),
      ...chunk.spans.flatMap(makerBeforeModel),
      ...restsOfPlaces(chunk, all),
      ...this.#firmCores.placesIn(chunk, all),
      ...this.#firmCores.makersIn(chunk, all),
      ...numbersByForm(chunk),
      ...inRemarks,
      ...joinedSums(chunk, [...all, ...inRemarks]),
      ...this.#formulaSums.missedIn(chunk, all),
      ...smallSums(chunk, all),
      ...sumsBesideLists(chunk, all),
      ...balancesOfAccounts(chunk, [...all, ...letters]),
      ...firmsNamedInRow(chunk, all),
      ...partiesInJournals(chunk),
      ...sitesInRows(chunk, all),
      ...estatesInRows(chunk, all),
      ...placesByForm(chunk, all),
      ...formerEmployersIn(chunk, all),
      ...partnersOfPeople(chunk, all),
      ...peopleBehindCities(chunk, all),
      ...peopleInSquares(chunk, all),
      ...peopleInNotes(chunk, all),
      ...this.#sameNames.missedIn(chunk, all),
      ...missedBesideEqual(chunk, all),
      ...listedSharesIn(chunk),
      ...listMembers(chunk, all),
      ...this.#slipped.missedIn(chunk, all),
      ...this.#codes.missedIn(chunk, completed),
      ...numbers,
      ...numbersForNames(chunk, [...all, ...numbers]),
      ...numberedMembers(chunk, all),
      ...this.#surnames.missedIn(chunk, all),
      ...this.#initials.missedIn(chunk, all),
      ...letters,
      ...this.#phones.missedIn(chunk, completed),
      ...phonesWithoutCode(chunk, all),
      ...partsOfMailsIn(chunk, all),
      ...schoolsOfTeams(chunk, all),
    ];
    // Of two findings in one place the first stays: 橘子汽水 is no firm here.
    const nicknames = this.#nicknames.missedIn(chunk, all);
    const entities = new Map<string, TableEntity>();
    let masked = 0;
    const people = [...nicknames, ...this.#logIns.missedIn(chunk, all), ...starredNames(chunk, all)];
    const alike = this.#equalCells.settled(chunk, [...people, ...all, ...sure]);
    const settled = withoutMistypedDays(chunk, withoutHalfWords(chunk, inLessons(chunk, alike)));
    for (const { type, original: text, position } of this.#underUserRules(chunk, settled)) {
      const selected = position.end > masked;
      masked = Math.max(masked, position.end);
      const { cellRef, target, start: offset } = spanAround(chunk.spans, position) as RecognitionSpan;
      const [start, end] = [position.start - offset, position.end - offset];
      const key = [chunk.sheetId, cellRef, target, start, end, type].join(':');
      // Two strings of one formula can have a finding each at the same offsets.
      const id = this.#idOf(target === 'formula' ? `${key}:${text}` : key);
      entities.set(id, {
        id,
        sheetId: chunk.sheetId,
        cellRef,
        target,
        type,
        text,
        start,
        end,
        replacement: '',
        action: 'pseudonym',
        deleted: false,
        selected,
        manual: false,
      });
    }
    return [...entities.values()];
  }

  #underUserRules(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    return reconcileChunkMatches(chunk, applyRulesPerCell(chunk, findings, this.#rules), this.#types);
  }

  #idOf(key: string): string {
    const known = this.#ids.get(key);
    if (known) return known;
    if (this.#ids.size >= TABLE_LIMITS.marks) recognitionLimit('TABLE_MARK_LIMIT', TOO_MANY_MARKS);
    const id = randomUUID();
    this.#ids.set(key, id);
    return id;
  }
}
