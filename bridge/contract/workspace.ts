export interface WorkspaceRequests {
  'workspace:list-recent'(): unknown;
  'workspace:list-recoveries'(): unknown;
  'workspace:list-recovery-prompts'(): unknown;
  'workspace:read-review-profile'(request: unknown): unknown;
  'workspace:select-review-profile'(): unknown;
  'workspace:open-dialog'(): unknown;
  'workspace:open'(request: unknown): unknown;
  'workspace:open-recovery'(request: unknown): unknown;
  'workspace:select-save-path'(request: unknown): unknown;
  'workspace:save'(request: unknown): unknown;
  'workspace:save-result'(request: unknown): unknown;
  'workspace:save-recovery'(request: unknown): unknown;
  'workspace:save-as'(request: unknown): unknown;
  'workspace:discard-recovery'(request: unknown): unknown;
  'workspace:forget-recent'(request: unknown): unknown;
  'workspace:reveal'(request: unknown): unknown;
  'workspace:migrate-v1-to-v2'(request: unknown): unknown;
  'workspace:create-transfer'(request: unknown): unknown;
  'workspace:receive-transfer'(request: unknown): unknown;
}
