import type { AuthAnswer, AuthFailure } from './auth.ts';

/** The content of a ".mvrq" file. It leaves the machine, so it holds nothing secret. */
export interface PasswordRecoveryRequest {
  schema: 'morvek-password-recovery-request';
  requestVersion: 1;
  purpose: 'password-reset';
  requestId: string;
  /** Short enough to be read out to support. */
  requestCode: string;
  installationId: string;
  deviceIdHash: string;
  recoverySlotId: string;
  challenge: string;
  requestedAt: string;
  requestExpiresAt: string;
  responseValiditySeconds: number;
  privacy: {
    containsPassword: false;
    containsDocumentContent: false;
    containsPseudonymMapping: false;
    containsEncryptionKey: false;
  };
  appVersion: string;
}

export interface PasswordRecoveryRequests {
  'auth:create-recovery-request'():
    | { success: true; request: PasswordRecoveryRequest; exported: boolean }
    | AuthFailure;
  'auth:save-recovery-request'():
    | { success: true; filePath: string }
    | { success: false; canceled: true }
    | AuthFailure;
  'auth:import-recovery-file'(): { success: true; expiresAt: string } | (AuthFailure & { canceled?: true });
  'auth:complete-recovery'(request: { nextPassword: string }): AuthAnswer;
  'auth:cancel-recovery'(): AuthAnswer;
}
