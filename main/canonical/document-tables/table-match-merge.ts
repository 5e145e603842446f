// Joins what the structure of the tables says with what the name model read in them. The model decides about persons,
// organisations and addresses, unless a label, a signature or a glossary definition vouches for one.

import { SENTENCE_SURNAMES } from '#main/engine/names/plausible-names.ts';
import { isAddressNoise } from '#main/engine/validators/address-span.ts';
import { isPersonNameNoise } from '#main/engine/validators/person-name.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { areCoordinates } from '#main/entities/fields/coordinates.ts';
import {
  isLatinNickname,
  isPrintedWord,
  mayBeAmongPeople,
  typeInField,
} from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { isValidOrgName } from '#main/entities/organisations/org-name-validation.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import type { GlossaryEvidence, PIIMatch, StructuralEvidence } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isPlausibleCellValueForType, isShortPersonName } from './cells/cell-values.ts';
import { holdsGlossaryOrgName } from './cells/glossary-terms.ts';
import { NER_CELL_TYPES } from './cells/ner-cells.ts';
import { isSignatureMatch } from './table-anchoring.ts';
import { tableCellKey } from './word/docx-tables.ts';

const SUREST = 0.99;
const AGREEMENT_BONUS = 0.015;

function rowKey({ meta }: PIIMatch): string {
  return `${meta.tableId}:${meta.rowIndex}`;
}

function cellAndTypeKey({ type, meta }: PIIMatch): string {
  return `${tableCellKey(meta)}:${type}`;
}

/** 3-1102 and 甘, of which the model makes nothing */
const isProvenAlone = ({ meta }: PIIMatch) => /:(?:room_number|given_name)$/.test(meta.source ?? '');

function mergeStructuralAndNerMatches(structural: readonly PIIMatch[], ner: readonly PIIMatch[]): PIIMatch[] {
  return [
    ...structural.filter((match) => !NER_CELL_TYPES.has(match.type) || isSignatureMatch(match)),
    ...structural.filter(isProvenAlone).map(asIntroduced),
    ...withStructuralEvidence(ner, structural),
    ...namedByLabel(structural, ner),
    ...structural.filter(isDefined).map(confirmByDefinition),
    ...confirmByModel(structural, ner),
  ];
}

// ---- what only a label shows ----

/** The share of a value that the model has to know for the rest to be no part of it. */
const SEEN = 0.8;
/** Not those behind the first value, as in 姓名 | 任重 | 成都. */
const LABELLED: ReadonlySet<unknown> = new Set(['label_value', 'label_vertical', 'inline_label_value']);

/** 任重 under 姓名, a shop behind 开票单位: the model takes such names for words. */
function namedByLabel(structural: readonly PIIMatch[], ner: readonly PIIMatch[]): PIIMatch[] {
  const nerByCell = groupBy(ner, ({ meta }) => tableCellKey(meta));
  const labelled = structural.filter(
    ({ type, meta }) => NER_CELL_TYPES.has(type) && LABELLED.has(meta.matchMode),
  );
  // Of "Aung Min Htet（貌敏）" the model may know the second name alone, and of 中心小学南侧仓库 the school.
  const isSeen = (match: PIIMatch) =>
    nerByCell
      .get(tableCellKey(match.meta))
      ?.some((found) => holdsOther(found, match) && found.original.length > SEEN * match.original.length) ??
    false;
  const isShown = (match: PIIMatch) => nerByCell.has(tableCellKey(match.meta)) || isNameBehindLabel(match);
  const columns = groupBy(labelled, ({ meta }) => `${meta.tableId}:${meta.label}:${meta.matchMode}`);
  const ofPeople = new Set(labelled.filter(isUnderNames).map(({ meta }) => meta.tableId));
  return [...columns.values()].flatMap((column) => {
    const shown = column.filter(isShown).length;
    // 糖灶台 is a firm where most of the column are, and 江河 somebody behind a label of its own.
    const { matchMode, field, tableId } = column[0].meta;
    const isSure =
      2 * shown >= column.length ||
      matchMode === 'label_value' ||
      field === '微信号' ||
      NAMES_EACH.test(withoutSpace(column[0].meta.label ?? '')) ||
      // 单位 beside 姓名 is where somebody works; elsewhere it may be 平方米.
      (field === '机构名称' && shown > 0 && ofPeople.has(tableId));
    const areFirms =
      isSure && ofPeople.has(tableId) && column.filter(fitsField).length >= MOST * column.length;
    return column
      .filter(
        (match) =>
          !isSeen(match) &&
          (isNameBehindLabel(match, shown > 0) ||
            (isSure && fitsField(match)) ||
            (areFirms && mayBeAmongFirms(match))),
      )
      .map(asIntroduced);
  });
}

