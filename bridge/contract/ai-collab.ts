export interface AiCollabRequests {
  'ai-collab:open-task'(request: unknown): unknown;
  'ai-collab:restore-saved-task'(request: unknown): unknown;
  'ai-collab:restart-preparation'(request: unknown): unknown;
  'ai-collab:retry-confirmation'(request: unknown): unknown;
  'ai-collab:change-restore-directory'(request: unknown): unknown;
  'ai-collab:repair-task-storage'(): unknown;
  'ai-collab:list-pending'(): unknown;
  'ai-collab:resume-local-restore'(request: unknown): unknown;
  'ai-collab:consume-open-job'(): unknown;
  'ai-collab:authorize'(request: unknown): unknown;
  'ai-collab:retry-authorization'(request: unknown): unknown;
  'ai-collab:cancel'(request: unknown): unknown;
  'ai-collab:attach-source'(request: unknown): unknown;
  'ai-collab:attach-sources'(request: unknown): unknown;
  'ai-collab:report-statistics'(request: unknown): unknown;
  'ai-collab:finish-batch-export'(request: unknown): unknown;
  'ai-collab:diagnostic-event'(request: unknown): unknown;
  'ai-collab:fail'(request: unknown): unknown;
  'ai-collab:hold-recognition'(request: unknown): unknown;
  'ai-collab:clear-recognition-hold'(request: unknown): unknown;
  'ai-collab:prepare-export'(request: unknown): unknown;
  'ai-collab:release-export'(request: unknown): unknown;
  'ai-collab:set-review-intent'(request: unknown): unknown;
  'ai-collab:restore-completed'(request: unknown): unknown;
  'ai-collab:restore-failed'(request: unknown): unknown;
  'ai-collab:retry-restore'(request: unknown): unknown;
  'ai-collab:standalone-restore-completed'(request: unknown): unknown;
}

export interface AiCollabEvents {
  'ai-collab:open-job': unknown;
}
