// What the back end learns from the review. None of it may hold the review up, so failures are dropped.
import type { ReviewFeedback } from '#bridge/contract/feedback.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { ReviewEntity } from '../model/review-entity.ts';
import type { ReviewViewProps, RuleScope, TypedText } from './view-contract.ts';

export interface Decision {
  entity: ReviewEntity;
  notes: string;
}

export function useFeedback(props: ReviewViewProps) {
  const sent = new Set<string>();

  /** "FP": the user rejected the finding; "FN": the user added it. Each decision is told once. */
  async function sendReviewFeedback(
    feedbackType: 'FP' | 'FN',
    decisions: readonly Decision[],
  ): Promise<void> {
    const documentName = props.fileName || '未命名文档';
    const reviewedAt = new Date().toISOString();
    const records = decisions.flatMap(({ entity, notes }): (ReviewFeedback & Record<string, unknown>)[] => {
      const { type: entityType, text: entityText, startOffset, endOffset, score: confidence } = entity;
      const key = [documentName, entityType, startOffset, endOffset, feedbackType].join('|');
      if (sent.has(key)) return [];
      sent.add(key);
      const place = { startOffset, endOffset };
      return [
        {
          documentName,
          entityType,
          entityText,
          feedbackType,
          ...place,
          confidence,
          reviewedBy: 'user',
          reviewedAt,
          notes,
        },
      ];
    });
    if (records.length > 0)
      await pelno()
        .feedback.addBatch(records)
        .catch(() => {});
  }

  /** Lets a detection that is still running find the text too. */
  async function sendRuntimeRuleUpdate({ text, type }: TypedText, scope: RuleScope): Promise<void> {
    const requestId = props.requestId?.trim();
    if (!requestId) return;
    await pelno()
      .desensitization.updateRuntimeRules({
        requestId,
        sessionId: props.runtimeSessionId,
        scope,
        entityType: type,
        pattern: text,
        ruleType: 'whitelist',
      })
      .catch(() => {});
  }

  return { sendReviewFeedback, sendRuntimeRuleUpdate };
}

export type Feedback = ReturnType<typeof useFeedback>;
