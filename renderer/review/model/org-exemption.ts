// Courts, authorities, banks and public institutions may stay readable, unless they are a party of the case.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { ORG_CATEGORY_SUFFIXES } from '#shared/entities/org-categories.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import { groupBy } from '#shared/group-by.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { isRuleSetForceDetectMatch } from '#shared/user-rules/forced-finding.ts';
import { hasVerdict } from '#shared/workspace/finding-origin.ts';
import { getEffectiveEntityText } from './entities/ocr-correction.ts';
import { normalizeEntityText } from './entity-keys.ts';
import { namedParties } from './named-parties.ts';
import { bankOf, isOfBank, mayAbbreviate } from './party-short-names.ts';
import { type PartyDirectory, partyDirectoryOf } from './pseudonyms/parties/party-directory.ts';
import { isCertainlyPublic } from './public-bodies.ts';
import type { IncomingEntity } from './review-entity.ts';

const ORG_CATEGORY_VERSION = 'orgcat-v2';
export const ORG_CATEGORY_LABELS = {
  judicial: '司法机关',
  government: '政府机关',
  financial: '金融机构',
  institution: '事业单位',
  business: '普通企业',
  unknown: '未分类',
} as const;
export const EXEMPTIBLE_ORG_CATEGORIES = ['judicial', 'government', 'financial', 'institution'] as const;

type OrgCategory = keyof typeof ORG_CATEGORY_LABELS;
export type ExemptibleOrgCategory = (typeof EXEMPTIBLE_ORG_CATEGORIES)[number];
export type OrgExemptionSettings = Record<ExemptibleOrgCategory, boolean>;
type Profile = Pick<DesensitizationProfileV1, 'orgExemption'> | null | undefined;

const PROFESSIONAL_SERVICE_SUFFIXES = ['律师事务所', '法律服务所', '会计师事务所', '律所'];
const FINANCIAL_ORG_PATTERN = /银行|信用合作社|信用社|证券交易所|期货交易所/;
/** For names without one of the words above. */
const FINANCIAL_ORG_SUFFIXES =
  '交易所 农商行 分行 支行 农行 工行 建行 中行 交行 招行 商行 广发行 深发展 浦发 央行'.split(' ');
const SUFFIXES = {
  ...ORG_CATEGORY_SUFFIXES,
  institution: [...ORG_CATEGORY_SUFFIXES.institution, '中学', '小学'],
};
const SUFFIXES_LONGEST_FIRST = Object.values(SUFFIXES)
  .flat()
  .sort((a, b) => b.length - a.length);
const SUFFIX_CATEGORIES = ['judicial', 'government', 'business', 'institution'] as const;

export type OrgClassification = {
  category: OrgCategory;
  evidence: {
    kind: 'professional_service_suffix' | 'financial_suffix' | 'org_suffix' | 'none';
    matched?: string;
    dictionary: 'org-suffixes' | 'financial-suffixes' | 'none';
  };
  version: string;
};

export interface OrgExemptionDecision extends OrgClassification {
  exempted: boolean;
}

/** What the user changed for this run only. */
export interface OrgExemptionOverrides {
  categoryOverrides: Readonly<Partial<Record<string, boolean>>>;
  /** Comparison forms of the names that are masked after all. */
  restoredNames: ReadonlySet<string>;
  /** Those of the parties that the other documents of the review name. */
  partyNames?: ReadonlySet<string>;
}

export interface OrgExemptionContext extends Partial<Pick<OrgExemptionOverrides, 'categoryOverrides'>> {
  settings: OrgExemptionSettings;
  partyNames: ReadonlySet<string>;
  /** Also for those that are only written otherwise: 江苏省苏州市… for 苏州市… */
  restoredSpellings?: ReadonlySet<string>;
}

export type ExemptedOrg = OrgClassification & { text: string; normalized: string; occurrences: number };

export interface OrgExemptionGroup {
  category: OrgCategory;
  label: string;
  items: ExemptedOrg[];
}

const COMPANY_FORM = /(?:股份)?有限(?:责任)?公司/g;

export const orgExemptionKey = (name: string): string => normalizeEntityText('org_name', name);
const spellingOfName = (key: string): string => spellingOfKey(`org_name:${key}`);

