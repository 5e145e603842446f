// Reads a whole text with the name model and turns what it finds into matches. Without the model there is no honest
// answer, so the pass fails instead of returning an empty list: an export would let every name through.

import { turnTaker } from '#main/base/long-work.ts';
import { isSureScore } from '#main/entities/matches/sure-finding.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError, messageOf } from '#shared/errors.ts';
import { boundsInText, isIntroducedAsPerson } from '../names/bounds/model-spans.ts';
import { isPrintedWord } from '../names/dropped/words.ts';
import { spansOverlap } from '../text/span-index.ts';
import { textAround } from '../text/text-windows.ts';
import { getSharedNerService } from './ner-service.ts';
import type { NerPrediction, NerSpan } from './protocol.ts';

export const NER_WINDOW = 450;
const NER_WINDOW_STEP = 400;
/** So many windows are with the model at once: enough for all its threads, and soon done when the task is cancelled. */
const WINDOWS_AHEAD = 24;
const CONTEXT_LENGTH = 20;
export const NER_UNAVAILABLE_TEXT =
  'NER 直出初始化失败：已停止处理，避免在缺少人名/机构/地址识别结果时继续导出';

/**
 * A word in any script: Au-Yeung, KA-WAI, also Schmidt2031-09-21. HT20310507 and 2031-09-21 have none, and tables hold
 * thousands of such.
 */
const WORD = /\p{Script=Han}|\p{Lu}\p{Ll}|(?<![\p{L}\d_-])(?=[\p{L}_-]*\p{L}{2})[\p{L}_-]+(?![\p{L}\d_-])/u;
export const mayHoldName = (text: string): boolean => WORD.test(text);

function untilLastWord(text: string): string {
  const lines = text.split('\n');
  return lines.slice(0, lines.findLastIndex(mayHoldName) + 1).join('\n');
}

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
  answer(window: number): Promise<Pick<NerPrediction, 'entities'>>;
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
  if (!client) throw codedError('NER_UNAVAILABLE', NER_UNAVAILABLE_TEXT);
  const answers: ReturnType<NerReading['answer']>[] = [];
  for (const start of windowStarts) {
    const ask = (): ReturnType<NerReading['answer']> => {
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
      const window = untilLastWord(text.slice(start, start + NER_WINDOW));
      return window ? client.predict(window) : Promise.resolve({ entities: [] });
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
    const entities = await answerOf(answer, window, start);
    const found = entities
      .flatMap((entity) => matchesOf(text, entity, start))
      .filter((match) => !isCutOff(text, match, start, result));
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
    const text = `NER 直出分块推理失败（offset=${start}）：${cause}`;
    throw codedError('NER_WINDOW_FAILED', text, { cause: error });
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

const GOES_ON = /^\p{Script=Han}{2}$/u;

/** 服部, where a window begins inside 客服部: the one before it shows the whole word, and no name was found there. */
function isCutOff(
  text: string,
  { position, confidence }: PIIMatch,
  windowStart: number,
  earlier: readonly PIIMatch[],
): boolean {
  return (
    position.start === windowStart &&
    position.end <= windowStart + NER_WINDOW - NER_WINDOW_STEP &&
    GOES_ON.test(text.slice(windowStart - 1, windowStart + 1)) &&
    !isSureScore(confidence) &&
    !earlier.some((match) => spansOverlap(match.position, position))
  );
}

function matchesOf(text: string, { type, start, end, score }: NerSpan, shift: number): PIIMatch[] {
  if (type !== 'name_cn' && type !== 'org_name' && type !== 'address') return [];
  const position = boundsInText(text, type, { start: start + shift, end: end + shift });
  if (!position) return [];
  const original = text.slice(position.start, position.end);
  const introduced = type === 'name_cn' && !isPrintedWord(original) && isIntroducedAsPerson(text, position);
  return [
    {
      type,
      original,
      position,
      confidence: score,
      context: textAround(text, position.start, position.end, CONTEXT_LENGTH),
      meta: {
        source: 'ner_direct',
        foundBy: 'name model',
        ner: { supported: true, type, score, ...(introduced && { introduced }) },
      },
    },
  ];
}
