import { NAMES_PARTIES } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { endsWithAny, firstEnding, words } from '../word-matching.ts';
import { isOrgFragment } from './org-name-validation.ts';

const LEGAL_FORM_SUFFIXES = words(`
  有限责任公司 股份有限公司 集团有限公司 有限合伙企业 集团公司 有限公司 合伙企业 公司
`);

const FULL_ORG_ENDINGS = words(`
  有限责任公司 股份有限公司 集团有限公司 有限合伙企业 集团公司 有限公司 合伙企业 公司 银行 信用社 保险公司 证券公司 基金会
  委员会 协会 学会 研究院 研究所 事务所 中心 医院 学校 大学 学院 合作社 厂 局 厅 院 所
`);

/** Authorities and exchanges: the text alone says that it is one, whatever the detector's confidence. */
const AUTHORITY_ORG_ENDINGS = words(`
  证券交易所 证券监督管理委员会 证监会 证监局 银保监 银保监会 保监会 银监会 交易商协会 人民法院 人民检察院 人民政府
  监督管理局 市场监督管理局 税务局 海关 发展和改革委员会 发改委
`);

/** Words that name no organisation, though a detector may take them for one. */
export const GENERIC_ORG_SURFACES: ReadonlySet<string> = new Set(
  words(`
    中国 中华 国家 全国 中央 世界 国际 本公司 本集团 本协议 本合同 甲方 乙方 丙方 丁方 双方 各方 对方 该公司 标的公司
    目标公司 上市公司 关联方 第三方
  `),
);
const PLACE_ENDING = /[省市区县乡镇村街道路]$/;

const SHORTEST_STEM = 4;
const FULL_CONFIDENCE = 0.8;
const SHORT_CONFIDENCE = 0.75;

const LONGEST_TITLE = 500;
const QUOTING_CONTEXT = /示范文本|使用说明|表格格式|醒目位置|购物活动|服务窗口|邮政编码/;
const CONTEXT_REACH = 36;

export interface OrgSurfaceInfo {
  confidence: number;
  source: string;
}

interface DirectShortInfo extends OrgSurfaceInfo {
  hitCount: number;
  hitKeys: Set<string>;
}

/** The spellings of organisations that may be looked for elsewhere in the document. */
export interface OrgSurfaceTiers {
  full: Map<string, OrgSurfaceInfo>;
  /** Short forms that a detector reported itself. */
  directShort: Map<string, DirectShortInfo>;
  /** Full forms without their legal form, where the text shows that they are used so. */
  derivedShort: Map<string, OrgSurfaceInfo>;
}

/** A match that may seed further findings, with what the tiers ask of it. */
export interface OrgSeed {
  match: PIIMatch;
  text: string;
  confidence: number;
}

export function isPureCjkOrgSurface(text: string): boolean {
  return /^[一-龥]+$/.test(text);
}

function isGeneric(text: string): boolean {
  return GENERIC_ORG_SURFACES.has(text) || PLACE_ENDING.test(text);
}

/** 青禾科技有限公司 → 青禾科技, when enough is left to name the organisation. */
export function legalFormStem(surface: string): string | undefined {
  const suffix = firstEnding(surface, LEGAL_FORM_SUFFIXES);
  const stem = suffix && surface.slice(0, -suffix.length);
  return stem && stem.length >= SHORTEST_STEM && isPureCjkOrgSurface(stem) && !isGeneric(stem)
    ? stem
    : undefined;
}

/** Findings that were themselves spread from other findings never seed further ones. */
export function orgSeeds(matches: readonly PIIMatch[]): OrgSeed[] {
  return matches
    .filter(({ meta, position }) => {
      const source = meta?.source || meta?.detectionSource || '';
      if (/consistency|propagation|org_short_form/.test(source)) return false;
      return (
        Number.isInteger(position?.start) &&
        Number.isInteger(position?.end) &&
        position.start >= 0 &&
        position.end > position.start
      );
    })
    .map((match) => ({
      match,
      text: (match.original ?? '').trim(),
      confidence: typeof match.confidence === 'number' ? match.confidence : 0,
    }));
}

function pageOf({ pageNumber, meta }: PIIMatch): number | '-' {
  return pageNumber ?? meta?.pageNumber ?? '-';
}

export function locationKey(match: PIIMatch, pageNumber?: number): string {
  return `${pageNumber ?? pageOf(match)}:${match.position.start}:${match.position.end}`;
}

function overlaps(a: TextSpan, b: TextSpan): boolean {
  return a.start < b.end && b.start < a.end;
}

/** For each part the texts that contain it, found in one pass over all texts. */
function textsByPart(parts: readonly string[], texts: readonly string[]): Map<string, string[]> {
  const found = new Map<string, string[]>();
  const starts: number[] = [];
  let length = 0;
  for (const text of texts) {
    starts.push(length);
    length += text.length + 1;
  }
  for (const [part, occurrences] of findPatternMatches(texts.join('\n'), [...parts])) {
    const containing = new Set<string>();
    let index = 0;
    for (const { start } of occurrences) {
      while (index + 1 < starts.length && starts[index + 1] <= start) index += 1;
      containing.add(texts[index]);
    }
    found.set(part, [...containing]);
  }
  return found;
}

/**
 * The stems (of the given full names) that the seeds show in use: a seed elsewhere than the full name itself
 * equals or contains the stem. `isFull` tells the texts that are full names themselves.
 */
