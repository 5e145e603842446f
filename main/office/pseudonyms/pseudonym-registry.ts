// For callers outside the application. What `exportToJSON` answers holds the originals in the clear: whoever has it can undo
// the pseudonyms without a password. The application keeps them in protected tables instead.

import type { PseudonymToken } from '#shared/entities/pseudonym-token.ts';
import { longestEntityRestoreText } from '#shared/entities/restore-text.ts';
import { messageOf } from '#shared/errors.ts';

/** One place where a token stands for its entity. */
export interface PseudonymOccurrence {
  start: number;
  end: number;
  pageNumber?: number;
  sourceFile?: string;
  structureLocator?: string;
  planVersion?: string;
}

export interface PseudonymEntry {
  entityType: string;
  /** The identity text of the entity. */
  normalized: string;
  pseudonym: PseudonymToken;
  createdAt: number;
  occurrences: number;
  positions?: PseudonymOccurrence[];
}

export interface PseudonymStats {
  totalMappings: number;
  byType: Record<string, number>;
}

const MAPPING_VERSION = '0.5';

/** Which token each entity of a run received. The first token of an entity stays. */
export class PseudonymMappingRegistry {
  readonly #entries = new Map<string, PseudonymEntry>();

  get(type: string, identity: string): PseudonymToken | undefined {
    return this.getMapping(type, identity)?.pseudonym;
  }

  has(type: string, identity: string): boolean {
    return this.#entries.has(keyOf(type, identity));
  }

  getMapping(type: string, identity: string): PseudonymEntry | undefined {
    return this.#entries.get(keyOf(type, identity));
  }

  set(type: string, identity: string, token: PseudonymToken, occurrence?: PseudonymOccurrence): void {
    const key = keyOf(type, identity);
    let entry = this.#entries.get(key);
    if (entry) {
      entry.occurrences++;
    } else {
      const createdAt = Date.now();
      entry = { entityType: type, normalized: identity, pseudonym: token, createdAt, occurrences: 1 };
      this.#entries.set(key, entry);
    }
    if (!occurrence) return;
    entry.positions ??= [];
    entry.positions.push(occurrence);
  }

  getAll(): PseudonymEntry[] {
    return [...this.#entries.values()];
  }

  getStats(): PseudonymStats {
    const byType: Record<string, number> = {};
    for (const { entityType } of this.#entries.values()) byType[entityType] = (byType[entityType] ?? 0) + 1;
    return { totalMappings: this.#entries.size, byType };
  }

  clear(): void {
    this.#entries.clear();
  }

  /** Every original beside its token, readable by anyone: the form of old mapping files, which are still taken in. */
  exportToJSON(sourceFile?: string): string {
    const entries = this.getAll();
    const content = {
      _meta: {
        version: MAPPING_VERSION,
        createdAt: new Date().toISOString(),
        sourceFile,
        ...this.getStats(),
      },
      mappings: mappingsOf(entries),
      details: entries.sort((a, b) => a.entityType.localeCompare(b.entityType) || a.createdAt - b.createdAt),
    };
    return JSON.stringify(content, null, 2);
  }

  importFromJSON(text: string): void {
    try {
      const entries = entriesOf(JSON.parse(text));
      this.#entries.clear();
      for (const entry of entries) this.#entries.set(keyOf(entry.entityType, entry.normalized), { ...entry });
    } catch (error) {
      const reason = messageOf(error);
      throw new Error(`Failed to import mappings: ${reason}`, { cause: error });
    }
  }
}

function keyOf(type: string, identity: string): string {
  return `${type}:${identity}`;
}

function mappingsOf(entries: readonly PseudonymEntry[]): Record<string, unknown> {
  const byToken = new Map<PseudonymToken, PseudonymEntry[]>();
  for (const entry of entries) {
    const sharing = byToken.get(entry.pseudonym);
    if (sharing) sharing.push(entry);
    else byToken.set(entry.pseudonym, [entry]);
  }
  const mappings: Record<string, unknown> = {};
  for (const [token, sharing] of byToken) {
    const texts = sharing.map(({ normalized }) => normalized);
    mappings[token] = texts.length === 1 ? texts[0] : longestEntityRestoreText(texts);
    const positions = sharing.flatMap((entry) => entry.positions ?? []);
    if (positions.length === 0) continue;
    const occurrences = sharing.reduce((sum, entry) => sum + entry.occurrences, 0);
    mappings[`${token}::occurrences`] = { occurrences, positions };
  }
  return mappings;
}

/** Old files are a record with details; the oldest are the bare list. */
function entriesOf(content: unknown): PseudonymEntry[] {
  if (Array.isArray(content)) return content;
  const { _meta, details } = (content ?? {}) as { _meta?: unknown; details?: unknown };
  if (_meta && Array.isArray(details)) return details;
  throw new Error('Unrecognized mapping format');
}
