// Reads a whole text with the name model and turns what it finds into matches. Without the model there is no honest
// answer, so the pass fails instead of returning an empty list: an export would let every name through.

import { turnTaker } from '#main/base/long-work.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isNoValue } from '#main/entities/fields/field-values.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isSureScore } from '#main/entities/matches/sure-finding.ts';
import { isNobodysName } from '#main/entities/people/non-person-name-words.ts';
import { isWeakSign, meaningAt } from '#main/entities/people/person-places.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { isForeignName, latinNameEnd } from '#main/entities/people/transliterated-names.ts';
import { tellsOfPerson } from '#main/entities/people/word-names.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { codedError, messageOf } from '#shared/errors.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { ROLES, SIGNING_DUTIES } from '../named-by-text/person-roles.ts';
import { isAddressNoise } from '../validators/address-span.ts';
import { isListedAsNoName } from '../validators/listed-words.ts';
import { withoutNeighbours } from '../validators/org-neighbours.ts';
import { isOrgNameNoise, isProgram, SOFTWARE, stripTitleBrackets } from '../validators/org-noise.ts';
import { isPersonNameNoise, NAME_NOISE } from '../validators/person-name.ts';
import { getSharedNerService } from './ner-service.ts';
import type { NerPrediction, NerSpan } from './protocol.ts';

