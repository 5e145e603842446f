// Findings become the matches of an export. Their replacement is the preview's own; here it only gets the marks by
// which the back end tells a token, which goes into the pseudonym table, from a mask, which does not.

import { amountFuzzContext, withAmountFuzzContext } from '#renderer/review/model/amounts/amount-context.ts';
import {
  AMOUNT_TIER_MIXED_ACTION,
  type AmountDisplay,
  amountActionKind,
  fullStarAmountText,
  renderAmountByAction,
} from '#renderer/review/model/amounts/render-amount.ts';
import {
  getEffectiveEntityText,
  getRecognizedEntityText,
} from '#renderer/review/model/entities/ocr-correction.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { assertNoPseudonymMigrationNeeded } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { amountDisplayText, createPseudonymLookup } from '#renderer/review/model/pseudonyms/lookup.ts';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { entryActionOf } from '#renderer/review/model/pseudonyms/recompute-entries.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { isCodeAmount, typeActionOf } from '#renderer/review/policy/mask-actions.ts';
import { scanSpanOf } from '#renderer/views/document-review/findings/markdown-entity.ts';
import {
  type PreviewSettings,
  previewTextOf,
  replacementSources,
} from '#renderer/views/document-review/text-surface/preview-text.ts';
import type { FindingsDraft } from '#renderer/workbench/documents/batch-item.ts';
import { entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { MaskedMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { hasMaskingAction } from '#shared/entities/pseudonym-marks.ts';
import { codedError } from '#shared/errors.ts';
import type { PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import { type IssuedPseudonyms, PSEUDONYM_IDENTITY_POLICY } from '#shared/workspace/pseudonyms.ts';
import { sanitizeExportMeta } from './export-meta.ts';

export type ExportMatch = MaskedMatch & { id: string };

export interface ReviewedDocument {
  draft: FindingsDraft;
  documentText: string;
  replacesByText: boolean;
  /** A mask carries the text of its entry, whatever that is, and without an entry none. */
  paintsMasks: boolean;
  /** The text of pages on which masks are painted. */
  isTextOfPages: boolean;
  /** Deleted and exempted ones included. */
  entities: readonly ReviewEntity[];
  amountDisplay: AmountDisplay;
  isUnified: boolean;
  issued: IssuedPseudonyms;
  isNamePart: NamePartTest;
}

const DEFAULT_CONFIDENCE = 0.8;
const STAR_ACTIONS: readonly unknown[] = ['mask', 'partial_star', 'full_star'];
const ONLY_STARS = /^\*+$/;

/** What is black on a page must not be half readable in its text, whatever mode the draft has from a batch. */
const allStars = (draft: FindingsDraft) => ({
  ...draft,
  exportMaskingMode: 'full' as const,
  pseudonymTypeActions: { ...draft.pseudonymTypeActions, contract_amount: 'full_star' as const },
});

export function reviewedMatches(masked: readonly ReviewEntity[], document: ReviewedDocument): ExportMatch[] {
  const { documentText, replacesByText, paintsMasks, amountDisplay } = document;
  const draft = document.isTextOfPages ? allStars(document.draft) : document.draft;
  const isSelective = draft.pseudonymStyle === 'selective';
  // A name that is only painted over on its page has a pseudonym in the text, as in any other, and can be restored there.
  // Beside others that show a half of themselves it has stars.
  const entryOf = (entry: PseudonymEntry): PseudonymEntry => {
    if (!document.isTextOfPages || entry.action !== 'mask') return entry;
    const action = entryActionOf(entry, draft.pseudonymTypeActions);
    return { ...entry, action: action === 'partial_star' ? 'full_star' : action };
  };
  const entries = new Map(
    draft.enablePseudonymization ? draft.pseudonymEntries.map((entry) => [entry.key, entryOf(entry)]) : [],
  );
  const contextOf = ({ meta, startOffset, endOffset }: ReviewEntity) =>
    amountFuzzContext(withAmountFuzzContext(meta, documentText, startOffset, endOffset));
  const lookup = createPseudonymLookup({ ...document, entries, isSelective });
  const settings: PreviewSettings = {
    exportMaskingMode: 'partial',
    ...draft,
    documentText,
    replacesByText,
    isNamePart: document.isNamePart,
    lookupPseudonym: (finding) =>
      paintsMasks && !entries.has(entityPseudonymKey(finding)) ? '' : lookup(finding),
    resolveReviewAmountDisplayText: (entity, text) =>
      amountDisplayText(text, contextOf(entity), draft.pseudonymTypeActions, amountDisplay),
  };

  function amountMarks(entity: ReviewEntity, shown: string, action: PseudonymTypeAction): PIIMatchMeta {
    const context = contextOf(entity);
    const wanted = isCodeAmount(action, amountDisplay) ? 'full_star' : amountActionKind(action);
    const { fallback, unchanged } = renderAmountByAction(entity.text, wanted, context, amountDisplay);
    const isStars = shown === fullStarAmountText(amountDisplay);
    return {
      ...context,
      pseudonym: false,
      mixedAction: isStars ? 'full_star' : AMOUNT_TIER_MIXED_ACTION[wanted],
      amountTier: wanted,
      ...(fallback && { amountTierFallback: true }),
      ...(unchanged && { amountTierUnchanged: true }),
    };
  }

  function replacementOf(entity: ReviewEntity): { text: string; marks: PIIMatchMeta } {
    const { text, pseudonym: isFromEntry } = previewTextOf(entity, settings);
    const entry = entries.get(entityPseudonymKey(entity));
    if (isFromEntry && !entry) {
      // Without an entry the preview has nothing but the text itself.
      throw codedError(
        'PSEUDONYM_PREVIEW_REQUIRED',
        `统一假名映射未完整生成（${entityTypeLabel(entity.type)}），请返回审查后重试；本次未导出`,
      );
    }
    const entryAction = (isSelective && entry?.action) || 'pseudonym';
    if (normalizeEntityType(entity.type) === 'contract_amount') {
      if (entry && isFromEntry && isCodeAmount(entryAction, amountDisplay))
        return { text, marks: tokenMarks(entry) };
      const action =
        isSelective && isFromEntry ? entryAction : typeActionOf(draft.pseudonymTypeActions, entity.type);
      return { text, marks: amountMarks(entity, text, action) };
    }
    if (entry && isFromEntry && !STAR_ACTIONS.includes(entryAction))
      return { text, marks: tokenMarks(entry) };
    const marks = {
      pseudonym: false,
      mixedAction: ONLY_STARS.test(text) ? 'full_star' : 'partial_star',
      ...(draft.enablePseudonymization && !isSelective && { pseudonymCoverage: 'star-fallback' }),
    };
    return { text, marks };
  }

  const sources = replacementSources(masked, replacesByText);
  return masked.map((entity, at) => {
    const original = getEffectiveEntityText(entity);
    const { text, marks } = replacementOf(sources[at]);
    // Stars and vague amounts are written on their masks too. Their action keeps them out of the table.
    const isLabel =
      paintsMasks && hasMaskingAction({ meta: marks }) && previewTextOf(entity, settings).pseudonym;
    return {
      id: entity.id,
      type: entity.type,
      original,
      masked: text,
      position: scanSpanOf(entity),
      confidence: entity.score ?? entity.confidence ?? DEFAULT_CONFIDENCE,
      meta: {
        ...sanitizeExportMeta(entity),
        restoreOriginal: getRecognizedEntityText(entity) || original,
        ...marks,
        ...(isLabel && { pseudonym: true }),
      },
    };
  });
}

function tokenMarks(entry: PseudonymEntry): PIIMatchMeta {
  assertNoPseudonymMigrationNeeded([entry]);
  const { subjectId } = entry;
  return { pseudonym: true, ...(subjectId && { subjectId, identityPolicy: PSEUDONYM_IDENTITY_POLICY }) };
}
