// Reads a whole text with the name model and turns what it finds into matches. Without the model there is no honest
// answer, so the pass fails instead of returning an empty list: an export would let every name through.

import { turnTaker } from '#main/base/long-work.ts';
import { isSureScore } from '#main/entities/matches/sure-finding.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { messageOf } from '#shared/errors.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isAddressNoise, repairAddressProvincePrefix } from '../validators/address-span.ts';
import { completeBankName } from '../validators/bank-name.ts';
import { isListedAsNoName } from '../validators/listed-words.ts';
import { isOrgNameNoise, stripTitleBrackets } from '../validators/org-noise.ts';
import { isPersonNameNoise } from '../validators/person-name.ts';
import { getSharedNerService } from './ner-service.ts';
import type { NerPrediction, NerSpan } from './protocol.ts';

export const NER_WINDOW = 450;
const NER_WINDOW_STEP = 400;
/** Enough for one character of a name that is no surname. */
const LIKELY = 0.9;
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
    // Cut off, a surname would be too short to count and would stay readable.
    const head = text.slice(start + shift, at + shift);
    if (entity.type === 'name_cn' && head.length === 1 && matchSurname(head, 'full')) continue;
    lines.push({ ...entity, start, end: at });
    start = at + 1;
  }
  return [...lines, { ...entity, start }];
}

/** 原告（反诉被告）：郑重，男 */
const PERSON_LABEL =
  /(?:原告|被告|诉人|申请人|执行人|第三人|代表人|代理人|联系人|负责人|委托人|证人|姓名)(?:[（(][^（）()\n]{1,20}[）)])?[：:][ \u3000]*$/;
const LONGEST_LABEL = 32;

/** 郑重 and 许可 are ordinary words, but not where a party is named. */
function isIntroducedAsPerson(text: string, start: number): boolean {
  return PERSON_LABEL.test(text.slice(Math.max(0, start - LONGEST_LABEL), start));
}

function matchOf(text: string, entity: NerSpan, shift: number): PIIMatch | undefined {
  const { type } = entity;
  if (type !== 'name_cn' && type !== 'org_name' && type !== 'address') return undefined;
  const modelStart = entity.start + shift;
  const modelSpan = { start: modelStart, end: entity.end + shift };
  const repaired = type === 'address' && repairAddress(text, modelSpan);
  const cleaned = cleanSpan(text, repaired || modelSpan);
  const position =
    type === 'org_name' ? completeBankName(text, cleaned) : completeName(text, entity, cleaned);
  const original = text.slice(position.start, position.end);
  const isSure = isSureScore(entity.score);
  if (!namesSomething(original)) return undefined;
  const isNamed = isSure && type === 'name_cn' && isIntroducedAsPerson(text, position.start);
  if (!isNamed && isListedAsNoName(type, original)) return undefined;
  // Dropping Michael Tan would leave the surname readable beside a Michael that is hidden.
  const isLikelyForeigner = type === 'name_cn' && entity.score >= LIKELY && isForeignName(original);
  const isNoise = () =>
    (!isLikelyForeigner && hasShapeOfNoise(type, original)) || cutsLatinWord(text, position);
  if (!isSure && isNoise()) return undefined;
  return {
    type,
    original,
    masked: type === 'name_cn' ? generateMaskedText('name_cn', original) : HIDDEN,
    position,
    confidence: entity.score,
    context: text.slice(Math.max(0, position.start - CONTEXT_LENGTH), position.end + CONTEXT_LENGTH),
    meta: {
      source: 'ner_direct',
      ...(isSure && { ner: { supported: true, type, score: entity.score } }),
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

// …88号3栋（“标的企业”或“甲方”）: what a contract calls something is no part of its name.
const DEFINITION_BEHIND = /\s?[（(](?:[“"「]|以下|下称|简称).*$/s;
// 公公）
const LONE_BRACKET = /(?<=^[^（(]*)[）)]$/;

/** Without blanks and title brackets at its ends. */
function cleanSpan(text: string, { start, end }: TextSpan): TextSpan {
  const raw = text.slice(start, end);
  const trimmed = raw.trim().replace(DEFINITION_BEHIND, '').replace(LONE_BRACKET, '');
  const from = start + (raw.length - raw.trimStart().length);
  const { text: name, leadCut } = stripTitleBrackets(trimmed);
  const marks = EDGE_MARKS.exec(name)?.[0].length ?? 0;
  return { start: from + leadCut, end: from + leadCut + name.length - marks };
}

// 刘姐, 王医生, 小裘: the model marks only the one character that names somebody.
const FAMILIAR_PREFIX = /[老小大阿]/;
const FORM_OF_ADDRESS = /^(?:[哥姐叔姨嫂婶伯总]|律师|法官|警官|医生|老师|师傅|会计|经理|主任)/;
// Anna Berg anna@example.com
const START_OF_EMAIL = / [\w.-]+$/;

function completeName(text: string, { type, score }: NerSpan, { start, end }: TextSpan): TextSpan {
  if (type !== 'name_cn') return { start, end };
  // 证人司↵徒浩然, but not 有限公司↵马明
  const mayBeWrapped = text[start - 1] === '\n' && text[start - 3] !== '公';
  const wrapped = mayBeWrapped ? text.charAt(start - 2) + text[start] : '';
  if (wrapped.length === 2 && matchSurname(wrapped, 'full') === wrapped) return { start: start - 2, end };
  if (text[end] === '@')
    return { start, end: end - (START_OF_EMAIL.exec(text.slice(start, end))?.[0].length ?? 0) };
  const isShortName =
    end - start === 1 && (score >= LIKELY || matchSurname(text[start], 'full') !== undefined);
  if (!isShortName) return { start, end };
  const title = FORM_OF_ADDRESS.exec(text.slice(end, end + 2))?.[0];
  if (title) return { start, end: end + title.length };
  return { start: FAMILIAR_PREFIX.test(text.charAt(start - 1)) ? start - 1 : start, end };
}

function namesSomething(text: string): boolean {
  return withoutSpace(text).length > 1 && /[\u4e00-\u9fa5A-Za-z]/.test(text);
}

// [转账] in a chat; one character over and over
const NO_WORDING = /[[\]]|^(.)\1{2,}$/;

function hasShapeOfNoise(type: NerSpan['type'], text: string): boolean {
  if (NO_WORDING.test(text)) return true;
  if (type === 'name_cn')
    return isPersonNameNoise(text) || (text.includes('\n') && !matchSurname(withoutSpace(text), 'full'));
  return type === 'org_name' ? isOrgNameNoise(text) : isAddressNoise(text);
}
