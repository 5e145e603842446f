import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const MODEL_SOURCES: ReadonlySet<FindingSource | undefined> = new Set(['ner_direct', 'general_ner_high']);

/** Whether the name model found it: it knows where names stand, but often not where they end. */
export function isModelMatch({ meta }: PIIMatch): boolean {
  return MODEL_SOURCES.has(meta?.source);
}
