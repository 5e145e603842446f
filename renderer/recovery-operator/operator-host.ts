import type { PasswordRecoveryRequest } from '#bridge/contract/password-recovery.ts';

export interface OperatorStatus {
  configured: boolean;
  unlocked: boolean;
  keyId?: string;
}

export type OperatorAnswer<Result = object> =
  ({ success: true } & Result) | { success: false; canceled?: boolean; error?: string };

/** What the page asks of the program around it. */
export interface RecoveryOperator {
  status(): Promise<OperatorStatus>;
  setup(password: string): Promise<OperatorAnswer>;
  restoreBackup(password: string): Promise<OperatorAnswer>;
  unlock(password: string): Promise<OperatorAnswer>;
  lock(): Promise<void>;
  importRequest(): Promise<OperatorAnswer<{ request: PasswordRecoveryRequest }>>;
  signRequest(
    request: PasswordRecoveryRequest,
    confirmation: { boundEmailControlVerified: boolean },
  ): Promise<OperatorAnswer<{ filePath: string; expiresAt: string }>>;
  showFile(path: string): Promise<void>;
  exportPublicKey(): Promise<OperatorAnswer<{ filePath: string }>>;
  exportBackup(): Promise<OperatorAnswer<{ filePath: string }>>;
}
