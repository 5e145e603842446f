// What a user can choose to look for, and how that relates to the detectors' many names for the same thing.
import { entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isRuleSetForceDetectMatch } from '#shared/user-rules/forced-finding.ts';

/** In the order in which they are shown. */
export const CHOICE_IDS = [
  'name',
  'org_name',
  'address',
  'id_card',
  'phone',
  'case_number',
  'cert_no',
  'patent_no',
  'filing_no',
  'uscc',
  'contract_amount',
  'bank_card',
  'securities_account',
  'plate_cn',
  'email',
  'website_url',
  'seal',
  'face',
  'signature',
  'wechat_id',
  'qr_code',
] as const;

export type ChoiceId = (typeof CHOICE_IDS)[number];

export const ENTITY_TYPE_CHOICES = CHOICE_IDS.map((id) => ({ id, label: entityTypeLabel(id) }));
export const VISUAL_TYPE_IDS: readonly ChoiceId[] = ['seal', 'face', 'signature', 'qr_code'];

/** A choice without a row is its own detector. */
const DETECTION_TYPE_ALIASES: Partial<Record<ChoiceId, readonly string[]>> = {
  id_card: ['id_card', 'id_card_label_loose', 'passport'],
  phone: ['phone', 'mobile', 'landline'],
  name: [
    'name',
    'name_preposition',
    'name_judicial_role_list',
    'name_idcard_adjacent',
    'name_lawsuit_sued',
    'name_numbered_gender',
    'name_numbered_gender_relaxed',
    'name_legal_rep',
    'name_procurator_role',
    'name_court_role',
    'name_shortref_paren',
    'name_party_after_shortref',
    'name_shortref_inline',
    'name_colon_heading',
    'name_joint_row',
  ],
  bank_card: ['bank_card', 'bank_account'],
  address: [
    'address',
    'address_inline',
    'address_inline2',
    'address_inline_aggressive',
    'address_region',
    'address_street',
    'address_cityline',
    'address_label',
  ],
  org_name: [
    'org_name',
    'org_name_party',
    'org_brand_context',
    'org_brand_ownership',
    'org_brand_app',
    'org_brand_social',
  ],
  uscc: ['uscc', 'ein'],
  seal: ['visual_seal'],
  face: ['visual_face'],
  qr_code: ['visual_qr_code'],
};

export function detectionTypesFor(ids: readonly ChoiceId[]): string[] {
  return ids.flatMap((id) => DETECTION_TYPE_ALIASES[id] ?? [id]);
}

/** null for "其他", which cannot be switched off. */
export function choiceOfType(type: string): ChoiceId | null {
  const folded = normalizeEntityType(type);
  if (folded === 'other') return null;
  return folded === 'name_cn' ? 'name' : folded;
}

/** Of the types that a profile or a review file lists; what this version does not know is left out. */
export function knownChoiceIds(types: readonly string[]): ChoiceId[] {
  const wanted = new Set(types.map((type) => (type === 'name_cn' ? 'name' : type)));
  return CHOICE_IDS.filter((id) => wanted.has(id));
}

/** What the black list masks stays, and so does a finding that belongs to no choice: the user has not switched it off. */
export function filterToEnabledTypes<Finding extends Pick<PIIMatch, 'type'> & Partial<PIIMatch>>(
  findings: readonly Finding[],
  enabled: readonly ChoiceId[],
): Finding[] {
  return findings.filter((finding) => {
    const choice = choiceOfType(finding.type);
    return choice === null || enabled.includes(choice) || isRuleSetForceDetectMatch(finding);
  });
}

export function choicesPresent(findings: readonly { type: string }[]): Set<ChoiceId> {
  const types = new Set(findings.map(({ type }) => type));
  return new Set([...types].flatMap((type) => choiceOfType(type) ?? []));
}

export function choiceLabels(ids: readonly ChoiceId[]): string {
  return ENTITY_TYPE_CHOICES.flatMap(({ id, label }) => (ids.includes(id) ? label : [])).join('、');
}
