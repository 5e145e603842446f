import { SpanIndex } from '#main/engine/text/span-index.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import { NameDetector } from '#main/engine/validators/person-name.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { nameMatch } from '../matches.ts';
import { indexOrgSpans } from './org-consistency.ts';

const MIN_SEED_CONFIDENCE = 0.85;

export function isSurnameValid(name: string): boolean {
  return NameDetector.isValidPersonName(name);
}

function isShapeValid(name: string): boolean {
  return NameDetector.isValidPersonName(name, undefined, true);
}

type Source = FindingSource | undefined;

function sourceOf({ meta }: PIIMatch): Source {
  return meta?.source || meta?.detectionSource;
}

export function indexNames(matches: readonly PIIMatch[]): SpanIndex {
  const index = new SpanIndex();
  for (const { type, position } of matches) if (type === 'name_cn') index.add(position, position);
  return index;
}

// Confident names of one text

const LONG_NAME = /^[\u4e00-\u9fa5]{3,4}$/;
const TRUSTED_SEED_SOURCES: ReadonlySet<Source> = new Set([
  'high_confidence_rescan',
  'role_line',
  'party_list_extractor',
]);

/** Spreads every confident name of three or four characters through the text. */
export function propagateNameConsistency(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text || matches.length === 0) return matches;
  const candidates = matches.filter(
    ({ type, original, confidence }) =>
      type === 'name_cn' && LONG_NAME.test(original.trim()) && (confidence ?? 1) >= MIN_SEED_CONFIDENCE,
  );
  const modelCounts = countTexts(candidates.filter(({ meta }) => meta?.source === 'ner_direct'));
  const seeds = new Map<string, PIIMatch>();
  for (const match of candidates) {
    const name = match.original.trim();
    if (seeds.has(name)) continue;
    const source = sourceOf(match);
    const seenTwice = source === 'ner_direct' && (modelCounts.get(name) ?? 0) >= 2;
    if (TRUSTED_SEED_SOURCES.has(source) || seenTwice || isSurnameValid(name)) seeds.set(name, match);
  }

  const names = indexNames(matches);
  const orgs = indexOrgSpans(matches);
  const occurrences = findPatternMatches(text, [...seeds.keys()]);
  for (const [name, seed] of seeds) {
    const places = occurrences.get(name) ?? [];
    if (places.length < 2) continue;
    const confidence = Math.min(seed.confidence ?? 0.9, 0.95);
    for (const span of places) {
      if (names.overlaps(span) || orgs.firstContaining(span)) continue;
      names.add(span, span);
      matches.push(
        nameMatch(text, span, confidence, 'name_consistency_propagation', {
          seedStart: seed.position.start,
        }),
      );
    }
  }
  return matches;
}

