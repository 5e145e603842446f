import { CodedError } from '#shared/errors.ts';
import type { AiCollabErrorCode } from './error-codes.ts';

/** A refusal with a code for the assistant and a text that tells the user, or the assistant, what to do next. */
export class AiCollabError extends CodedError<AiCollabErrorCode> {
  override readonly name = 'AiCollabError';
}
