// Texts of no known kind. Labelled fields count, and of the name model, where there is one, the most certain findings.

import { detectAmounts } from '#main/engine/amounts/contract-amounts.ts';
import { namesSomething } from '#main/engine/names/bounds/model-spans.ts';
import { namesInTextWork } from '#main/engine/names/reading.ts';
import { getNerService } from '#main/engine/ner/ner-service.ts';
import type { NerClient, NerSpan } from '#main/engine/ner/protocol.ts';
import { inTurns, type StrategyContext } from '#main/engine/strategies/base-strategy.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { isValidPersonName } from '#main/engine/validators/person-name.ts';
import { structuredPiiWork } from '#main/entities/formatting-scan.ts';
import { isValidOrgName } from '#main/entities/organisations/org-name-validation.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { GUESSED_NAMES } from '../guesses/guessed-names.ts';
import { RuleStrategy } from './rule-strategy.ts';

const READY_WITHIN_MS = 3000;
const FIELD_CONFIDENCE = 0.96;
const LEAST_SCORES = { name_cn: 0.88, org_name: 0.9, address: 0.92 } as const;
const SHORTEST_ADDRESS = 5;

/** 联系人：张三先生 */
const EXPLICIT_NAME_FIELD_PATTERN =
  /(?:姓名|联系人|联络人|法定代表人|负责人|经办人|收件人|受送达人|送达人|收货人|开户人|户名|签字人|签署人)[：:]\s*([\u4e00-\u9fa5·]{2,4}?)(?=律师|先生|女士|经理|主任|同志|教授|医生|法官|检察官|$|[\s，,。；;、）)])/g;

/** 工作单位：某某有限公司 */
const EXPLICIT_ORG_FIELD_PATTERN =
  /(?:单位名称|公司名称|机构名称|工作单位|任职单位|用人单位|所属单位|发文机关)[：:]\s*([\u4e00-\u9fa5A-Za-z0-9（）()·]{3,50})(?=$|[\s，,。；;])/g;

export class GeneralRules extends RuleStrategy {
  override readonly name = 'GeneralRules';
  private readonly client = startModel();

  override async processAsync(text: string, context: StrategyContext = {}): Promise<PIIMatch[]> {
    const ruleMatches = await inTurns(this.findByRules(text, context), context);
    const modelMatches = await readWithModel(text, this.client);
    const taken = new Map<string, SpanIndex>();
    for (const { type, position } of ruleMatches) {
      if (!taken.has(type)) taken.set(type, new SpanIndex());
      taken.get(type)!.add(position, position);
    }
    const free = modelMatches.filter(({ type, position }) => !taken.get(type)?.overlaps(position));
    const found = this.deduplicateMatches([...ruleMatches, ...free]);
    return inTurns(namesInTextWork(text, found, context, GUESSED_NAMES), context);
  }

  override applyTypeSpecificRules(text: string): PIIMatch[] {
    return [...findExplicitFields(text), ...detectAmounts(text)];
  }

  protected override *findByRules(text: string, context: StrategyContext): LongWork<PIIMatch[]> {
    return [...(yield* structuredPiiWork(text, context)), ...this.applyTypeSpecificRules(text)];
  }
}

function startModel(): NerClient {
  const client = getNerService();
  // Whether it came up shows when a text needs it.
  client.init().catch(() => undefined);
  return client;
}

function findExplicitFields(text: string): PIIMatch[] {
  const lists = BlacklistManager.getInstance();
  const field = (match: RegExpExecArray, type: string, source: FindingSource) => {
    const start = match.index + match[0].lastIndexOf(match[1]);
    return toMatch(type, match[1], start, FIELD_CONFIDENCE, source);
  };
  const names = [...text.matchAll(EXPLICIT_NAME_FIELD_PATTERN)]
    .filter((match) => isValidPersonName(match[1], lists.combinedNameBlacklist))
    .map((match) => field(match, 'name_cn', 'general_explicit_name'));
  const organisations = [...text.matchAll(EXPLICIT_ORG_FIELD_PATTERN)]
    .filter((match) => !lists.isOrgBlacklisted(match[1]) && isValidOrgName(match[1], FIELD_CONFIDENCE))
    .map((match) => field(match, 'org_name', 'general_explicit_org'));
  return [...names, ...organisations];
}

/** Rules have to do without a model that isn't there. */
async function readWithModel(text: string, client: NerClient): Promise<PIIMatch[]> {
  if (!(await client.waitForReady(READY_WITHIN_MS))) return [];
  try {
    return (await client.predictFull(text)).flatMap((entity) => certainMatch(text, entity) ?? []);
  } catch {
    return [];
  }
}

function certainMatch(text: string, { type, start, end, score }: NerSpan): PIIMatch | undefined {
  const isSpan = Number.isFinite(start) && Number.isFinite(end) && start >= 0 && start < end;
  if (!isSpan || end > text.length) return undefined;
  const covered = text.slice(start, end);
  const original = covered.trim();
  if (!namesSomething(original) || !isCertain(type, original, score)) return undefined;
  const from = start + covered.length - covered.trimStart().length;
  return toMatch(type, original, from, score, 'general_ner_high');
}

function isCertain(type: NerSpan['type'], text: string, score: number): boolean {
  if (!(score >= LEAST_SCORES[type])) return false;
  const lists = BlacklistManager.getInstance();
  if (type === 'address') return text.length >= SHORTEST_ADDRESS;
  if (type === 'org_name') return !lists.isOrgBlacklisted(text) && isValidOrgName(text, score);
  if (text.length > 3 && matchSurname(text, 'full')?.length !== 2) return false;
  return isValidPersonName(text, lists.combinedNameBlacklist) || isPlausibleShortName(text);
}

function toMatch(
  type: string,
  original: string,
  start: number,
  confidence: number,
  source: FindingSource,
): PIIMatch {
  return {
    type,
    original,
    position: { start, end: start + original.length },
    confidence,
    meta: { source, generalFallback: true },
  };
}