function countTexts(matches: readonly PIIMatch[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { original } of matches) {
    const text = original.trim();
    counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  return counts;
}

// Names of one document, page by page

interface RegisteredName {
  confidence: number;
  source: Source;
  pageNumber: number;
}

/** Owned by the pipeline for one document and handed to every page. */
export type NameRegistry = Map<string, RegisteredName>;

const STRONG_NAME_SOURCES: ReadonlySet<Source> = new Set([
  'transcript_strong_name',
  'role_line',
  'party_list_extractor',
  'kinship-suffix-name',
  'kinship-prefix-name',
  'legal-role-anchor-name',
]);
const PROPAGATED_NAME_SOURCES: ReadonlySet<Source> = new Set([
  'high_confidence_rescan',
  'name_consistency_propagation',
]);

const ROLE_WORDS =
  '被询问人|被讯问人|犯罪嫌疑人|讯问人|询问人|记录人|我叫|本人叫|父亲|母亲|妻子|丈夫|女儿|儿子|老板|司机|朋友|小舅子|秘书|证人|被害人|受害人';
const ROLE_WORD = new RegExp(ROLE_WORDS);
const ROLE_LABEL_BEFORE = new RegExp(`(?:${ROLE_WORDS})[：:\\s、，,]{0,16}$`);

const PLAIN_NAME = /^[\u4e00-\u9fa5]{2,4}$/;
const ORG_AROUND_NAME =
  /(?:公司|集团|银行|支行|分行|法院|检察院|公安局|派出所|学校|大学|医院|事务所|委员会|中心|研究院|研究所|协会|支队|大队|分局)$/;

function isPlainName(text: string): boolean {
  return PLAIN_NAME.test(text) && text !== '当时那';
}

/** Registers the confident names of a page and adds every registered name where this page repeats it. */
export function propagateDocumentNameConsistency(
  pageText: string,
  matches: PIIMatch[],
  nameRegistry: NameRegistry,
  pageNumber: number,
): PIIMatch[] {
  if (!pageText || !Array.isArray(matches)) return matches;
  registerNames(pageText, matches, nameRegistry, pageNumber);
  if (nameRegistry.size === 0) return matches;

  const names = indexNames(matches);
  const orgs = new SpanIndex<PIIMatch>();
  for (const match of matches) {
    const { length } = match.original;
    const surroundsNames = length >= 4 && length <= 40 && ORG_AROUND_NAME.test(match.original);
    if (match.type === 'org_name' && surroundsNames) orgs.add(match.position, match);
  }
  const added: PIIMatch[] = [];
  const occurrences = findPatternMatches(pageText, [...nameRegistry.keys()].filter(isPlainName));
  for (const [name, places] of occurrences) {
    const entry = nameRegistry.get(name)!;
    for (const span of places) {
      if (names.overlaps(span) || orgs.firstContaining(span, (org) => org.original.includes(name))) continue;
      names.add(span, span);
      added.push({
        ...nameMatch(pageText, span, Math.min(entry.confidence, 0.96), 'document_name_consistency', {
          seedSource: entry.source,
          seedPageNumber: entry.pageNumber,
        }),
        pageNumber,
      });
    }
  }
  return [...matches, ...added];
}

function registerNames(
  pageText: string,
  matches: readonly PIIMatch[],
  registry: NameRegistry,
  pageNumber: number,
): void {
  const plain = matches.filter(({ type, original }) => type === 'name_cn' && isPlainName(original.trim()));
  const modelCounts = countTexts(plain.filter((match) => sourceOf(match) === 'ner_direct'));
  const places = findPatternMatches(
    pageText,
    plain.map(({ original }) => original.trim()),
  );
  const labelled = new Map<string, boolean>();
  const isLabelled = (name: string) => {
    const known = labelled.get(name);
    if (known !== undefined) return known;
    const found = (places.get(name) ?? []).some(({ start }) =>
      ROLE_LABEL_BEFORE.test(pageText.slice(Math.max(0, start - 24), start)),
    );
    labelled.set(name, found);
    return found;
  };
  for (const match of plain) {
    const name = match.original.trim();
    const confidence = match.confidence ?? 0;
    const held = registry.get(name);
    if (confidence < MIN_SEED_CONFIDENCE || (held && held.confidence >= confidence)) continue;
    const { start, end } = match.position;
    const isRepeated = (modelCounts.get(name) ?? 0) >= 2 || (places.get(name)?.length ?? 0) >= 2;
    const hasRole = () => ROLE_WORD.test(textAround(pageText, start, end, 12)) || isLabelled(name);
    if (isTrustedName(name, sourceOf(match), isRepeated, hasRole)) {
      registry.set(name, { confidence, source: sourceOf(match), pageNumber });
    }
  }
}

/** A name of two characters has to be repeated or to stand by a role, unless its source is strong. */
function isTrustedName(name: string, source: Source, isRepeated: boolean, hasRole: () => boolean): boolean {
  if (STRONG_NAME_SOURCES.has(source)) return true;
  if (!isShapeValid(name)) return false;
  if (source === 'ner_direct') return name.length > 2 || isRepeated || hasRole();
  return PROPAGATED_NAME_SOURCES.has(source) && (name.length > 2 || hasRole());
}
