// What the documents say about the rows of the project's panel: how their amounts leave, and which of their
// organisations stay readable.

import type { AmountText, ProjectPanelRow } from '#renderer/project/panel/panel-contract.ts';
import type { ProjectEntityRow } from '#renderer/project/pseudonyms/entity-rows.ts';
import { withAmountFuzzContext } from '#renderer/review/model/amounts/amount-context.ts';
import {
  type AmountDisplay,
  amountActionKind,
  amountDisplayOf,
  renderAmountByAction,
} from '#renderer/review/model/amounts/render-amount.ts';
import { getEffectiveEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import {
  classifyOrganization,
  evaluateOrgExemption,
  isAutomaticOrgEntity,
  ORG_CATEGORY_LABELS,
  type OrgExemptionDecision,
  type OrgExemptionOverrides,
  orgExemptionContext,
  partyOrgNames,
} from '#renderer/review/model/org-exemption.ts';
import { pseudonymEntryValue } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { isCodeAmount, typeActionOf } from '#renderer/review/policy/mask-actions.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { groupBy } from '#shared/group-by.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { isLiveReviewEntity } from '#shared/workspace/finding-origin.ts';
import { type BatchItem, type FindingsDraft, findingsDraftOf } from '../documents/batch-item.ts';
import { projectDocumentOf } from './document-tokens.ts';

export interface PanelPolicy {
  profile: DesensitizationProfileV1 | null;
  orgExemptions: OrgExemptionOverrides;
}

interface DocumentReview {
  masksOnly: boolean;
  /** By key, one of each place. */
  amounts: ReadonlyMap<string, readonly AmountText[]>;
  organisations: ReadonlyMap<string, readonly OrgExemptionDecision[]>;
}

const MASKED: AmountText = { text: '遮盖', state: 'mask' };

function amountTextIn(
  draft: FindingsDraft,
  entity: IncomingEntity,
  documentText: string,
  display: AmountDisplay,
): AmountText {
  if (!draft.enablePseudonymization) return MASKED;
  const key = entityPseudonymKey(entity);
  const entry = draft.pseudonymEntries.find((each) => each.key === key);
  const action =
    draft.pseudonymStyle === 'selective'
      ? (entry?.action ?? typeActionOf(draft.pseudonymTypeActions, entity.type))
      : 'pseudonym';
  if (isCodeAmount(action, display)) return { text: pseudonymEntryValue(entry), state: 'pseudonym' };

  const text = getEffectiveEntityText(entity);
  const { startOffset = -1, endOffset, meta } = entity;
  const isInText = startOffset >= 0 && documentText.startsWith(text, startOffset);
  const context = isInText ? withAmountFuzzContext(meta, documentText, startOffset, endOffset) : meta;
  const kind = amountActionKind(action);
  const rendered = renderAmountByAction(text, kind, context, display);
  return { text: rendered.text, state: rendered.fallback || kind === 'full_star' ? 'mask' : kind };
}

function reviewDocument(item: BatchItem, draft: FindingsDraft, policy: PanelPolicy): DocumentReview {
  const { entities, context } = projectDocumentOf(item);
  const { documentText = '' } = context;
  const display = amountDisplayOf(policy.profile);
  const amounts = entities.filter(
    (entity) => normalizeEntityType(entity.type) === 'contract_amount' && isLiveReviewEntity(entity),
  );
  const organisations = entities.filter(isAutomaticOrgEntity);
  const exemptions = orgExemptionContext(
    policy.profile,
    policy.orgExemptions,
    organisations.length > 0 ? partyOrgNames(documentText) : new Set(),
  );
  return {
    masksOnly: !draft.enablePseudonymization,
    amounts: new Map(
      [...groupBy(amounts, entityPseudonymKey)].map(([key, places]) => [
        key,
        places.map((entity) => amountTextIn(draft, entity, documentText, display)),
      ]),
    ),
    organisations: new Map(
      [...groupBy(organisations, entityPseudonymKey)].map(([key, places]) => [
        key,
        [...new Set(places.map(getEffectiveEntityText))].map((name) =>
          evaluateOrgExemption(name, exemptions),
        ),
      ]),
    ),
  };
}

/** A run of the mapping replaces one draft after the other, and the panel is drawn anew after each. */
const reviewsByDraft = new WeakMap<FindingsDraft, { policy: string; run: object; review: DocumentReview }>();

function reviewOf(item: BatchItem, policy: PanelPolicy, signature: string): DocumentReview | null {
  const draft = findingsDraftOf(item);
  if (item.detectStatus !== 'ready' || !draft) return null;
  const known = reviewsByDraft.get(draft);
  if (known?.policy === signature && known.run === policy.orgExemptions) return known.review;
  const review = reviewDocument(item, draft, policy);
  reviewsByDraft.set(draft, { policy: signature, run: policy.orgExemptions, review });
  return review;
}

function summaryOf(places: readonly AmountText[]): AmountText {
  const texts = new Set(places.map(({ text }) => text));
  const states = new Set(places.map(({ state }) => state));
  return { text: [...texts].join(' / '), state: states.size === 1 ? places[0].state : 'mixed' };
}

const keysOf = ({ key, splitFromKey, mergedKeys }: ProjectEntityRow): string[] =>
  splitFromKey ? [splitFromKey] : [key, ...mergedKeys];

type Reviews = ReadonlyMap<string, DocumentReview>;

function withAmountReview(row: ProjectEntityRow, reviews: Reviews): ProjectPanelRow {
  const files: Record<string, AmountText> = {};
  let isChosen = false;
  for (const { fileId } of row.fileOccurrences) {
    const review = reviews.get(fileId);
    const places = keysOf(row).flatMap((key) => review?.amounts.get(key) ?? []);
    if (!review || places.length === 0) continue;
    files[fileId] = summaryOf(places.map((place) => (place.text ? place : { ...place, text: row.token })));
    isChosen ||= !review.masksOnly;
  }
  if (!isChosen) return row;
  const inFiles = Object.values(files);
  const isAlike = inFiles.every(({ text }) => text === inFiles[0].text);
  const all: AmountText = isAlike ? summaryOf(inFiles) : { text: '按文档设置', state: 'mixed' };
  return { ...row, amountReview: { ...all, files } };
}

function withOrgExemption(row: ProjectEntityRow, reviews: Reviews): ProjectPanelRow {
  const { category } = classifyOrganization(row.normalized);
  const decisions = row.fileOccurrences.flatMap(({ fileId }) =>
    keysOf(row).flatMap((key) => reviews.get(fileId)?.organisations.get(key) ?? []),
  );
  const exempted = decisions.length > 0 && decisions.every((decision) => decision.exempted);
  return { ...row, orgExemption: { category, categoryLabel: ORG_CATEGORY_LABELS[category], exempted } };
}

export function projectPanelEntities(
  rows: readonly ProjectEntityRow[],
  items: readonly BatchItem[],
  policy: PanelPolicy,
): ProjectPanelRow[] {
  const signature = JSON.stringify([policy.profile?.pseudonym, policy.profile?.orgExemption]);
  const reviews = new Map(
    items.flatMap((item) => {
      const review = reviewOf(item, policy, signature);
      return review ? [[item.id, review] as const] : [];
    }),
  );
  return rows.map((row) => {
    const type = normalizeEntityType(row.baseType);
    if (type === 'contract_amount') return withAmountReview(row, reviews);
    return type === 'org_name' ? withOrgExemption(row, reviews) : row;
  });
}