export function stemsInUse(
  stemOfFull: ReadonlyMap<string, string>,
  seeds: readonly OrgSeed[],
  isFull: (text: string) => boolean,
): Set<string> {
  const seedsOfText = new Map<string, OrgSeed[]>();
  for (const seed of seeds) {
    const group = seedsOfText.get(seed.text);
    if (group) group.push(seed);
    else seedsOfText.set(seed.text, [seed]);
  }
  const witnesses = [...seedsOfText.keys()].filter((text) => text !== '' && !isFull(text));
  const containing = textsByPart([...new Set(stemOfFull.values())], witnesses);

  const confirmed = new Set<string>();
  for (const [full, stem] of stemOfFull) {
    const sightings = (seedsOfText.get(full) ?? []).filter(({ match }) => match.original === full);
    const isApart = ({ match, confidence }: OrgSeed) =>
      confidence >= SHORT_CONFIDENCE &&
      !sightings.some(
        (sighting) =>
          pageOf(sighting.match) === pageOf(match) && overlaps(sighting.match.position, match.position),
      );
    const texts = (containing.get(stem) ?? []).filter((text) => text !== full);
    if (texts.some((text) => seedsOfText.get(text)!.some(isApart))) confirmed.add(full);
  }
  return confirmed;
}

/** Sorts the organisation findings of a page or document by how far their spelling can be trusted. */
export function collectOrgSurfaceTiers(matches: readonly PIIMatch[], pageNumber?: number): OrgSurfaceTiers {
  const seeds = orgSeeds(matches);
  const full = new Map<string, OrgSurfaceInfo>();
  const directShort = new Map<string, DirectShortInfo>();
  const derivedShort = new Map<string, OrgSurfaceInfo>();
  const infoOf = ({ match, confidence }: OrgSeed): OrgSurfaceInfo => ({
    confidence,
    source: match.meta?.source || match.meta?.detectionSource || 'ner_direct',
  });

  for (const seed of seeds) {
    const { text, confidence } = seed;
    if (text.length < 4 || text.length > 40 || confidence <= (full.get(text)?.confidence ?? -1)) continue;
    const isNamed = confidence >= FULL_CONFIDENCE && endsWithAny(text, FULL_ORG_ENDINGS);
    if ((isNamed || endsWithAny(text, AUTHORITY_ORG_ENDINGS)) && !isOrgFragment(text)) {
      full.set(text, infoOf(seed));
    }
  }

  for (const seed of seeds) {
    const { text, confidence } = seed;
    if (confidence < SHORT_CONFIDENCE || text.length < 4 || text.length > 20 || full.has(text)) continue;
    if (!isPureCjkOrgSurface(text) || isGeneric(text) || isOrgFragment(text)) continue;
    const known = directShort.get(text);
    const hitKeys = known?.hitKeys ?? new Set<string>();
    hitKeys.add(locationKey(seed.match, pageNumber));
    const best = known && known.confidence >= confidence ? known : infoOf(seed);
    directShort.set(text, {
      confidence: best.confidence,
      source: best.source,
      hitKeys,
      hitCount: hitKeys.size,
    });
  }

  const stemOfFull = new Map<string, string>();
  for (const surface of full.keys()) {
    const stem = legalFormStem(surface);
    if (stem && !full.has(stem) && (directShort.get(stem)?.hitCount ?? 0) < 2) stemOfFull.set(surface, stem);
  }
  for (const surface of stemsInUse(stemOfFull, seeds, (text) => full.has(text))) {
    const stem = stemOfFull.get(surface)!;
    const confidence = Math.max(
      full.get(surface)!.confidence,
      directShort.get(stem)?.confidence ?? 0,
      derivedShort.get(stem)?.confidence ?? 0,
    );
    derivedShort.set(stem, { confidence, source: 'org_short_form' });
  }
  return { full, directShort, derivedShort };
}

/** Positions of one bracket in a text, to ask for the last before or the first behind an offset. */
function bracketPositions(text: string, bracket: string) {
  const positions: number[] = [];
  for (let at = text.indexOf(bracket); at >= 0; at = text.indexOf(bracket, at + 1)) positions.push(at);
  /** How many stand before `offset`. */
  const countBefore = (offset: number): number => {
    let low = 0;
    let high = positions.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (positions[middle] < offset) low = middle + 1;
      else high = middle;
    }
    return low;
  };
  return {
    lastUntil: (offset: number) => positions[countBefore(offset + 1) - 1] ?? -1,
    firstFrom: (offset: number) => positions[countBefore(offset)] ?? -1,
  };
}

/** Whether an organisation at a place is meant itself, not quoted in a title, a form or its instructions. */
export function orgPropagationContext(text: string): (start: number, end: number) => boolean {
  const opening = bracketPositions(text, '《');
  const closing = bracketPositions(text, '》');
  return (start, end) => {
    const opened = opening.lastUntil(start);
    if (opened > closing.lastUntil(start)) {
      const closed = closing.firstFrom(end);
      // A bracket that is never closed opens no title: it would leave every name in the rest of the document readable.
      const isTitle = closed >= 0 && closed - opened <= LONGEST_TITLE;
      if (isTitle && !NAMES_PARTIES.test(text.slice(opened + 1, closed).trim())) return false;
    }
    return !QUOTING_CONTEXT.test(text.slice(Math.max(0, start - CONTEXT_REACH), end + CONTEXT_REACH));
  };
}
