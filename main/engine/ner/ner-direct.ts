// Reads a whole text with the name model and turns what it finds into matches. Without the model there is no honest
// answer, so the pass fails instead of returning an empty list: an export would let every name through.

import { turnTaker } from '#main/base/long-work.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { messageOf } from '#shared/errors.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isAddressNoise, repairAddressProvincePrefix } from '../validators/address-span.ts';
import { completeBankName } from '../validators/bank-name.ts';
import { isOrgNameNoise, stripTitleBrackets } from '../validators/org-noise.ts';
import { isPersonNameNoise } from '../validators/person-name.ts';
import { getSharedNerService } from './ner-service.ts';
import type { NerPrediction, NerSpan } from './protocol.ts';

export const NER_WINDOW = 450;
const NER_WINDOW_STEP = 400;
/** So many windows are with the model at once: enough for all its threads, and soon done when the task is cancelled. */
const WINDOWS_AHEAD = 24;
const CONTEXT_LENGTH = 20;
const HIDDEN = '***';
const UNAVAILABLE = 'NER 直出初始化失败：已停止处理，避免在缺少人名/机构/地址识别结果时继续导出';

export interface NerProgressUpdate {
  /** What this step found and no earlier update reported. */
  matches: PIIMatch[];
  processedTextEnd: number;
  totalTextLength: number;
}

export type NerProgressCallback = (update: NerProgressUpdate) => Promise<void> | void;

/** A text that the model is reading already. */
export interface NerReading {
  windowStarts: readonly number[];
  answer(window: number): Promise<NerPrediction>;
}

/** The first window that reaches the end of the text is the last one. */
export function nerWindowStarts(textLength: number): number[] {
  const starts = [0];
  while (starts.at(-1)! + NER_WINDOW < textLength) starts.push(starts.at(-1)! + NER_WINDOW_STEP);
  return starts;
}

/** Fails when the model is unavailable. */
export async function startNerReading(
  text: string,
  windowStarts: readonly number[] = nerWindowStarts(text.length),
  cancelSignal?: AbortSignal,
): Promise<NerReading> {
  const client = await getSharedNerService().catch(() => null);
  if (!client) throw new Error(UNAVAILABLE);
  const answers: Promise<NerPrediction>[] = [];
  for (const start of windowStarts) {
    const ask = () => {
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
      return client.predict(text.slice(start, start + NER_WINDOW));
    };
    const answer = answers.at(-WINDOWS_AHEAD)?.then(ask) ?? ask();
    // Nobody waits for the rest once one window has failed.
    answer.catch(() => undefined);
    answers.push(answer);
  }
  return {
    windowStarts,
    answer(window) {
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
      return answers[window];
    },
  };
}

/**
 * Two windows may both report an entity of their overlap; it then stands twice in the result and once in the
 * progress updates.
 */
export async function runNerDirectPass(
  text: string,
  onProgress?: NerProgressCallback,
  reading?: NerReading,
): Promise<PIIMatch[]> {
  const { windowStarts, answer } = reading ?? (await startNerReading(text));
  const result: PIIMatch[] = [];
  const reported = new Set<string>();
  // The model may have read the whole text already.
  const letOthersIn = turnTaker();
  for (const [window, start] of windowStarts.entries()) {
    const found = (await answerOf(answer, window, start))
      .flatMap((entity) => linesOf(text, entity, start))
      .flatMap((entity) => matchOf(text, entity, start) ?? []);
    result.push(...found);
    const fresh = found.filter(({ type, position, original }) => {
      const key = `${type}:${position.start}:${position.end}:${original}`;
      return !reported.has(key) && reported.add(key);
    });
    await report(onProgress, {
      matches: fresh,
      processedTextEnd: Math.min(text.length, start + NER_WINDOW),
      totalTextLength: text.length,
    });
    await letOthersIn();
  }
  return result;
}

async function answerOf(answer: NerReading['answer'], window: number, start: number): Promise<NerSpan[]> {
  try {
    return (await answer(window)).entities;
  } catch (error) {
    if (isAbortError(error)) throw error;
    const cause = messageOf(error);
    throw new Error(`NER 直出分块推理失败（offset=${start}）：${cause}`, { cause: error });
  }
}

