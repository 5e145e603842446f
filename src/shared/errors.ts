import { isObject } from './unknown-values.ts';

/** A failure that callers tell apart by its code; the message is for the user. */
export class CodedError<Code extends string = string> extends Error {
  readonly code: Code;

  constructor(code: Code, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** The details, `cause` among them, become properties of the error. */
export function codedError<Details extends object = object>(
  code: string,
  message: string,
  details?: Details & { cause?: unknown },
): CodedError & Details {
  return Object.assign(new CodedError(code, message), details);
}

/** What was thrown, as a text. A fallback stands in for an empty message and for whatever is no error. */
export function messageOf(error: unknown, fallback?: string): string {
  if (error instanceof Error) return error.message || (fallback ?? '');
  return fallback ?? String(error);
}

/** The code of one of our errors or of a system error, such as `ENOENT`. */
export function codeOf(error: unknown): string | undefined {
  return isObject(error) && typeof error.code === 'string' ? error.code : undefined;
}