const isUnderNames = ({ meta }: PIIMatch): boolean =>
  meta.field === '姓名' && meta.matchMode === 'label_vertical';

/** 供应商名称, 工作单位, 昵称: whatever stands below is called so. */
const NAMES_EACH =
  /^(?:.*(?:单位|企业|公司|机构|商|中心|学校|教学点|店铺?|客户)(?:名称|全称)|.*(?:工作|所在|就[职读]|任职|服务|来访|家长)单位|.*球队|昵称|网名|花名)$/;
const MOST = 0.6;

/** 和风 may be a word as well, and is a firm where the others of the column are firms. */
const mayBeAmongFirms = ({ type, original, meta }: PIIMatch): boolean =>
  type === 'org_name' && meta.matchMode === 'label_vertical' && mayBeAmongPeople(original);

function fitsField({ type, original, meta }: PIIMatch): boolean {
  if (meta.field === undefined || (type === 'name_cn' && isPrintedWord(original))) return false;
  const isAmongPeople = meta.field !== '机构名称' && meta.matchMode === 'label_vertical';
  return (
    typeInField(meta.field as Field, original) === type ||
    (isAmongPeople && type !== 'address' && mayBeAmongPeople(original)) ||
    (isAmongPeople && meta.field === '姓名' && isLatinNickname(original))
  );
}

const holdsOther = (a: PIIMatch, b: PIIMatch) =>
  a.original.includes(b.original) || b.original.includes(a.original);

/** 单位(盖章)刘波2002年3月2日: the foot of a form */
const SIGNED = /盖章|签[字名章]|\d{4}年/;

function isNameBehindLabel({ type, original, confidence }: PIIMatch, isAmongNames = false): boolean {
  if (type === 'name_cn' && isPrintedWord(original)) return false;
  if (type === 'org_name') return isValidOrgName(original, confidence) && !SIGNED.test(original);
  if (type === 'address')
    return (
      areCoordinates(original) || (isPlausibleCellValueForType(type, original) && !isAddressNoise(original))
    );
  if (isForeignName(original)) return true;
  // 和平 is a person where the others of the column are.
  const isWord = !isAmongNames && isDictionaryWord(original) && SENTENCE_SURNAMES.includes(original[0]);
  // 排早扎: surnames of small peoples are in no list. 待定 and 同上 are no names.
  const isRareName =
    isAmongNames &&
    original.length > 2 &&
    isShortPersonName(original) &&
    wordsOf(original).every(({ word }) => word.length === 1);
  const isName = isPlausibleShortName(original) || isRareName;
  return isName && !isWord && !isPersonNameNoise(original);
}

function asIntroduced(match: PIIMatch): PIIMatch {
  const { type, meta } = match;
  return type === 'address'
    ? match
    : { ...match, meta: { ...meta, ner: { supported: true, type, introduced: true } } };
}

function isDefined({ type, meta }: PIIMatch): boolean {
  return type === 'org_name' && meta.strictGlossaryDefinition === true;
}

function confirmByDefinition(match: PIIMatch): PIIMatch {
  const glossaryEvidence: GlossaryEvidence = {
    confirmedByDefinition: true,
    strictDefinition: true,
    definedFullOrg: fullNameOf(match),
  };
  return {
    ...match,
    confidence: Math.max(match.confidence, SUREST),
    meta: { ...match.meta, glossaryEvidence },
  };
}

function withStructuralEvidence(ner: readonly PIIMatch[], structural: readonly PIIMatch[]): PIIMatch[] {
  const byCell = groupBy(structural, cellAndTypeKey);
  return ner.map((match) => {
    const agreeing = byCell.get(cellAndTypeKey(match))?.find((other) => holdsOther(other, match));
    if (!agreeing) return match;
    const structuralEvidence = evidenceOf(agreeing, agreeing.meta.definedFullOrg);
    return {
      ...match,
      confidence: Math.max(match.confidence, Math.min(SUREST, match.confidence + AGREEMENT_BONUS)),
      meta: { ...match.meta, structuralEvidence },
    };
  });
}

function evidenceOf({ meta }: PIIMatch, definedFullOrg: string | undefined): StructuralEvidence {
  const { source, label, matchMode } = meta;
  return { source, label, matchMode, definedFullOrg };
}

// ---- glossary organisations that the model knows too ----

function fullNameOf({ original, meta }: PIIMatch): string {
  return meta.definedFullOrg || original;
}

