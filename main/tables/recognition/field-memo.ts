// Columns repeat themselves. What a run has settled once, or what a rule settles, is kept from the model.
import { mayHoldName } from '#main/engine/ner/ner-direct.ts';
import { registerDocumentEntitySeeds } from '#main/entities/document-occurrences.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { isProvenAlone, shifted } from './field-evidence.ts';
import { TABLE_FIELD_ENTITY_TYPES } from './header-fields.ts';
import { partsInSpans, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { type RecognitionSpan, SPAN_SEPARATOR } from './recognition-text.ts';

const LEARNED_CONFIDENCE = 0.9;
/**
 * 仓储部 and 已结清: so often read beside other cells, and each time the same was found in them, or nothing. A name that the model
 * mostly overlooks needs many chances, and a table for which this matters has thousands of chunks.
 */
const SETTLED_AFTER = 20;
const MOST_VALUES = 50_000;
/** The model reads a cell best among the others of its row. Only a long table has so many chunks, and is read in extracts then. */
export const WHOLE_CHUNKS = 50;
const NAME_TYPES = ['name_cn', 'org_name'];

export interface ModelInput {
  text: string;
  reusedCells: number;
  ruleCells: number;
  /** From the model's findings in `text` to all findings in the chunk. */
  map(findings: PIIMatch[]): PIIMatch[];
}

interface Reading {
  /** How many chunks had the value, with the same findings each time. */
  count: number;
  /** At their offsets in the value. */
  found: readonly PIIMatch[];
}

const areSame = (a: readonly PIIMatch[], b: readonly PIIMatch[]): boolean =>
  a.length === b.length &&
  a.every(({ type, position }, at) => {
    const other = b[at];
    return (
      type === other.type && position.start === other.position.start && position.end === other.position.end
    );
  });

/** What the engine has found in each value. */
class ReadValues {
  #readings = new Map<string, Reading>();

  settled(key: string): readonly PIIMatch[] | undefined {
    const reading = this.#readings.get(key);
    return reading && reading.count >= SETTLED_AFTER ? reading.found : undefined;
  }

  settle(key: string, found: readonly PIIMatch[]): void {
    this.#readings.set(key, { count: SETTLED_AFTER, found });
  }

  /** Of one chunk, which may have a value several times. */
  learn(values: readonly { key: string; found: readonly PIIMatch[] }[]): void {
    const counted = new Set<string>();
    for (const { key, found } of values) {
      const { count, found: before } = this.#readings.get(key) ?? { count: 0, found };
      const more = counted.has(key) ? 0 : 1;
      counted.add(key);
      this.#readings.set(key, {
        count: areSame(before, found) ? count + more : Number.NEGATIVE_INFINITY,
        found,
      });
    }
    if (this.#readings.size <= MOST_VALUES) return;
    // What has come only once, as the number of an order, won't come again.
    this.#readings = new Map([...this.#readings].filter(([, { count }]) => count !== 1));
    if (this.#readings.size > MOST_VALUES) this.#readings.clear();
  }
}

const keyOf = ({ target, field, value }: RecognitionSpan) => `${target}\0${field}\0${value}`;

export class TableFieldMemo {
  readonly #values = new ReadValues();
  #chunks = 0;

  prepare(
    chunk: RecognitionChunk,
    enabledTypes: ReadonlySet<string>,
    provenInColumn: (span: RecognitionSpan) => PIIMatch | undefined,
  ): ModelInput {
    const settled: PIIMatch[] = [];
    const due: RecognitionSpan[] = [];
    let reusedCells = 0;
    const isExtract = ++this.#chunks > WHOLE_CHUNKS;
    const readsSums = !isExtract && enabledTypes.has('contract_amount');
    for (const span of chunk.spans) {
      if (!(readsSums && span.field === '金额') && isProvenAlone(span, enabledTypes)) continue;
      const known = this.#values.settled(keyOf(span));
      const proven = known || !isExtract ? undefined : provenInColumn(span);
      if (known) reusedCells += 1;
      if (known) settled.push(...known.map((match) => shifted(match, span.start)));
      else if (proven) settled.push(proven);
      else due.push(span);
    }
    const lineOf = ({ contextStart, end }: RecognitionSpan) => chunk.text.slice(contextStart, end);
    // The model leaves out a stretch of numbers and codes, which the rules have to read.
    const withWords = isExtract ? due.filter((span) => mayHoldName(lineOf(span))) : [];
    const sent: { start: number; end: number; offset: number; key: string }[] = [];
    let text = '';
    for (const span of new Set([...withWords, ...due])) {
      const offset = span.contextStart - text.length;
      sent.push({ start: span.start - offset, end: span.end - offset, offset, key: keyOf(span) });
      text += lineOf(span) + SPAN_SEPARATOR;
    }
    const map = (findings: PIIMatch[]) => {
      const parts = findings.flatMap((match) => (match.position ? partsInSpans(match, text, sent) : []));
      const bySpan = groupBy(parts, ({ span }) => span);
      const foundIn = (span: (typeof sent)[number]) =>
        (bySpan.get(span) ?? []).map(({ match }) => shifted(match, -span.start));
      this.#values.learn(sent.map((span) => ({ key: span.key, found: foundIn(span) })));
      return [...settled, ...parts.map(({ match, span }) => shifted(match, span.offset))];
    };
    return { text, reusedCells, ruleCells: chunk.spans.length - due.length - reusedCells, map };
  }

  /** Keeps the confident names that fill a whole cell of a column of names. */
  learn(chunk: RecognitionChunk, findings: readonly PIIMatch[]): void {
    const names = findings.filter(
      ({ type, confidence }) => NAME_TYPES.includes(type) && confidence >= LEARNED_CONFIDENCE,
    );
    const seeds = new Map<string, PIIMatch>();
    registerDocumentEntitySeeds(names, seeds);
    const accepted = new Set([...seeds.values()].map(({ type, original }) => `${type}\0${original}`));
    if (accepted.size === 0) return;
    const bySpan = groupBy(findings, ({ position }) => spanAround(chunk.spans, position));
    for (const match of names) {
      const span = spanAround(chunk.spans, match.position);
      const fillsItsField =
        span?.target === 'value' &&
        span.value === match.original &&
        TABLE_FIELD_ENTITY_TYPES.get(span.field) === match.type;
      if (fillsItsField && accepted.has(`${match.type}\0${match.original}`)) {
        const own = bySpan.get(span) ?? [];
        this.#values.settle(
          keyOf(span),
          own.map((one) => shifted(one, -span.start)),
        );
      }
    }
  }
}
