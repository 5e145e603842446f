import { CodedError } from '#shared/errors.ts';

export type ProtectedDocumentCode =
  'DOCUMENT_PASSWORD_INVALID' | 'DOCUMENT_ENCRYPTION_UNSUPPORTED' | 'DOCUMENT_UNLOCK_FAILED';

/** Bounds what a small locked file may unfold to. */
export const UNLOCKED_DOCUMENT_MAX_BYTES = 250 * 1024 * 1024;

/** A document with a password that can't be opened; the text is for the user. */
export class ProtectedDocumentError extends CodedError<ProtectedDocumentCode> {
  override readonly name = 'ProtectedDocumentError';
}
