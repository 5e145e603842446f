// OCR puts spaces where a line has none: between the characters of one Chinese word and between Chinese and
// Latin text. They are dropped from the text that detection reads.

import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** The two characters on either side of a space that never belongs there. */
const WORD_PAIRS = new Set([
  '有限',
  '责任',
  '股份',
  '公司',
  '集团',
  '银行',
  '支行',
  '分行',
  '法院',
  '检察',
  '律师',
  '事务',
  '会计',
  '机械',
  '煤矿',
  '装备',
  '电气',
  '煤机',
  '社会',
  '信用',
  '代码',
  '身份',
  '证号',
  '住所',
  '住址',
  '地址',
  '执行',
  '裁定',
  '判决',
  '单位',
  '数量',
  '单价',
  '金额',
  '税额',
  '合计',
  '小计',
]);

/** 联 系 人：, which a form sets as wide as its longest label */
const WIDE_LABEL = /(?<![\u3400-\u9FFF])[\u3400-\u9FFF](?: [\u3400-\u9FFF]){1,5}(?= ?[:：])/g;

/** A space near one of these words is taken for a reading error too. */
const CONTEXT_WORDS = [
  '有限责任公司',
  '股份有限公司',
  '有限公司',
  '集团公司',
  '集团有限公司',
  '律师事务所',
  '会计师事务所',
  '统一社会信用代码',
  '身份证号',
  '公民身份号码',
];
const CONTEXT_LENGTH = 8;

// A run of white space, in which line breaks, tabs and the like always stay.
const WHITE_SPACE = /\s+/g;
const KEPT_WHITE_SPACE = /[\n\r\t\f\v\u2028\u2029]/;
const LATIN_OR_DIGIT = /[0-9A-Za-z]/;
const IDEOGRAPH = /[\u3400-\u9FFF]/;

export function shouldDropOcrWhitespace(
  text: string,
  index: number,
  previous: string,
  next: string,
): boolean {
  if (!previous || !next) return false;
  if (WORD_PAIRS.has(previous + next)) return true;
  if (LATIN_OR_DIGIT.test(previous) && IDEOGRAPH.test(next)) return true;
  if (IDEOGRAPH.test(previous) && LATIN_OR_DIGIT.test(next)) return true;
  const around =
    text.slice(Math.max(0, index - CONTEXT_LENGTH), index) +
    text.slice(index + 1, index + 1 + CONTEXT_LENGTH);
  const context = withoutSpace(around);
  return CONTEXT_WORDS.some((word) => context.includes(word));
}

/**
 * The text without reading-error spaces and, for each character that stays, its offset in the input.
 * @param written The offsets of spaces that are none, since they part the cells of a table.
 */
export function normalizeOcrDetectionText(
  text: string,
  written?: ReadonlySet<number>,
): { text: string; offsetMap: number[] } {
  const dropped: number[] = [];
  const inLabel = new Set<number>();
  // But not 李 明 王 芳：
  for (const { 0: label, index } of text.matchAll(WIDE_LABEL))
    if (fieldNamed(withoutSpace(label)) !== undefined)
      for (let at = 1; at < label.length; at += 2) inLabel.add(index + at);
  for (const { 0: run, index: runStart } of text.matchAll(WHITE_SPACE)) {
    const runEnd = runStart + run.length;
    const previous = text.charAt(runStart - 1);
    const next = text.charAt(runEnd);
    for (let index = runStart; index < runEnd; index++) {
      const isKept = written?.has(index) || KEPT_WHITE_SPACE.test(text[index]);
      if (isKept) continue;
      if (inLabel.has(index) || shouldDropOcrWhitespace(text, index, previous, next)) dropped.push(index);
    }
  }
  return withoutOffsets(text, dropped);
}

function withoutOffsets(text: string, dropped: readonly number[]): { text: string; offsetMap: number[] } {
  // Of its full length at once: a document has one such list for each of its lines, and keeps them all.
  const offsetMap = new Array<number>(text.length - dropped.length);
  const pieces: string[] = [];
  let start = 0;
  let length = 0;
  for (const end of [...dropped, text.length]) {
    pieces.push(text.slice(start, end));
    for (let offset = start; offset < end; offset++) offsetMap[length++] = offset;
    start = end + 1;
  }
  return { text: pieces.join(''), offsetMap };
}
