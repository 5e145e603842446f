// 青州市云岭县\n\n民族 and Harbour Street, Singapore\nEmail: the name model reads an address on into the label of the next field.
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

const GAP = /\s+/g;
/** Email:, Branch Address:, 联系电话： */
const LABEL_LINE = /^(?:[A-Za-z][A-Za-z .-]{1,24}|\p{Script=Han}{2,8})[ \t]?[：:]/u;
const LONE_WORD = /^(\p{Script=Han}{2,8})(?=[\s：:]|$)/u;
/** 解放路 学校 3号楼 goes on behind the word. */
const GOES_ON = /[路村弄号栋幢楼室]/;
/** 单元 and 小区 may be the end of a wrapped address. */
const PART_OF_ADDRESS = /[省市区县镇乡村楼栋层室号房园院城厦场店厅]$|单元/;
const SHORTEST = 3;
/** Behind a longer rest the address goes on: 分公司 经营场所\n深圳市… */
const LONGEST_REST = 10;

/** 8号甲 + 、乙双方根据 */
const PARTIES = /^[、，]?乙/;

/** Where an address ends that may hold the next label. */
export function endBeforeLabel(text: string, { start, end }: TextSpan): number {
  if (text[end - 1] === '甲' && PARTIES.test(text.slice(end, end + 2))) return end - 1;
  for (const { 0: gap, index } of text.slice(start, end).matchAll(GAP)) {
    const next = start + index + gap.length;
    if (index < SHORTEST || end - next > LONGEST_REST) continue;
    const line = text.slice(next, next + 32);
    const word = LONE_WORD.exec(line)?.[1];
    const isLabel =
      (gap.includes('\n') && LABEL_LINE.test(line)) ||
      (word &&
        isListedLabel(word) &&
        !PART_OF_ADDRESS.test(word) &&
        !GOES_ON.test(text.slice(next + word.length, end)));
    if (isLabel) return start + index;
  }
  return end;
}
