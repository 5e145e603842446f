export interface AuthRequests {
  'auth:set-password'(request: unknown): unknown;
  'auth:has-password'(): unknown;
  'auth:verify-password'(request: unknown): unknown;
  'auth:restore-session-token'(): unknown;
  'auth:check-password'(request: unknown): unknown;
  'auth:migrate-legacy-password'(request: unknown): unknown;
  'auth:change-password'(request: unknown): unknown;
  'auth:lock'(): unknown;
  'auth:create-recovery-request'(): unknown;
  'auth:save-recovery-request'(): unknown;
  'auth:import-recovery-file'(): unknown;
  'auth:cancel-recovery'(): unknown;
  'auth:complete-recovery'(request: unknown): unknown;
}
