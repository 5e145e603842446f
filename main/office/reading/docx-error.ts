import { CodedError } from '#shared/errors.ts';

export type DocxErrorCode =
  | 'INVALID_PACKAGE'
  | 'ENCRYPTED'
  | 'LEGACY_WORD'
  | 'MAIN_PART_MISSING'
  | 'BODY_MISSING'
  | 'TEXT_EMPTY'
  | 'TEXT_TOO_LONG';

/** Why a Word file can't be read, in words for its user. */
export class DocxCompatibilityError extends CodedError<DocxErrorCode> {
  override readonly name = 'DocxCompatibilityError';
}
