// The forms that requests and recovery files have in common.
import { textOf } from '#shared/unknown-values.ts';
import { recoveryError } from './recovery-error.ts';

/** The clocks of the user and of support never agree exactly. */
const CLOCK_TOLERANCE_MS = 60_000;

/** "3b241101-e2bb-4255-8caf-4136c566a962" */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
/** The same, with any digits and the hyphens anywhere. */
const LOOSE_ID = /^[0-9a-f-]{36}$/i;
const SHA256_HEX = /^[0-9a-f]{64}$/i;

export function isLooseId(value: unknown): boolean {
  return LOOSE_ID.test(textOf(value));
}

export function isSha256Hex(value: unknown): boolean {
  return SHA256_HEX.test(textOf(value));
}

export function checkUuid(value: unknown, name: string): void {
  if (!UUID.test(textOf(value))) throw recoveryError('TOKEN_INVALID', `${name} 格式无效`);
}

/** Null unless the text is the one unpadded spelling of that many bytes. */
export function decodeBase64Url(value: unknown, length: number): Buffer | null {
  const bytes = Buffer.from(textOf(value), 'base64url');
  return bytes.length === length && bytes.toString('base64url') === value ? bytes : null;
}

/** A time that doesn't parse fails every comparison. */
export function isRunningPeriod(from: unknown, until: unknown, longestMs: number, now: number): boolean {
  const start = Date.parse(textOf(from));
  const end = Date.parse(textOf(until));
  return end > start && end - start <= longestMs && start <= now + CLOCK_TOLERANCE_MS && end > now;
}
