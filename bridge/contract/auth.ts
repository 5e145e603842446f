export interface KeyHierarchyStatus {
  initialized: boolean;
  configured: boolean;
  unlocked: boolean;
  cmkId?: string;
  unlockExpiresAt?: string;
}

export interface AuthStatus extends KeyHierarchyStatus {
  legacyPasswordPresent: boolean;
  needsLegacyMigration: boolean;
}

export type HasPasswordAnswer =
  | (AuthStatus & {
      hasPassword: boolean;
      /** Nothing can be stored before the password is entered: on a new computer, with a new or a locked keyring. */
      needsUnlock: boolean;
      /** For want of a keyring this device's key lies, or is going to lie, in a file. That protects less. */
      weakSecretStorage: boolean;
      /** Without it, what is encrypted opens on no other computer. */
      dataFolder: string;
      /** A forgotten password can be, once this installation knows a recovery key. */
      isResettable: boolean;
    })
  | { hasPassword: false; error: string };

interface PasswordChange {
  currentPassword: string;
  nextPassword: string;
}

export interface AuthFailure {
  success: false;
  code?: string;
  error: string;
}

export type AuthAnswer = { success: true } | AuthFailure;

/** The token is good for one protected request of the page that got it. */
type AuthTokenAnswer = { success: true; authToken: string } | AuthFailure;

export type SessionTokenAnswer =
  { success: true; authToken: string } | { success: false; error_type: 'AUTH_REQUIRED' };

export interface AuthRequests {
  'auth:set-password'(password: string): AuthAnswer;
  'auth:has-password'(): HasPasswordAnswer;
  'auth:verify-password'(password: string): AuthTokenAnswer;
  'auth:restore-session-token'(): SessionTokenAnswer;
  'auth:check-password'(password: string): AuthAnswer;
  'auth:migrate-legacy-password'(request: PasswordChange): AuthTokenAnswer;
  'auth:change-password'(request: PasswordChange): AuthAnswer;
  'auth:lock'(): { success: true };
}