export function isExemptibleOrgCategory(category: string): category is ExemptibleOrgCategory {
  return isOneOf(category, EXEMPTIBLE_ORG_CATEGORIES);
}

export function normalizeOrgExemptionSettings(
  settings?: Partial<OrgExemptionSettings>,
): OrgExemptionSettings {
  const { judicial = false, government = false, financial = false, institution = false } = settings ?? {};
  return { judicial, government, financial, institution };
}

export function emptyOrgExemptionOverrides(): OrgExemptionOverrides {
  return { categoryOverrides: {}, restoredNames: new Set() };
}

export function orgExemptionContext(
  profile: Profile,
  overrides: OrgExemptionOverrides | null | undefined,
  partyNames: ReadonlySet<string>,
): OrgExemptionContext {
  return {
    settings: normalizeOrgExemptionSettings(profile?.orgExemption),
    categoryOverrides: overrides?.categoryOverrides,
    restoredSpellings: new Set([...(overrides?.restoredNames ?? [])].map(spellingOfName)),
    partyNames: new Set([...partyNames, ...(overrides?.partyNames ?? [])]),
  };
}

/** The kinds of organisation that stay readable, whether a document names any or not. */
export function exemptedCategoryLabels(
  profile: Profile,
  { categoryOverrides }: OrgExemptionOverrides,
): string[] {
  const settings = { ...normalizeOrgExemptionSettings(profile?.orgExemption), ...categoryOverrides };
  return EXEMPTIBLE_ORG_CATEGORIES.flatMap((category) =>
    settings[category] ? ORG_CATEGORY_LABELS[category] : [],
  );
}

/** Kept as long as the directory of the text. */
const namesOfDirectory = new WeakMap<PartyDirectory, ReadonlySet<string>>();

export function partyOrgNames(documentText: string): ReadonlySet<string> {
  const directory = partyDirectoryOf(documentText);
  const known = namesOfDirectory.get(directory);
  if (known) return known;
  const isExemptible = (name: string) => isExemptibleOrgCategory(classifyOrganization(name).category);
  const names = new Set(
    [...directory.orgs.keys(), ...namedParties(documentText).filter(isExemptible)].map(orgExemptionKey),
  );
  namesOfDirectory.set(directory, names);
  return names;
}

/** Also by a short form, a branch or the head office. Other bodies of its kind stay as they are: a bank is no court. */
function namesParty(key: string, category: OrgCategory, partyNames: ReadonlySet<string>): boolean {
  const name = key.replace(COMPANY_FORM, '');
  const bank = category === 'financial' ? bankOf(name) : null;
  return [...partyNames].some((partyName) => {
    const party = partyName.replace(COMPANY_FORM, '');
    if (party === '') return false;
    if (party.startsWith(name) || name.startsWith(party)) return true;
    if (bank) return isOfBank(party, bank);
    return mayAbbreviate(name, party) && classifyOrganization(party).category === category;
  });
}

function longestOrgSuffix(name: string): string | null {
  return SUFFIXES_LONGEST_FIRST.find((suffix) => name.endsWith(suffix)) ?? null;
}

export function classifyOrganization(text: string): OrgClassification {
  const name = text.trim();
  const endingOf = (suffixes: string[]) => suffixes.find((suffix) => name.endsWith(suffix));
  const as = (category: OrgCategory, evidence: OrgClassification['evidence']) => ({
    category,
    evidence,
    version: ORG_CATEGORY_VERSION,
  });
  const service = endingOf(PROFESSIONAL_SERVICE_SUFFIXES);
  if (service) {
    return as('business', {
      kind: 'professional_service_suffix',
      matched: service,
      dictionary: 'org-suffixes',
    });
  }
  const financial = FINANCIAL_ORG_PATTERN.exec(name)?.[0] ?? endingOf(FINANCIAL_ORG_SUFFIXES);
  if (financial && isCertainlyPublic(name, 'financial')) {
    return as('financial', {
      kind: 'financial_suffix',
      matched: financial,
      dictionary: 'financial-suffixes',
    });
  }
  const suffix = longestOrgSuffix(name);
  if (!suffix) return as('unknown', { kind: 'none', dictionary: 'none' });
  const category = SUFFIX_CATEGORIES.find((row) => SUFFIXES[row].includes(suffix)) ?? 'government';
  const isClear = !isExemptibleOrgCategory(category) || isCertainlyPublic(name, category);
  return as(isClear ? category : 'unknown', {
    kind: 'org_suffix',
    matched: suffix,
    dictionary: 'org-suffixes',
  });
}

