// What one run of recognition knows across its chunks: a name that one cell proves is marked in all the others.
import { randomUUID } from 'node:crypto';
import { identityNumbersToHide } from '#main/engine/finishing/match-masks.ts';
import {
  completeDocumentEntityOccurrences,
  registerDocumentEntitySeeds,
} from '#main/entities/document-occurrences.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { starsFor } from '#shared/entities/type-masks.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { inTenThousands, TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { CORRECTION_SOURCE, RULE_SET_SOURCE } from '#shared/user-rules/forced-finding.ts';
import { recognitionLimit } from '../table-limits.ts';
import { ColumnNames } from './columns/column-names.ts';
import { collectTableFieldEvidence } from './field-evidence.ts';
import { type ModelInput, TableFieldMemo } from './field-memo.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { applyRulesPerCell, reconcileChunkMatches, type UserRuleContext } from './reconcile.ts';
import { RepeatedNames } from './repeated-names.ts';
import { OrganisationIndex, SeedPresenceIndex } from './seed-presence.ts';

const TOO_MANY_MARKS = `敏感标记超过 ${inTenThousands(TABLE_LIMITS.marks)}处，请按文件拆分审查；已完成范围和人工修改可保存`;

const RULE_SOURCES = [RULE_SET_SOURCE, CORRECTION_SOURCE];

const placeOf = ({ type, position }: PIIMatch) => `${type}:${position.start}:${position.end}`;

/**
 * What a rule only confirms stays a finding of the engine: the other documents of a batch teach the name of half a
 * column, and without it nothing would tell what the rest of the column holds.
 */
function withOwnRecords(ruled: PIIMatch[], found: readonly PIIMatch[]): PIIMatch[] {
  const isByRule = ({ meta }: PIIMatch) => isOneOf(meta?.source, RULE_SOURCES);
  if (!ruled.some(isByRule)) return ruled;
  const own = new Map(found.map((match) => [placeOf(match), match]));
  return ruled.map((match) => (isByRule(match) && own.get(placeOf(match))) || match);
}

export class RunFindings {
  readonly #memo = new TableFieldMemo();
  readonly #seeds = new SeedPresenceIndex();
  readonly #names = new RepeatedNames();
  readonly #columns = new ColumnNames();
  readonly #organisations = new OrganisationIndex();
  readonly #ids = new Map<string, string>();
  readonly #types: ReadonlySet<string>;
  readonly #rules: UserRuleContext;

  constructor(enabledTypes: ReadonlySet<string>, rules: UserRuleContext) {
    this.#types = enabledTypes;
    this.#rules = rules;
  }

  get entityCount(): number {
    return this.#ids.size;
  }

  /** What the engine has to read of a chunk. */
  prepare(chunk: RecognitionChunk): ModelInput {
    return this.#memo.prepare(chunk, this.#types, (span) => this.#columns.provenIn(span, chunk));
  }

  /** The chunk's own findings, from what the engine or a checkpoint says. */
  settle(chunk: RecognitionChunk, found: readonly PIIMatch[]): PIIMatch[] {
    const reconciled = reconcileChunkMatches(
      chunk,
      [...found, ...collectTableFieldEvidence(chunk)],
      this.#types,
    );
    this.#memo.learn(chunk, reconciled);
    return withOwnRecords(this.#underUserRules(chunk, reconciled), reconciled);
  }

  /** Also teaches the run the chunk's organisations. */
  withOrganisations(chunk: RecognitionChunk, findings: PIIMatch[], index: number): PIIMatch[] {
    if (!this.#types.has('org_name')) return findings;
    return this.#organisations.supplement(chunk.text, findings, index + 1);
  }

  /** With the other places of all that the run has found so far. A finding keeps its id throughout the run. */
  toTableEntities(chunk: RecognitionChunk, findings: PIIMatch[]): TableEntity[] {
    // The user's rules find their texts in every cell by themselves, and here they would keep off the names within those.
    const found = findings.filter(({ meta }) => !isOneOf(meta?.source, RULE_SOURCES));
    registerDocumentEntitySeeds(found, this.#seeds);
    const completed = completeDocumentEntityOccurrences(chunk.text, found, {
      registry: this.#seeds.present(chunk.text),
      canPropagateSpan: (start, end) => spanAround(chunk.spans, { start, end }) !== undefined,
    });
    this.#names.learn(found);
    const names = this.#names.placesIn(chunk, completed);
    const all = this.#columns.settled(chunk, [...completed, ...names]);
    const entities = new Map<string, TableEntity>();
    const ruled = this.#underUserRules(chunk, all);
    const hidden = identityNumbersToHide(ruled, chunk.text);
    let masked = 0;
    for (const match of ruled) {
      const { type, original: text, position } = match;
      const selected = position.end > masked;
      masked = Math.max(masked, position.end);
      const span = spanAround(chunk.spans, position) as RecognitionSpan;
      const { cellRef, target, shown = '', written } = span;
      const [start, end] = [position.start - span.start, position.end - span.start];
      const isWholeDate = span.isDate && start === 0 && end === span.value.length;
      const key = [chunk.sheetId, cellRef, target, start, end, type].join(':');
      // Two strings of one formula can have a finding each at the same offsets.
      const id = this.#idOf(target === 'formula' ? `${key}:${text}` : key);
      entities.set(id, {
        id,
        sheetId: chunk.sheetId,
        cellRef,
        target,
        type,
        text: isWholeDate ? shown : (written?.slice(start, end) ?? text),
        start,
        end,
        replacement: '',
        ...(hidden.has(match) && { masked: starsFor(text) }),
        action: 'pseudonym',
        deleted: false,
        selected,
        manual: false,
      });
    }
    return [...entities.values()];
  }

  #underUserRules(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    return reconcileChunkMatches(chunk, applyRulesPerCell(chunk, findings, this.#rules), this.#types);
  }

  #idOf(key: string): string {
    const known = this.#ids.get(key);
    if (known) return known;
    if (this.#ids.size >= TABLE_LIMITS.marks) recognitionLimit('TABLE_MARK_LIMIT', TOO_MANY_MARKS);
    const id = randomUUID();
    this.#ids.set(key, id);
    return id;
  }
}
