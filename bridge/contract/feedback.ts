/** What the user's review says about one finding. */
export interface ReviewFeedback {
  documentName?: string;
  feedbackType: string;
  entityType?: string;
  entityText?: string;
  startOffset?: number | null;
  endOffset?: number | null;
  context?: string;
  notes?: string;
  confidence?: number | null;
}

export interface FeedbackRequests {
  'feedback:add-batch'(
    feedbacks: ReviewFeedback[],
  ): { success: true; count: number } | { success: false; error: string };
}