/** A listener may cancel; whatever else goes wrong in it is its own affair. */
export async function report(
  onProgress: NerProgressCallback | undefined,
  update: NerProgressUpdate,
): Promise<void> {
  try {
    await onProgress?.(update);
  } catch (error) {
    if (isAbortError(error)) throw error;
  }
}

const SHORTEST_WRAPPED_LINE = 18;

/** 某某有限公司\n李明: two lines of an address block, of which the model makes one name. A full line may break in one. */
function linesOf(text: string, entity: NerSpan, shift: number): NerSpan[] {
  const covered = text.slice(entity.start + shift, entity.end + shift);
  if (entity.type === 'address' || !covered.includes('\n')) return [entity];
  const lines: NerSpan[] = [];
  let start = entity.start;
  for (const { index } of covered.matchAll(/\n/g)) {
    const at = entity.start + index;
    const line = text.slice(Math.max(0, at + shift - SHORTEST_WRAPPED_LINE), at + shift);
    if (!line.includes('\n') && line.length === SHORTEST_WRAPPED_LINE) continue;
    lines.push({ ...entity, start, end: at });
    start = at + 1;
  }
  return [...lines, { ...entity, start }];
}

function matchOf(text: string, entity: NerSpan, shift: number): PIIMatch | undefined {
  const { type } = entity;
  if (type !== 'name_cn' && type !== 'org_name' && type !== 'address') return undefined;
  const modelStart = entity.start + shift;
  const modelSpan = { start: modelStart, end: entity.end + shift };
  const repaired = type === 'address' && repairAddress(text, modelSpan);
  const cleaned = cleanSpan(text, repaired || modelSpan);
  const position = type === 'org_name' ? completeBankName(text, cleaned) : cleaned;
  const original = text.slice(position.start, position.end);
  if (!namesSomething(original) || isNoise(type, original)) return undefined;
  if (type === 'name_cn' && original.includes('\n') && !matchSurname(original, 'full')) return undefined;
  return {
    type,
    original,
    masked: type === 'name_cn' ? generateMaskedText('name_cn', original) : HIDDEN,
    position,
    confidence: entity.score,
    context: text.slice(Math.max(0, position.start - CONTEXT_LENGTH), position.end + CONTEXT_LENGTH),
    meta: {
      source: 'ner_direct',
      ...(repaired && repaired.start < modelStart ? { addressProvincePrefixRepaired: true } : {}),
    },
  };
}

// 海淀区中关村大街1号↵王, where 王立新 begins the next line. A wrapped 号 or 室 belongs to the address.
const BEGINNING_OF_NEXT_LINE = /\s*\n\s*(?![省市区县镇乡村路街道巷弄号栋幢座楼层室房])[\u4e00-\u9fa5]$/;

function repairAddress(text: string, { start, end }: TextSpan): TextSpan {
  const strayed = BEGINNING_OF_NEXT_LINE.exec(text.slice(start, end))?.[0].length ?? 0;
  return repairAddressProvincePrefix(text, start, end - strayed);
}

const EDGE_MARKS = /[，,、；;：:。”"’」』]$/;

/** Without blanks and title brackets at its ends. */
function cleanSpan(text: string, { start, end }: TextSpan): TextSpan {
  const raw = text.slice(start, end);
  const trimmed = raw.trim();
  const from = start + (raw.length - raw.trimStart().length);
  const { text: name, leadCut } = stripTitleBrackets(trimmed);
  const marks = EDGE_MARKS.exec(name)?.[0].length ?? 0;
  return { start: from + leadCut, end: from + leadCut + name.length - marks };
}

function namesSomething(text: string): boolean {
  return withoutSpace(text).length > 1 && /[\u4e00-\u9fa5A-Za-z]/.test(text);
}

function isNoise(type: NerSpan['type'], text: string): boolean {
  const lists = BlacklistManager.getInstance();
  if (type === 'name_cn') return lists.isNameBlacklisted(text) || isPersonNameNoise(text);
  if (type === 'org_name') return lists.isOrgBlacklisted(text) || isOrgNameNoise(text);
  return isAddressNoise(text);
}
