export interface FeedbackRequests {
  'feedback:add-batch'(request: unknown): unknown;
}
