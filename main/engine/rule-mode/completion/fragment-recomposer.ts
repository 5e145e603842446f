import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { includesAny } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { STOP_FRAGMENTS, STOP_PHRASES } from './fragment-stop-words.ts';

/** All but `enabled` are for callers outside the application. */
export interface FragmentRecomposerOptions {
  /** Nothing is done without it. */
  enabled?: boolean;
  maxAdd?: number;
  /** Only `false` takes a name without a person's context around it. */
  requireContext?: boolean;
  /** Texts that are no names. */
  blacklist?: ReadonlySet<string>;
  /** Changes nothing in the result. */
  debug?: boolean;
}

const DEFAULT_MAX_ADD = 150;
const CONFIDENCE = 0.77;
const LONGEST_RUN = 4;
const RUN_REACH = 24;
const PERSON_REACH = 24;
const ROLE_REACH = 28;

const IDEOGRAPH = /[一-龥]/;
const SEPARATOR = /[\s\u00a0\-·•.．、，,;；:：()（）[\]【】“”"'’‘]/;
const TRAILING_NOISE = /[的之收转代理律法表见证公审计核准书职身电联地邮住([（与到受对向参]+$/;

/** “张明”回复: what follows a quotation mark or bracket no longer belongs to the name. */
const BEHIND_MARK = /\s*[“”"'’‘()（）[\]【】].*$/s;

/** Endings that make a word of a surname and its neighbours: 张某在, 方账户, 常熟市. */
const NEVER_A_NAME: readonly RegExp[] = [
  /(?:名称|账号|账户|电话|地址|金额|方式|协议|合同)$/,
  /^[一-龥]{1,3}(?:纸品|铸|合|证|申|签字|证人|当事)$/,
  /^[一-龥](?:上海|河路)$/,
  /(?:公司|集团|银行|支行|分行|信用社|营业部|业委会|委员会|中心|物业)$/,
  /^[一-龥]{2,5}[省市区县镇路街村乡组号室层栋楼]$/,
];
/** Characters that begin the next word; near a court role they may still end a name. */
const NEXT_WORD =
  /^[一-龥]{2,6}[的于在可参违内间时当行协使提应保劳社安供排水务同以助其后长守度临修候动吃告知代收证还致查定均再总才此与到用打写签]$/;
const BEGINS_ORGANISATION =
  /^[一-龥A-Za-z0-9（）()·-]{2,12}(?:公司|集团|银行|信用社|支行|分行|法院|检察院|委员会|中心|事务所|研究院|研究所)/;

const ROLE_CUE =
  /审判长|审判员|书记员|法官助理|证人|诉讼代理人|代理人|法定代表人|负责人|上诉人|原告|被告|申请人|第三人|@|微信|群聊|回复|表示|发送|邀请|人员还有|人员包括|各位好|加入了?群聊|王经理您好/;
const SPEECH_CUE = /回复|表示|称|说|发送|告知|询问|问道|提出/;

/** 1、 (一). 第三、 at the start of a line or a bracket, and then nothing but the name. */
const ENUMERATOR_BEFORE =
  /(?:^|[\n\r（(【[])[ \t]*(?:第?[一二三四五六七八九十百千]+|[0-9０-９]{1,3})[.)、．·]\s*$/m;
const BRACKETED_NUMBER_BEFORE = /[（(][0-9０-９]{1,3}[)）]\s*$/;
const PERSONAL_DATA_AFTER = /^[\s，,、]{0,2}(?:男|女|性别)|\d{1,3}\s*岁|身份证|公民身份号码/;
const PERSON_CUE =
  /审判员|书记员|法官助理|证人|代理人|法定代表人|负责人|校长|主任|经理|出庭作证|到庭参加|出庭参加/;

interface Run {
  /** The ideographs of the run without the separators between them. */
  text: string;
  /** For each ideograph the offset behind it. */
  ends: number[];
  end: number;
}

/** Reads up to four ideographs, over separators, as OCR and lists break names apart. */
function readRun(text: string, start: number): Run {
  const run: Run = { text: '', ends: [], end: start };
  while (run.end < text.length && run.ends.length < LONGEST_RUN && run.end - start < RUN_REACH) {
    const char = text.charAt(run.end);
    if (IDEOGRAPH.test(char)) {
      run.text += char;
      run.ends.push(run.end + 1);
    } else if (!SEPARATOR.test(char)) break;
    run.end += 1;
  }
  return run;
}

function hasRoleCue(text: string, { start, end }: TextSpan): boolean {
  const before = text.slice(Math.max(0, start - ROLE_REACH), start);
  const after = text.slice(end, end + ROLE_REACH);
  if (ROLE_CUE.test(before + after)) return true;
  return (/[、，,]\s*$/.test(before) || /^[、，,]/.test(after)) && SPEECH_CUE.test(after);
}

function hasPersonCue(text: string, { start, end }: TextSpan): boolean {
  const before = text.slice(Math.max(0, start - PERSON_REACH), start);
  const after = text.slice(end, end + PERSON_REACH);
  return (
    ENUMERATOR_BEFORE.test(before) ||
    BRACKETED_NUMBER_BEFORE.test(before) ||
    PERSONAL_DATA_AFTER.test(after) ||
    PERSON_CUE.test(before + after)
  );
}

/** Whether a candidate reads as part of a word, a place or an organisation. */
function isNoise(text: string, name: string, span: TextSpan): boolean {
  if (STOP_PHRASES.has(name) || includesAny(name, STOP_FRAGMENTS)) return true;
  if (NEVER_A_NAME.some((pattern) => pattern.test(name))) return true;
  if (NEXT_WORD.test(name) && !hasRoleCue(text, span)) return true;
  if (BEGINS_ORGANISATION.test(name + text.slice(span.end, span.end + 8))) return true;
  return IDEOGRAPH.test(text.charAt(span.end)) && IDEOGRAPH.test(text.charAt(span.start - 1));
}

/** Answers whether a span overlaps a known name. The spans asked for must come in text order. */
function occupiedByNames(matches: readonly PIIMatch[]): (span: TextSpan) => boolean {
  const spans = matches
    .filter(({ type }) => type === 'name' || type.startsWith('name_'))
    .map(({ position }) => position)
    .sort((a, b) => a.start - b.start);
  let next = 0;
  let reach = 0;
  return ({ start, end }) => {
    while (next < spans.length && spans[next].start < end) {
      reach = Math.max(reach, spans[next].end);
      next += 1;
    }
    return reach > start;
  };
}

/**
 * Finds names that rules and model missed: short runs of ideographs that begin with a surname and stand where
 * persons stand. The caller appends the result to its matches.
 */
export function FragmentRecomposer(
  text: string,
  matches: readonly PIIMatch[],
  options: FragmentRecomposerOptions,
): PIIMatch[] {
  const added: PIIMatch[] = [];
  if (!options.enabled) return added;
  const isOccupied = occupiedByNames(matches);
  const maxAdd = options.maxAdd ?? DEFAULT_MAX_ADD;

  let at = 0;
  while (at < text.length && added.length < maxAdd) {
    if (!IDEOGRAPH.test(text.charAt(at))) {
      at += 1;
      continue;
    }
    const start = at;
    const run = readRun(text, start);
    at = Math.max(start + 1, run.end);

    if (run.ends.length < 2 || /某|的|[个等]$/.test(run.text)) continue;
    const surname = matchSurname(run.text);
    if (!surname) continue;
    // A surname of two characters may carry a given name of two; what follows must not belong to another word.
    const longest = surname.length > 1 && !IDEOGRAPH.test(text.charAt(run.end)) ? LONGEST_RUN : 3;
    const candidateEnd = run.ends[Math.min(longest, run.ends.length) - 1];
    if (isOccupied({ start, end: candidateEnd })) continue;

    const name = text
      .slice(start, candidateEnd)
      .replace(BEHIND_MARK, '')
      .replace(TRAILING_NOISE, '')
      .trimEnd();
    const span = { start, end: start + name.length };
    if (name.length < 2 || /[、，。；;：:]/.test(name)) continue;

    const isListed = options.blacklist?.has(name) ?? false;
    if (isListed && !(isPlausibleShortName(name) && hasRoleCue(text, span))) continue;
    if (isNoise(text, name, span)) continue;
    if (options.requireContext !== false && !isListed && !hasPersonCue(text, span)) continue;

    added.push({
      type: 'name_cn',
      original: name,
      position: span,
      confidence: CONFIDENCE,
      meta: { source: 'fragment_recomposer' },
    });
  }
  return added;
}