export function evaluateOrgExemption(name: string, context: OrgExemptionContext): OrgExemptionDecision {
  const classification = classifyOrganization(name);
  const { category } = classification;
  const key = orgExemptionKey(name);
  const exempted =
    isExemptibleOrgCategory(category) &&
    (context.categoryOverrides?.[category] ?? context.settings[category]) &&
    !context.restoredSpellings?.has(spellingOfName(key)) &&
    !namesParty(key, category, context.partyNames);
  return { ...classification, exempted };
}

/** Whatever the user added, confirmed or put on the black list is always masked. */
export function isAutomaticOrgEntity(entity: IncomingEntity): boolean {
  return (
    normalizeEntityType(entity.type) === 'org_name' &&
    !hasVerdict(entity) &&
    !isRuleSetForceDetectMatch(entity)
  );
}

/** `entities` stay masked; the ledger names what stays readable. */
export function buildOrgExemptionLedger<Entity extends IncomingEntity>(
  entities: readonly Entity[],
  context: OrgExemptionContext,
): { entities: Entity[]; ledger: ExemptedOrg[] } {
  const ledger = new Map<string, ExemptedOrg>();
  const decisions = new Map<string, OrgExemptionDecision>();
  const masked = entities.filter((entity) => {
    if (!isAutomaticOrgEntity(entity)) return true;
    const text = getEffectiveEntityText(entity);
    const decision = decisions.get(text) ?? evaluateOrgExemption(text, context);
    decisions.set(text, decision);
    if (!decision.exempted) return true;
    const { category, evidence, version } = decision;
    const normalized = orgExemptionKey(text);
    const row = ledger.get(normalized) ?? { category, evidence, version, text, normalized, occurrences: 0 };
    row.occurrences++;
    ledger.set(normalized, row);
    return false;
  });
  return { entities: masked, ledger: [...ledger.values()] };
}

function ledgerOf<Entity extends IncomingEntity>(
  entities: readonly Entity[],
  documentText: string,
  profile: Profile,
  overrides?: OrgExemptionOverrides | null,
) {
  // To learn the parties, the whole text is read, and again and again while a document is being recognised.
  if (exemptedCategoryLabels(profile, overrides ?? emptyOrgExemptionOverrides()).length === 0)
    return { entities, ledger: [] };
  return buildOrgExemptionLedger(
    entities,
    orgExemptionContext(profile, overrides, partyOrgNames(documentText)),
  );
}

export function groupOrgExemptionLedger(
  entities: readonly IncomingEntity[],
  documentText: string,
  profile: Profile,
  overrides?: OrgExemptionOverrides | null,
): OrgExemptionGroup[] {
  const { ledger } = ledgerOf(entities, documentText, profile, overrides);
  return [...groupBy(ledger, ({ category }) => category)].map(([category, items]) => ({
    category,
    label: ORG_CATEGORY_LABELS[category],
    items: items.sort((a, b) => b.occurrences - a.occurrences || a.normalized.localeCompare(b.normalized)),
  }));
}

export function listExemptibleOrgCategories(
  entities: readonly IncomingEntity[],
): { category: ExemptibleOrgCategory; label: string }[] {
  const names = new Set(entities.filter(isAutomaticOrgEntity).map(getEffectiveEntityText));
  const present = new Set([...names].map((name) => classifyOrganization(name).category));
  return EXEMPTIBLE_ORG_CATEGORIES.filter((category) => present.has(category)).map((category) => ({
    category,
    label: ORG_CATEGORY_LABELS[category],
  }));
}

export function orgExemptedEntities<Entity extends IncomingEntity>(
  entities: readonly Entity[],
  documentText: string,
  profile: Profile,
  overrides?: OrgExemptionOverrides | null,
): Entity[] {
  const masked = new Set(ledgerOf(entities, documentText, profile, overrides).entities);
  return entities.filter((entity) => !masked.has(entity));
}

export function orgExemptedEntityIds(...request: Parameters<typeof orgExemptedEntities>): Set<string> {
  return new Set(orgExemptedEntities(...request).map(({ id }) => id ?? ''));
}
