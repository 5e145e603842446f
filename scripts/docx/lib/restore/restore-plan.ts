import type { WrittenForm } from '#main/office/pseudonyms/original-queues.ts';
import { type Fields, isRecord, textOf } from '#shared/unknown-values.ts';

/** Everything by token. */
export interface RestorePlan {
  fallback: Map<string, string>;
  /** The originals of its places in reading order. */
  queues: Map<string, string[]>;
  types: Map<string, string>;
  /** Where a token stood for which of its originals. */
  forms: Map<string, WrittenForm[]>;
  /** How often one that may be a word left. */
  wordCounts: Record<string, number>;
}

const recordsIn = (list: unknown): Fields[] => (Array.isArray(list) ? list.filter(isRecord) : []);
const entriesOf = (record: unknown): [string, unknown][] => (isRecord(record) ? Object.entries(record) : []);

/** Takes today's mappings, and the two forms that the first versions wrote. */
export function readRestorePlan(mapping: unknown): RestorePlan {
  const plan: RestorePlan = {
    fallback: new Map(),
    queues: new Map(),
    types: new Map(),
    forms: new Map(),
    wordCounts: {},
  };
  if (isRecord(mapping) && isRecord(mapping.mappings)) {
    readTable(mapping, plan);
    for (const [token, count] of entriesOf(mapping.wordCounts)) plan.wordCounts[token] = Number(count);
    return plan;
  }
  const details = isRecord(mapping) ? mapping.details : mapping;
  if (!Array.isArray(details)) throw new Error('无法识别的映射表格式，请使用Tavrin v0.5 生成的映射文件');
  for (const { pseudonym, normalized, entityType } of recordsIn(details)) {
    noteText(plan.fallback, pseudonym, normalized);
    noteText(plan.types, pseudonym, entityType);
  }
  return plan;
}

/** The first text that is given for a token holds. */
function noteText(texts: Map<string, string>, token: unknown, text: unknown): void {
  if (textOf(token) && textOf(text) && !texts.has(textOf(token))) texts.set(textOf(token), textOf(text));
}

function readTable(table: Fields, { fallback, queues, types, forms }: RestorePlan): void {
  for (const [token, original] of entriesOf(table.mappings)) noteText(fallback, token, original);
  for (const [token, entity] of entriesOf(table.entityMap)) {
    if (isRecord(entity)) noteText(types, token, entity.entityType);
  }
  for (const { pseudonym, entityType } of recordsIn(table.details)) noteText(types, pseudonym, entityType);

  const strategy = isRecord(table._meta) ? table._meta.restoreStrategy : undefined;
  if (strategy === 'entity-per-occurrence-v4') {
    for (const [token, list] of entriesOf(table.occurrenceQueues)) {
      if (token && Array.isArray(list) && list.length > 0 && list.every(textOf)) queues.set(token, list);
    }
    for (const [token, list] of entriesOf(table.writtenForms)) {
      const own = recordsIn(list).filter(({ original }) => textOf(original));
      const formOf = ({ original, before, after }: Fields): WrittenForm => ({
        original: textOf(original),
        before: textOf(before),
        after: textOf(after),
      });
      forms.set(token, own.map(formOf));
    }
    return;
  }
  for (const occurrence of recordsIn(table.occurrences)) {
    const token = textOf(occurrence.token);
    const original = textOf(occurrence.original);
    if (!token || !original) continue;
    const queue = queues.get(token) ?? [];
    queue.push((strategy === 'token-canonical' && fallback.get(token)) || original);
    queues.set(token, queue);
    noteText(types, token, occurrence.entityType);
  }
}