function isGlossaryMatch({ type, meta }: PIIMatch): boolean {
  const isMode = meta.matchMode === 'glossary_alias' || meta.matchMode === 'glossary_full_org';
  return type === 'org_name' && isMode && (meta.source?.startsWith('table_glossary_') ?? false);
}

function confirmByModel(structural: readonly PIIMatch[], ner: readonly PIIMatch[]): PIIMatch[] {
  const glossary = structural.filter(isGlossaryMatch);
  const glossaryByRow = groupBy(glossary, rowKey);
  const orgsByRow = groupBy(
    ner.filter(({ type }) => type === 'org_name'),
    rowKey,
  );
  return glossary.flatMap((match) => {
    const fullName = fullNameOf(match);
    const aliases = match.meta.definedAliases ?? [];
    const relatives = glossaryByRow
      .get(rowKey(match))!
      .filter(
        ({ original, meta }) =>
          original === fullName || meta.definedFullOrg === fullName || aliases.includes(original),
      );
    const confirming = orgsByRow
      .get(rowKey(match))
      ?.find((found) => [match, ...relatives].some((relative) => namesSameOrg(found, relative)));
    if (!confirming) return [];
    const { original, confidence, meta } = confirming;
    const glossaryEvidence: GlossaryEvidence = {
      confirmedByNer: true,
      definedFullOrg: fullName,
      confirmationText: original,
      confirmationScore: confidence,
      confirmationSource: meta.source,
    };
    return {
      ...match,
      confidence: Math.min(SUREST, Math.max(match.confidence, confidence)),
      meta: {
        ...match.meta,
        detectionSource: meta.detectionSource ?? meta.source,
        glossaryEvidence,
        structuralEvidence: evidenceOf(match, fullName),
      },
    };
  });
}

/** The model may stop before the end of a long name. */
function namesSameOrg(found: PIIMatch, defined: PIIMatch): boolean {
  const [short, full] = [found, defined].map(({ original }) => withoutSpace(normalizeForMatch(original)));
  if (!short || !full) return false;
  if (short === full) return true;
  return (
    short.length >= 3 && full.length > short.length && full.startsWith(short) && holdsGlossaryOrgName(full)
  );
}

// ---- the finished list ----

/** `place` gives every match its place in a running text. */
export function finishTableMatches(
  structural: readonly PIIMatch[],
  ner: readonly PIIMatch[],
  place?: (matches: readonly PIIMatch[]) => PIIMatch[],
): PIIMatch[] {
  const merged = mergeStructuralAndNerMatches(structural, ner).sort(byCell);
  if (!place) return foldDuplicates(merged, (match) => `${cellAndTypeKey(match)}:${match.original}`);
  return foldDuplicates(
    place(merged),
    ({ type, position, original }) => `${type}:${position.start}:${position.end}:${original}`,
  );
}

function byCell(a: PIIMatch, b: PIIMatch): number {
  const difference = (field: 'tableId' | 'rowIndex' | 'colIndex') =>
    (a.meta[field] ?? 0) - (b.meta[field] ?? 0);
  return difference('tableId') || difference('rowIndex') || difference('colIndex');
}

function foldDuplicates(matches: readonly PIIMatch[], keyOf: (match: PIIMatch) => string): PIIMatch[] {
  const folded = new Map<string, PIIMatch>();
  for (const match of matches) {
    const key = keyOf(match);
    const first = folded.get(key);
    folded.set(key, first ? fold(first, match) : match);
  }
  return [...folded.values()];
}

function fold(first: PIIMatch, later: PIIMatch): PIIMatch {
  const meta = { ...first.meta };
  if (later.meta.glossaryEvidence) {
    meta.glossaryEvidence = { ...meta.glossaryEvidence, ...later.meta.glossaryEvidence };
  }
  const { definedFullOrg, definedAliases, matchMode, structuralEvidence } = later.meta;
  if (definedFullOrg !== undefined) meta.definedFullOrg = definedFullOrg;
  if (definedAliases !== undefined) meta.definedAliases = definedAliases;
  if (matchMode !== undefined) meta.matchMode = matchMode;
  if (structuralEvidence !== undefined) meta.structuralEvidence = structuralEvidence;
  if (later.meta.strictGlossaryDefinition === true) meta.strictGlossaryDefinition = true;
  const known = meta.duplicateSources ?? [first.meta.source];
  meta.duplicateSources = [...new Set([...known, later.meta.source])].filter(
    (source) => source !== undefined,
  );
  return { ...first, confidence: Math.max(first.confidence, later.confidence), meta };
}
