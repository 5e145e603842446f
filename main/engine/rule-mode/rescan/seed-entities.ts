import { findContainers } from '#main/engine/text/literal-occurrences.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { findFullNames } from './full-name-definitions.ts';
import { NAME_BLACKLIST_PATTERNS, RESCAN_BLACKLIST } from './seed-word-lists.ts';

type Source = FindingSource | 'unknown';

/** The rescan's view of a match. */
export interface RescanEntity extends TextSpan {
  text: string;
  type: string;
  source: Source;
}

interface SeedStat {
  /** Normalised. */
  text: string;
  type: string;
  sources: Set<Source>;
  count: number;
}

/** A text that the document itself confirms, to be searched for in all of it. */
export interface HighConfidenceSeed {
  text: string;
  type: string;
  tpCount: number;
  sources: Source[];
  /** Added wherever it stands, with or without a legal context around it. */
  relaxedContext: boolean;
}

// Normalisation

const ROLE_PREFIXES = words(`
  原告 被告 第三人 上诉人 被上诉人 申请人 被申请人 抗诉人 再审申请人 申诉人 被申诉人 原审原告 原审被告
  一审原告 一审被告 二审上诉人
`);
const TITLE_SUFFIXES = words('律师 法官 检察官 警官 医生 代理人');
const ORG_PREFIXES = words(`
  刚好是 主要包括 包括 即 为 是 以及 与 及 同 或 拟证明 证明 持有 直接持有 间接持有 参股 控股 投资 收购
  并购 成立 设立 注册 登记 备案
`);
const LEADING_PUNCTUATION = /^[、，。；：！？"'（）()《》【】『』「」\s]+/;

function normalizeNameText(text: string): string {
  const prefix = ROLE_PREFIXES.find((word) => text.startsWith(word)) ?? '';
  let name = text.slice(prefix.length).replace(/的$/, '');
  const suffix = TITLE_SUFFIXES.find((word) => name.endsWith(word));
  if (suffix && name.length > suffix.length + 1) name = name.slice(0, -suffix.length);
  return name.length < 2 ? text : name;
}

function cleanOrgNameText(text: string): string {
  const name = ORG_PREFIXES.reduce(
    (rest, prefix) => (rest.startsWith(prefix) ? rest.slice(prefix.length) : rest),
    text,
  );
  return name.replace(LEADING_PUNCTUATION, '');
}

function normalizedText({ text, type }: RescanEntity): string {
  if (type === 'name_cn') return normalizeNameText(text);
  return type === 'org_name' ? cleanOrgNameText(text) : text;
}

// Validity

const NOT_ORG_SEEDS: readonly RegExp[] = [
  /^[、，。；]/,
  /^.{0,6}部$/,
  /全部|实际|仅有|通过|完成|合同|前|起至/,
  /^(?:我们|[某该其本]).*公司/,
  /^(?:[我贵该其本]|双方|各方)(?:公司|单位|司|集团|企业|机构)/,
  /[我贵该其本](?:公司|单位|司|集团)$/,
  /^(?:并配合|并且|为使|同时|之后|因该|目前|解决，)/,
  /将无法|结清|应负责|均由|均存放|不受影响/,
];
const PUNCTUATION_ONLY = /^[，。；：！？、"'（）【】《》]+$/;

export function isValidSeedEntity(text: string, type: string, isInPartyList: boolean): boolean {
  if (RESCAN_BLACKLIST.has(text) || text.length < 2 || text.length > 50) return false;
  if (type === 'name_cn') {
    if (/\d/.test(text) || PUNCTUATION_ONLY.test(text)) return false;
    return !NAME_BLACKLIST_PATTERNS.some((pattern) => pattern.test(text));
  }
  if (type !== 'org_name') return true;
  if (text.length < 4 && !isInPartyList) return false;
  return !NOT_ORG_SEEDS.some((pattern) => pattern.test(text));
}

// Quality

const SELF_REFERENCES: ReadonlySet<string> = new Set(
  words(`
    甲方公司 乙方公司 本公司 该公司 我公司 贵公司 甲公司 乙公司 甲方 乙方 我司 贵司 该司 本司 双方 关联公司
    子公司 分公司 母公司
  `),
);
const PROXIMITY = 100;

/** Where each text was found, in ascending order. */
type EntityOffsets = ReadonlyMap<string, readonly number[]>;

function collectEntityOffsets(entities: readonly RescanEntity[]): EntityOffsets {
  const offsets = new Map<string, number[]>();
  for (const { text, start } of entities) {
    const starts = offsets.get(text);
    if (starts) starts.push(start);
    else offsets.set(text, [start]);
  }
  for (const starts of offsets.values()) starts.sort((a, b) => a - b);
  return offsets;
}

function calculateSeedQualityScore(
  stat: SeedStat,
  partyListNames: ReadonlySet<string>,
  offsets: EntityOffsets,
): number {
  const { text, count, sources } = stat;
  if (SELF_REFERENCES.has(text)) return 0;
  const frequency = Math.min(count * 2, 50) + Math.min(sources.size * 5, 20);
  const listed = partyListNames.has(text) ? 10 : 0;
  return frequency + listed + partyProximity(offsets.get(text) ?? [], partyListNames, offsets);
}

function partyProximity(
  starts: readonly number[],
  partyListNames: ReadonlySet<string>,
  offsets: EntityOffsets,
): number {
  let sum = 0;
  if (starts.length === 0) return sum;
  for (const name of partyListNames) {
    const partyStarts = offsets.get(name);
    if (!partyStarts) continue;
    sum += (5 * countNear(starts, partyStarts)) / starts.length;
    if (sum >= 15) return 15;
  }
  return sum;
}

function countNear(starts: readonly number[], others: readonly number[]): number {
  let count = 0;
  let index = 0;
  for (const start of starts) {
    while (index < others.length && others[index] <= start - PROXIMITY) index++;
    if (index < others.length && others[index] < start + PROXIMITY) count++;
  }
  return count;
}

// Admission

const NAME_SOURCES: readonly FindingSource[] = ['party_list_extractor', 'role_line'];
const LONG_NAME_SOURCES: readonly FindingSource[] = [...NAME_SOURCES, 'fragment_recomposer'];
// 张三丰签字: a name with a verb attached doesn't make the bare name superfluous.
const VERB_AFTER_NAME = /(?:签订|签字|签章|签|作|称|述|均|提交|陈述|说明|报告|证明|转账|支付|收取)$/;

export function extractHighConfidenceSeeds(
  entities: readonly RescanEntity[],
  text: string,
  partyListNames: ReadonlySet<string>,
): HighConfidenceSeed[] {
  const offsets = collectEntityOffsets(entities);
  const candidates = collectStats(entities)
    .filter((stat) => isValidSeedEntity(stat.text, stat.type, partyListNames.has(stat.text)))
    .map((stat) => ({ stat, score: calculateSeedQualityScore(stat, partyListNames, offsets) }))
    .sort((a, b) => b.score - a.score);
  const shortNames = candidates.filter(({ stat }) => stat.type === 'name_cn' && stat.text.length <= 3);
  const places = findPatternMatches(
    text,
    shortNames.map(({ stat }) => stat.text),
  );
  const seeds: HighConfidenceSeed[] = [];
  for (const { stat, score } of candidates) {
    const isAdmitted = score >= scoreThreshold(stat, partyListNames);
    const boundedCount = () => countNameOccurrencesWithBoundary(text, places.get(stat.text) ?? []);
    const relaxedContext = !isAdmitted && isConfirmedLongName(stat, boundedCount);
    if (!isAdmitted && !relaxedContext && !isConfirmedShortName(stat, boundedCount)) continue;
    const { text: name, type, count, sources } = stat;
    seeds.push({ text: name, type, tpCount: count, sources: [...sources], relaxedContext });
  }
  return expandSeedsWithFullNames(dropContainedSeeds(seeds), text);
}

function collectStats(entities: readonly RescanEntity[]): SeedStat[] {
  const stats = new Map<string, SeedStat>();
  for (const entity of entities) {
    const text = normalizedText(entity);
    const key = `${entity.type}\0${text}`;
    const stat: SeedStat = stats.get(key) ?? { text, type: entity.type, sources: new Set(), count: 0 };
    stats.set(key, stat);
    stat.count++;
    stat.sources.add(entity.source);
  }
  return [...stats.values()];
}

function scoreThreshold({ text, type }: SeedStat, partyListNames: ReadonlySet<string>): number {
  if (partyListNames.has(text)) return 15;
  if (type === 'name_cn') return 20;
  return type === 'org_name' ? 25 : 30;
}

function isConfirmedShortName({ text, type, sources }: SeedStat, boundedCount: () => number): boolean {
  if (type !== 'name_cn' || text.length !== 2 || !matchSurname(text, 'full')) return false;
  return NAME_SOURCES.some((source) => sources.has(source)) && boundedCount() >= 6;
}

function isConfirmedLongName({ text, type, sources, count }: SeedStat, boundedCount: () => number): boolean {
  if (type !== 'name_cn' || text.length !== 3 || !matchSurname(text, 'full')) return false;
  return LONG_NAME_SOURCES.some((source) => sources.has(source)) && (count >= 2 || boundedCount() >= 2);
}

function dropContainedSeeds(seeds: HighConfidenceSeed[]): HighConfidenceSeed[] {
  const containersByType = new Map(
    [...new Set(seeds.map(({ type }) => type))].map((type) => {
      const texts = seeds.filter((seed) => seed.type === type).map(({ text }) => text);
      return [type, findContainers(texts, texts)] as const;
    }),
  );
  return seeds.filter(({ text, type }) => {
    const containers = containersByType.get(type)?.get(text) ?? [];
    return containers.every(
      ({ text: longer }) =>
        type === 'name_cn' && longer.length <= text.length + 2 && VERB_AFTER_NAME.test(longer),
    );
  });
}

// Full names behind the abbreviations

/** Adds the full names that the document defines for abbreviations among the seeds. */
function expandSeedsWithFullNames(seeds: HighConfidenceSeed[], text: string): HighConfidenceSeed[] {
  const orgs = seeds.filter(({ type }) => type === 'org_name');
  const fullNames = findFullNames(
    orgs.map((seed) => seed.text),
    text,
  );
  const places = findPatternMatches(text, [...fullNames.values()]);
  const known = new Set(seeds.map((seed) => `${seed.type}\0${seed.text}`));
  const expanded = [...seeds];
  for (const { text: abbreviation, type, sources } of orgs) {
    const fullName = fullNames.get(abbreviation);
    if (!fullName || fullName === abbreviation || known.has(`${type}\0${fullName}`)) continue;
    const count = places.get(fullName)?.length ?? 0;
    if (count < 2) continue;
    known.add(`${type}\0${fullName}`);
    expanded.push({ text: fullName, type, tpCount: count, sources, relaxedContext: false });
  }
  return expanded;
}

/** Leaves out places inside a run of Han characters or digits, where the name is part of another word. */
function countNameOccurrencesWithBoundary(text: string, places: readonly TextSpan[]): number {
  return places.filter(({ start, end }) => {
    const before = text[start - 1] ?? '';
    const after = text[end] ?? '';
    if (/\d/.test(before) || /\d/.test(after)) return false;
    return !(isHan(before) && isHan(after));
  }).length;
}

function isHan(character: string): boolean {
  return character >= '\u4e00' && character <= '\u9fa5';
}
