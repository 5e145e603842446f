// Columns repeat themselves. What a run has settled once, or what a rule settles, is kept from the model.
import { registerDocumentEntitySeeds } from '#main/entities/document-occurrences.ts';
import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { asFieldEvidence, isIdentityNumberAlone, shifted } from './field-evidence.ts';
import { TABLE_FIELD_ENTITY_TYPES, TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { partsInSpans, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { LONG_NUMBER, type RecognitionSpan, SPAN_SEPARATOR } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const KNOWN_BYTES = 4_194_304;
const STRUCTURED_BYTES = 1_048_576;
const LEARNED_CONFIDENCE = 0.9;
/**
 * 仓储部 and 已结清: so often read beside other cells, and nothing found in them. A name that the model mostly overlooks needs
 * many chances, and a table for which this matters has thousands of chunks.
 */
const QUIET_AFTER = 20;
const QUIET_VALUES = 50_000;
const MOBILE = /^1[3-9]\d{9}$/;
const NAME_TYPES = ['name_cn', 'org_name'];

export interface ModelInput {
  text: string;
  reusedCells: number;
  ruleCells: number;
  /** From the model's findings in `text` to all findings in the chunk. */
  map(findings: PIIMatch[]): PIIMatch[];
}

/** Stops remembering when its budget is spent. */
class BudgetMap<Value> {
  readonly #values = new Map<string, Value>();
  #left: number;

  constructor(bytes: number) {
    this.#left = bytes;
  }

  get(key: string): Value | undefined {
    return this.#values.get(key);
  }

  add(key: string, value: Value): void {
    const cost = 2 * key.length + 256;
    if (cost > this.#left || this.#values.has(key)) return;
    this.#left -= cost;
    this.#values.set(key, value);
  }
}

/** How many chunks had each value with nothing to mask in it. */
class QuietValues {
  #readings = new Map<string, number>();

  has(key: string): boolean {
    return (this.#readings.get(key) ?? 0) >= QUIET_AFTER;
  }

  learn(quiet: ReadonlySet<string>, telling: ReadonlySet<string>): void {
    for (const key of telling) this.#readings.set(key, Number.NEGATIVE_INFINITY);
    for (const key of quiet)
      if (!telling.has(key)) this.#readings.set(key, (this.#readings.get(key) ?? 0) + 1);
    if (this.#readings.size <= QUIET_VALUES) return;
    // What has come only once, as the number of an order, won't come again.
    this.#readings = new Map([...this.#readings].filter(([, count]) => count > 1));
    if (this.#readings.size > QUIET_VALUES) this.#readings.clear();
  }
}

const keyOf = ({ target, field, value }: RecognitionSpan) => `${target}\0${field}\0${value}`;

function wholeValue(match: PIIMatch, { value, start, end }: RecognitionSpan): PIIMatch {
  return { ...match, original: value, position: { start, end }, meta: { ...match.meta } };
}

export class TableFieldMemo {
  /** With what lies within the name, at its offsets in the value. */
  readonly #known = new BudgetMap<PIIMatch[]>(KNOWN_BYTES);
  readonly #structured = new BudgetMap<PIIMatch | null>(STRUCTURED_BYTES);
  readonly #quiet = new QuietValues();

  prepare(chunk: RecognitionChunk, enabledTypes: ReadonlySet<string>): ModelInput {
    const settled: PIIMatch[] = [];
    const sent: { start: number; end: number; offset: number; key: string }[] = [];
    let text = '';
    let reusedCells = 0;
    for (const span of chunk.spans) {
      const isAmount =
        span.target === 'value' &&
        span.field === '金额' &&
        TABLE_NUMERIC_TEXT_PATTERN.test(span.value) &&
        !LONG_NUMBER.test(span.value);
      if (isAmount && !enabledTypes.has('contract_amount')) continue;
      // The run finds it without the engine: see `collectTableFieldEvidence`.
      if (enabledTypes.has('id_card') && isIdentityNumberAlone(span)) continue;
      const key = keyOf(span);
      if (this.#quiet.has(key)) {
        reusedCells += 1;
        continue;
      }
      const known = this.#known.get(key);
      if (known) {
        reusedCells += 1;
        settled.push(...known.map((match) => shifted(match, span.start)));
        continue;
      }
      const found = this.#byRule(chunk, span, enabledTypes);
      if (found) {
        settled.push(wholeValue(found, span));
        continue;
      }
      const offset = span.contextStart - text.length;
      sent.push({ start: span.start - offset, end: span.end - offset, offset, key });
      text += chunk.text.slice(span.contextStart, span.end) + SPAN_SEPARATOR;
    }
    const counts = { reusedCells, ruleCells: chunk.spans.length - sent.length - reusedCells };
    const isWhole = sent.length === chunk.spans.length;
    const map = (findings: PIIMatch[]) => {
      const parts = findings.flatMap((match) => (match.position ? partsInSpans(match, text, sent) : []));
      this.#quiet.learn(new Set(sent.map(({ key }) => key)), new Set(parts.map(({ span }) => span.key)));
      if (isWhole) return findings;
      return [...settled, ...parts.map(({ match, span }) => shifted(match, span.offset))];
    };
    return { ...counts, text: isWhole ? chunk.text : text, map };
  }

  #byRule(
    chunk: RecognitionChunk,
    span: RecognitionSpan,
    enabledTypes: ReadonlySet<string>,
  ): PIIMatch | null {
    const type = TABLE_FIELD_ENTITY_TYPES.get(span.field);
    if (span.target !== 'value' || !type || NAME_TYPES.includes(type) || !enabledTypes.has(type)) return null;
    // Most of a long list, and each would take as long as a sentence.
    if (type === 'phone' && MOBILE.test(span.value)) return tableMatch(type, span.value, span);
    const line = chunk.text.slice(span.contextStart, span.end);
    const key = `${type}\0${line}`;
    const remembered = this.#structured.get(key);
    if (remembered !== undefined) return remembered;
    const match = detectStructuredPiiMatches(line).find(
      ({ type: found, original, position }) =>
        normalizeEntityType(found) === type && original === span.value && position.end === line.length,
    );
    const evidence = match ? asFieldEvidence(match) : null;
    this.#structured.add(key, evidence);
    return evidence;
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
        this.#known.add(
          keyOf(span),
          own.map((one) => shifted(one, -span.start)),
        );
      }
    }
  }
}
