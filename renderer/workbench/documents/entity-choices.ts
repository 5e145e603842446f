// What a user can choose to look for, and how that relates to the detectors' many names for the same thing.
import {
  type EntityType,
  entityTypeLabel,
  isTextType,
  normalizeEntityType,
  typesStartingWith,
} from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isRuleSetForceDetectMatch } from '#shared/user-rules/forced-finding.ts';

/** Person names are called "name" here, as in every stored choice. "其他" is no choice: nothing looks for it. */
export type ChoiceId = 'name' | Exclude<EntityType, 'name_cn' | 'other'>;

/** In the order in which they are shown. */
export const CHOICE_IDS: readonly ChoiceId[] = typesStartingWith(
  'name_cn',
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
).flatMap((type) => choiceOfType(type) ?? []);

export const ENTITY_TYPE_CHOICES = CHOICE_IDS.map((id) => ({ id, label: entityTypeLabel(id) }));
export const VISUAL_TYPE_IDS = CHOICE_IDS.filter((id) => !isTextType(normalizeEntityType(id)));

/** The engine's own names for its searches in pictures. What it finds in a text is chosen afterwards. */
const PICTURE_RULES: Partial<Record<ChoiceId, string>> = {
  seal: 'visual_seal',
  face: 'visual_face',
  qr_code: 'visual_qr_code',
};

export function detectionTypesFor(ids: readonly ChoiceId[]): string[] {
  return ids.map((id) => PICTURE_RULES[id] ?? id);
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

/**
 * What the black list masks stays, and so does a finding that belongs to no choice: the user has not switched it off. Of a
 * name with two types one is enough.
 */
export function filterToEnabledTypes<Finding extends Pick<PIIMatch, 'type'> & Partial<PIIMatch>>(
  findings: readonly Finding[],
  enabled: readonly ChoiceId[],
): Finding[] {
  const isWanted = (type: string) => {
    const choice = choiceOfType(type);
    return choice === null || enabled.includes(choice);
  };
  return findings.flatMap((finding) => {
    if (isWanted(finding.type) || isRuleSetForceDetectMatch(finding)) return finding;
    const type = finding.meta?.alsoType;
    return type && isWanted(type) ? { ...finding, type } : [];
  });
}

export function choicesPresent(findings: readonly { type: string }[]): Set<ChoiceId> {
  const types = new Set(findings.map(({ type }) => type));
  return new Set([...types].flatMap((type) => choiceOfType(type) ?? []));
}

export function choiceLabels(ids: readonly ChoiceId[]): string {
  return ENTITY_TYPE_CHOICES.flatMap(({ id, label }) => (ids.includes(id) ? label : [])).join('、');
}
