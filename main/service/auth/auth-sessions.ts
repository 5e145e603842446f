import { randomUUID } from 'node:crypto';

const TOKEN_LIFE_MS = 15 * 60_000;

/** Which pages have proved the password, and the one-shot tokens with which they show it. */
export class AuthSessions {
  readonly #verifiedPages = new Set<number>();
  readonly #tokens = new Map<string, { pageId: number; expiresAt: number }>();

  markWindowVerified(pageId: number): void {
    this.#verifiedPages.add(pageId);
  }

  isWindowVerified(pageId: number): boolean {
    return this.#verifiedPages.has(pageId);
  }

  issueAuthSessionToken(pageId: number): string {
    const now = Date.now();
    for (const [token, { expiresAt }] of this.#tokens) if (expiresAt <= now) this.#tokens.delete(token);
    const token = randomUUID();
    this.#tokens.set(token, { pageId, expiresAt: now + TOKEN_LIFE_MS });
    return token;
  }

  /** Spends the token, whatever the answer. */
  consumeAuthSessionToken(pageId: number, token: unknown): boolean {
    if (typeof token !== 'string') return false;
    const issued = this.#tokens.get(token);
    this.#tokens.delete(token);
    return issued?.pageId === pageId && issued.expiresAt > Date.now();
  }

  revokeWindowSessionTokens(pageId: number): void {
    this.#verifiedPages.delete(pageId);
    for (const [token, issued] of this.#tokens) if (issued.pageId === pageId) this.#tokens.delete(token);
  }

  clearAllSessionTokens(): void {
    this.#verifiedPages.clear();
    this.#tokens.clear();
  }
}