export const NER_WINDOW = 450;
const NER_WINDOW_STEP = 400;
/** Enough for one character of a name that is no surname. */
const LIKELY = 0.9;
/** Enough for a name that is written like one in Latin letters. */
const LIKELY_FOREIGNER = 0.8;
/** Enough for a company with such a name; Excel and Photoshop get less. */
const LIKELY_FIRM = 0.85;
/** Enough for a company that is called by two characters. */
const LIKELY_SHORT_NAME = 0.6;
/** Below this 双方郑重声明 holds a name, even where somebody is called 郑重. */
const LEAST_FOR_KNOWN_WORD = 0.75;
/** Enough for 代表：马上 */
const LEAST_INTRODUCED = 0.8;
const LEAST_BOUNDED = 0.7;
/** What may be left of the model's doubts about 常识 when it sees somebody of that name at several places. */
const MOST_DOUBT = 0.05;
/** What such a person gets where the text shows one, however unsure the model was. */
const LEAST_SHOWN = 0.87;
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
  if (!client) throw codedError('NER_UNAVAILABLE', UNAVAILABLE);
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
  const introductions = new Introductions(text);
  const admitShort = repeatedShortNames();
  // The model may have read the whole text already.
  const letOthersIn = turnTaker();
  for (const [window, start] of windowStarts.entries()) {
    const entities = await answerOf(answer, window, start);
    const seen = entities
      .flatMap((one) => withoutGaps(text, one, start))
      .flatMap((entity) => introductions.admit(matchOf(text, entity, start)).flatMap(admitShort));
    const found = window < windowStarts.length - 1 ? seen : [...seen, ...introductions.rest()];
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

const NEXT_LINE = /\s*\n[^\n]*$/;
/** 郝   校对, but 欧阳  振华; the text of a Word file has no blanks there. */
const NEXT_FIELD = new RegExp(
  `(?:[ \\u00a0\\u3000]{2,}[\\u4e00-\\u9fa5]{0,4}(?:电话|手机|日期|时间|地[址点]|备注|签[字名]|职务|性别|[人员])|\\s*(?:${SIGNING_DUTIES}))[：:]?$`,
);

/** What a licence or a certificate says below the name of a company, mostly without a colon. */
const NEXT_ENTRY =
  /\s*\n\s*(?:类\s*型|住\s*所|法定代表人|负责人|注册资本|成立日期|营业期限|营业场所|经营范围|登记机关|权利取得|权利范围|登记号|首次发表)/;

const EMPTY_LINE = /\s*\n[ \t]*\r?\n\s*/;
const BARE_WORD = /^(?:[学法医]院|公司|银行|学校|单位|部门|企业|机构)/;

/** 云雀队⏎⏎学校, 青州大学⏎⏎海州大学: a name goes on behind an empty line only where a page ends within it. */
function endBeforeGap(text: string, { start, end }: TextSpan): number {
  const found = text.slice(start, end);
  const gap = EMPTY_LINE.exec(found);
  if (!gap) return end;
  const first = found.slice(0, gap.index);
  const isWhole = hasOrgSuffix(first) || BARE_WORD.test(found.slice(gap.index + gap[0].length));
  return isWhole && !/(?:有限|责任|股份)$/.test(first) ? start + gap.index : end;
}

/** 级别：⟦NIL⏎学院⟧信息, 省份：⟦青州⏎法院⟧地市：: a value and the first word of the next line, which heads or labels it */
const NEXT_HEADING = /\s*\n\s*(?:[学法医]院|公司|银行|学校|单位|部门|企业|机构)$/;
const OF_HEADING =
  /^(?:信息|ID|名称|编[号码]|代码|类[型别]|[地城]市|省份|区县|[级层等]级?别|情况|简介|地址|电话|负责人|联系|性质|规模)/;

/** Ouyang Nana\nBank: HSBC and 郝   校对：, of which the model makes one name: a label follows. */
export function endBeforeLabel(text: string, type: string, { start, end }: TextSpan): number {
  const found = text.slice(start, end);
  const gap = type === 'org_name' ? endBeforeGap(text, { start, end }) : end;
  if (gap < end) return gap;
  const entry = type === 'org_name' ? NEXT_ENTRY.exec(found)?.index : undefined;
  if (entry) return start + entry;
  const heading =
    type === 'org_name' && OF_HEADING.test(text.slice(end, end + 4)) && NEXT_HEADING.exec(found);
  if (heading) return start + heading.index;
  if (type === 'address' || !/[:：]/.test(found.slice(-1) + text.charAt(end))) return end;
  const next = (NEXT_LINE.exec(found) ?? NEXT_FIELD.exec(found))?.index;
  return next ? start + next : end;
}

/** 原告（反诉被告）：郑重; 保证人：康健、祝贺; 经办人安全 */
const PERSON_LABEL = new RegExp(
  `(?:${ROLES.join('|')}|[甲乙丙丁]方|[出承]租方|[转受]让方|代表|经办|签字)(?:[（(][^（）()\\n]{1,20}[）)])?` +
    '(?:[为系是由叫]|[：:][ \\u3000]*(?:[\\u4e00-\\u9fa5·]{2,8}[、，, \\u3000]{1,2}){0,3})?$',
);
const LONGEST_LABEL = 48;
/** 毕业先生, 章程，男 */
const PERSON_BEHIND = /^(?:先生|女士|小姐|同志|[，,（(][男女](?![\u4e00-\u9fa5]))/;

export function isIntroducedAsPerson(text: string, { start, end }: TextSpan): boolean {
  return (
    PERSON_LABEL.test(text.slice(Math.max(0, start - LONGEST_LABEL), start)) ||
    PERSON_BEHIND.test(text.slice(end, end + 3))
  );
}

/** 阳光 for a company: two characters tell little, so the model has to be likely right or to see them at two places. */
function repeatedShortNames(): (match: PIIMatch) => PIIMatch[] {
  const waiting = new Map<string, PIIMatch | undefined>();
  return (match) => {
    const { type, original, confidence, position } = match;
    if (type !== 'org_name' || original.length > 2) return [match];
    const earlier = waiting.get(original);
    const isRepeated = waiting.has(original) && earlier?.position.start !== position.start;
    if (!isRepeated && confidence < LIKELY_SHORT_NAME) {
      waiting.set(original, match);
      return [];
    }
    waiting.set(original, undefined);
    return earlier ? [earlier, match] : [match];
  };
}

/**
 * 章程 and 祝贺 are ordinary words, and some people's names. Once the text introduces somebody of that name, or the model
 * sees him at several places, it is believed wherever it sees this person.
 */
class Introductions {
  readonly #text: string;
  readonly #introduced = new Set<string>();
  readonly #waiting = new Map<string, PIIMatch[]>();
  /** What is left of the model's doubts about a word, and the last place that counts. */
  readonly #doubts = new Map<string, { doubt: number; last: number; places: number }>();

  constructor(text: string) {
    this.#text = text;
  }

  admit(match: PIIMatch | undefined): PIIMatch[] {
    if (!match) return [];
    const { type, original, confidence, meta } = match;
    if (type === 'name_cn' && isNobodysName(original)) return [];
    if (!isListedAsNoName(type, original)) return [match];
    if (type !== 'name_cn' || NAME_NOISE.has(original)) return [];
    if (!this.#introduced.has(original)) {
      const waiting = this.#waiting.get(original);
      if (waiting) waiting.push(match);
      else this.#waiting.set(original, [match]);
      const isCertain = isSureScore(confidence) && matchSurname(original, 'full') !== undefined;
      if (!meta.ner?.introduced && !isCertain && !this.#isSeenOften(match)) return [];
      this.#introduced.add(original);
    }
    const seen = this.#waiting.get(original) ?? [match];
    this.#waiting.delete(original);
    return this.#believed(seen);
  }

  /** Those whom the rest of the text shows to be people, though the model has seen them too seldom. */
  *rest(): Generator<PIIMatch> {
    for (const [word, places] of findPatternMatches(this.#text, [...this.#waiting.keys()])) {
      if (tellsOfPerson(this.#text, places)) yield* this.#believed(this.#waiting.get(word)!);
    }
  }

  #isSeenOften({ original, position, confidence }: PIIMatch): boolean {
    const known = this.#doubts.get(original) ?? { doubt: 1, last: -1, places: 0 };
    const meaning = meaningAt(this.#text, position);
    // Two windows may both hold a place.
    const isSeen = (meaning === 'person' || meaning === 'open') && !isWeakSign(this.#text, position);
    if (position.start > known.last && isSeen) {
      known.doubt *= 1 - confidence;
      known.last = position.start;
      known.places += 1;
    }
    this.#doubts.set(original, known);
    return known.places > 1 && known.doubt <= MOST_DOUBT;
  }

  #believed(seen: readonly PIIMatch[]): PIIMatch[] {
    return seen.flatMap((match) => {
      const { position, confidence, meta } = match;
      const isPerson = meaningAt(this.#text, position) === 'person';
      if (!isPerson && !meta.ner?.introduced && confidence < LEAST_FOR_KNOWN_WORD) return [];
      return {
        ...match,
        confidence: isPerson ? Math.max(confidence, LEAST_SHOWN) : confidence,
        meta: { ...meta, ner: { ...meta.ner, introduced: true } },
      };
    });
  }
}

const FOREIGN_FIRM = /^[A-Z][A-Za-z&'’-]{3,24}(?: [A-Z&][A-Za-z&'’-]{0,24}){0,4}$/;

/** Of 云雀队⏎⏎学校 each piece may be an organisation of its own. */
function withoutGaps(text: string, entity: NerSpan, shift: number): NerSpan[] {
  const end = entity.type === 'org_name' ? entity.end + shift : 0;
  const gap = endBeforeGap(text, { start: entity.start + shift, end });
  if (end === 0 || gap === end) return [entity];
  const next = gap + /^\s*/.exec(text.slice(gap, end))![0].length - shift;
  const first = { ...entity, end: gap - shift };
  const isBareWord = BARE_WORD.exec(text.slice(next + shift, end))?.[0].length === end - shift - next;
  return isBareWord ? [first] : [first, ...withoutGaps(text, { ...entity, start: next }, shift)];
}

function matchOf(text: string, entity: NerSpan, shift: number): PIIMatch | undefined {
  const { type } = entity;
  if (type !== 'name_cn' && type !== 'org_name' && type !== 'address') return undefined;
  const found = { start: entity.start + shift, end: entity.end + shift };
  const cleaned = cleanSpan(text, { start: found.start, end: endBeforeLabel(text, type, found) });
  const position =
    type === 'org_name'
      ? withLatinStart(
          text,
          withWholeWords(
            text,
            withoutPossession(text, withoutNeighbours(text, withoutLabelEnd(text, cleaned))),
          ),
        )
      : completeName(text, entity, cleaned);
  const original = text.slice(position.start, position.end);
  const isSure = isSureScore(entity.score);
  if (!namesSomething(original) || (type === 'org_name' && isNoValue(original))) return undefined;
  // 发给财务左右。: nothing goes on behind the name that could make it another word.
  const least = /^[，,。；;、：:）)\s]/.test(text.slice(position.end)) ? LEAST_BOUNDED : LEAST_INTRODUCED;
  const introduced = type === 'name_cn' && entity.score >= least && isIntroducedAsPerson(text, position);
  // Dropping Michael Tan would leave the surname readable beside a Michael that is hidden.
  // Java SSH is nobody, but Jenkins Li is.
  const isLikelyForeigner =
    type === 'name_cn' &&
    entity.score >= LIKELY_FOREIGNER &&
    isForeignName(original) &&
    !original.split(' ').every(isProgram);
  // Nordhaven已付款: many foreign companies are called by a name alone.
  const isLikelyFirm =
    type === 'org_name' &&
    entity.score >= LIKELY_FIRM &&
    FOREIGN_FIRM.test(original) &&
    !NAME_NOISE.has(original) &&
    !SOFTWARE.has(original);
  const isNoise = () =>
    (!isLikelyForeigner && !isLikelyFirm && hasShapeOfNoise(type, original)) ||
    cutsLatinWord(text, position) ||
    (type === 'name_cn' && isOfParty(text, position));
  if ((!isSure && isNoise()) || isOfDateInTaiwan(text, position)) return undefined;
  return {
    type,
    original,
    masked: type === 'name_cn' ? generateMaskedText('name_cn', original) : HIDDEN,
    position,
    confidence: entity.score,
    context: text.slice(Math.max(0, position.start - CONTEXT_LENGTH), position.end + CONTEXT_LENGTH),
    meta: {
      source: 'ner_direct',
      ner: { supported: true, type, score: entity.score, ...(introduced && { introduced }) },
    },
  };
}

const EDGE_MARKS = /[，,、；;：:。”"’」』]$/;

// 法　官　林孟皇, which the model takes for one name
const SPREAD_TITLE = /^(?:\s|法[ \u3000]+官|审[ \u3000]+判[ \u3000]*[长员]|书[ \u3000]+记[ \u3000]*[员官])*/;

/** Without blanks, spread titles and title brackets at its ends. */
function cleanSpan(text: string, { start, end }: TextSpan): TextSpan {
  const raw = text.slice(start, end);
  const lead = SPREAD_TITLE.exec(raw)![0].length;
  const trimmed = raw.slice(lead).trimEnd();
  const from = start + lead;
  const { text: name, leadCut } = stripTitleBrackets(trimmed);
  const marks = EDGE_MARKS.exec(name)?.[0].length ?? 0;
  return { start: from + leadCut, end: from + leadCut + name.length - marks };
}

// 刘姐, 王医生, 小裘: the model marks only the one character that names somebody.
const FAMILIAR_PREFIX = /[老小大阿]/;
const FORM_OF_ADDRESS =
  /^(?:总[监工裁]|[哥姐叔姨嫂婶伯总董]|师傅?|[生工](?![\u4e00-\u9fa5])|阿姨|大[哥姐叔爷妈娘嫂]|叔叔|[奶爷]{2}|同学|[科处部园店组班行站局所厂队村院校]长|主管|护士|大夫|先生|女士|小姐|太太|律(?!所)师?|法官|警官|医生|老师|会计|经理|主任|教授|博士|书记|老板)/;
// Anna Berg anna@example.com
const START_OF_EMAIL = / [\w.-]+$/;

/** The end of 王某10, of which the model may take in 王某1. In 付给王某300元 the number is none of the name. */
function numberedNameEnd(text: string, end: number): number | undefined {
  const digits = /某(\d{0,2})$/.exec(text.slice(Math.max(0, end - 3), end))?.[1].length;
  if (digits === undefined) return undefined;
  const start = end - digits;
  const number = /^\d{1,2}(?![\d.,，]*[\d元万千])/.exec(text.slice(start, start + 12))?.[0] ?? '';
  return start + number.length;
}

// 尉迟↵景行，律师
const REST_BEHIND_SURNAME = /^[ \u3000]{0,4}\r?\n[ \u3000]{0,4}[\u4e00-\u9fa5]{1,2}(?=[，,。；;、（(\s]|$)/;

function completeName(text: string, { type, score }: NerSpan, { start, end }: TextSpan): TextSpan {
  if (type !== 'name_cn') return { start, end };
  // 证人司↵徒浩然, but not 有限公司↵马明
  const mayBeWrapped = text[start - 1] === '\n' && text[start - 3] !== '公';
  const wrapped = mayBeWrapped ? text.charAt(start - 2) + text[start] : '';
  if (wrapped.length === 2 && matchSurname(wrapped, 'full') === wrapped) return { start: start - 2, end };
  if (end - start === 2 && matchSurname(text.slice(start, end), 'full') === text.slice(start, end)) {
    const rest = REST_BEHIND_SURNAME.exec(text.slice(end, end + 12))?.[0].length ?? 0;
    if (rest > 0) return { start, end: end + rest };
  }
  // j⟦eff⟧回复: no name begins in small letters within a word.
  const isCut = isSureScore(score) && /[a-z]/.test(text[start]);
  const head = isCut ? LATIN_END.exec(text.slice(Math.max(0, start - 24), start))?.[0] : undefined;
  if (head) return { start: start - head.length, end };
  const latinEnd = latinNameEnd(text, { start, end });
  if (latinEnd > end) return { start, end: latinEnd };
  if (text[end] === '@')
    return { start, end: end - (START_OF_EMAIL.exec(text.slice(start, end))?.[0].length ?? 0) };
  const numbered = numberedNameEnd(text, end);
  if (numbered) return { start, end: numbered };
  const isShortName =
    end - start === 1 && (score >= LIKELY || matchSurname(text[start], 'full') !== undefined);
  if (!isShortName) return { start, end };
  const title = FORM_OF_ADDRESS.exec(text.slice(end, end + 2))?.[0];
  if (title) return { start, end: end + title.length };
  return { start: FAMILIAR_PREFIX.test(text.charAt(start - 1)) ? start - 1 : start, end };
}

/** 男⏎网络学院: the end of the cell beside it */
const SEX_BEFORE = /^[男女]\s+(?=..)/;

/** 名　称青禾商贸有限公司 on a licence, of which the model takes in 称青禾 */
function withoutLabelEnd(text: string, { start, end }: TextSpan): TextSpan {
  const isLabel = text[start] === '称' && /名\s*$/.test(text.slice(Math.max(0, start - 8), start));
  const sex = SEX_BEFORE.exec(text.slice(start, end))?.[0].length ?? 0;
  return { start: start + (isLabel ? 1 : sex), end };
}

/** 对党负责 */
const isOfParty = (text: string, { start, end }: TextSpan): boolean =>
  text.startsWith('对党', start - 1) && isDictionaryWord(text.slice(start + 1, end));

// 湘江早晨股权, but 高测股份 is the company
const POSSESSION = /(?<=..)(?:股权|债[权务]|[货欠]款|合同|公章|账户)$/;

function withoutPossession(text: string, { start, end }: TextSpan): TextSpan {
  return { start, end: end - (POSSESSION.exec(text.slice(start, end))?.[0].length ?? 0) };
}

const LATIN_END = /[A-Za-z]{1,24}$/;
const LATIN_REST = /^[A-Za-z]{1,24}/;

/** Al Noor Hardware, of which the model sees no more than Al Noor H */
function withWholeWords(text: string, { start, end }: TextSpan): TextSpan {
  const lead = LATIN_REST.test(text.slice(start, end))
    ? LATIN_END.exec(text.slice(Math.max(0, start - 24), start))
    : null;
  const rest = LATIN_END.test(text.slice(start, end)) ? LATIN_REST.exec(text.slice(end, end + 24)) : null;
  return { start: start - (lead?.[0].length ?? 0), end: end + (rest?.[0].length ?? 0) };
}

// 3M, 91, OPPO
const LATIN_START = /(?<![A-Za-z\d.,，-])(?:[A-Za-z][A-Za-z&.]{0,11}|\d{1,3}[A-Za-z]?)$/;

/** 91金融信息服务有限公司, of which the model makes a number and a company. */
function withLatinStart(text: string, { start, end }: TextSpan): TextSpan {
  if (text.slice(end - 2, end) !== '公司') return { start, end };
  const before = LATIN_START.exec(text.slice(Math.max(0, start - 16), start))?.[0] ?? '';
  return { start: start - before.length, end };
}

/** 中　華　民　國　113　年: the end of each judgment from there. */
function isOfDateInTaiwan(text: string, { start, end }: TextSpan): boolean {
  return (
    /^华?\s*民(?:\s*国)?$/.test(text.slice(start, end)) &&
    /中\s*华?\s*$/.test(text.slice(Math.max(0, start - 6), start)) &&
    /^\s*[国\d]/.test(text.slice(end, end + 4))
  );
}

// [转账] in a chat, {{r in a template; one character over and over
const NO_WORDING = /[[\]{}]|^(.)\1{2,}$/;

export function namesSomething(text: string): boolean {
  return withoutSpace(text).length > 1 && /[\u4e00-\u9fa5A-Za-z]/.test(text) && !NO_WORDING.test(text);
}

function hasShapeOfNoise(type: NerSpan['type'], text: string): boolean {
  if (type === 'name_cn')
    return isPersonNameNoise(text) || (text.includes('\n') && !matchSurname(withoutSpace(text), 'full'));
  return type === 'org_name' ? isOrgNameNoise(text) : isAddressNoise(text) || isProgram(text);
}
