// Small answers about documents and findings that the detection and export handlers share.
import { extname } from 'node:path';
import { resolveInputDocumentKind } from '#main/engine/routing/material-route.ts';
import type { MatchDocumentKind } from '#main/entities/matches/match-integrity.ts';
import { isFullNameOfAlias } from '#main/office/pseudonyms/org-alias.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from './coded-error.ts';

/** A picture taller than this is a scroll of pages. */
const MAX_SINGLE_PAGE_HEIGHT = 4_000;
const SCROLLED_PAGE_HEIGHT = 2_920;

const OTHER_IMAGES = new Set(['.gif', '.bmp', '.webp']);
const CODE_BEFORE_TEXT = /^([A-Z][A-Z0-9_]{2,63}):/;

const MODE_USES_PSEUDONYMS: ReadonlyMap<unknown, boolean> = new Map([
  ['default_star', false],
  ['full_star', false],
  ['default_pseudonym', true],
  ['custom_pseudonym', true],
  ['selective_pseudonym', false],
]);

export async function estimateImagePages(bytes: Uint8Array): Promise<number> {
  try {
    const { default: sharp } = await import('sharp');
    const { width = 0, height = 0 } = await sharp(bytes).metadata();
    return width > 0 && height > MAX_SINGLE_PAGE_HEIGHT ? Math.ceil(height / SCROLLED_PAGE_HEIGHT) : 1;
  } catch {
    return 1;
  }
}

/** How the places of findings in a file are checked. */
export function integrityDocumentKind(fileName: string): MatchDocumentKind {
  const kind = resolveInputDocumentKind(fileName);
  if (kind === 'docx' || kind === 'pdf' || kind === 'image') return kind;
  return OTHER_IMAGES.has(extname(fileName).toLowerCase()) ? 'image' : 'other';
}

/** Whether a text in the document is the name itself or a short form that the document defines for it. */
export function restoreBasisOf({ meta }: Pick<PIIMatch, 'meta'>, text: string): 'definedAlias' | 'original' {
  const fullName = meta?.fullName?.trim();
  return fullName && isFullNameOfAlias(text, fullName) ? 'definedAlias' : 'original';
}

/** 20260731_0905, local time. */
export function compactTimestamp(time = new Date()): string {
  const date = [time.getFullYear(), time.getMonth() + 1, time.getDate()];
  const clock = [time.getHours(), time.getMinutes()];
  return [date, clock].map((parts) => parts.map((part) => String(part).padStart(2, '0')).join('')).join('_');
}

export function applyFailureCode(error: unknown): string {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  if (typeof code === 'string' && code) return code;
  return CODE_BEFORE_TEXT.exec(typeof message === 'string' ? message : '')?.[1] ?? 'APPLY_EXCEPTION';
}

/** The logs name a failure by the same code as its answer. */
export const applyFailureReasonCode = applyFailureCode;

export function exportModeUsesPseudonyms(mode: unknown, fallback: boolean): boolean {
  return MODE_USES_PSEUDONYMS.get(mode) ?? fallback;
}

/** Pseudonym tables are stored encrypted, so there must be a password first. */
export async function requireKeyHierarchyConfigured(keyHierarchy: {
  status(): { configured: boolean } | Promise<{ configured: boolean }>;
}): Promise<void> {
  if ((await keyHierarchy.status()).configured) return;
  throw codedError('KEY_HIERARCHY_NOT_CONFIGURED', '请先设置加密密码，再导出假名文档');
}
