// 职称教授单位青禾研究院电话0571…地址云杉楼305研究方向…: text that was copied from a page has lost its line breaks, and its labels alone
// tell where an address or a firm begins and ends.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const LABELS =
  '研究(?:方向|领域|兴趣)|个人(?:简介|主页)|职[务称位]|联系方式|(?:联系|办公)?电话|手机|传真|电子邮[箱件]|邮[箱编件]|E-?mail|网址|主页|单位|(?:办公|通[讯信]|联系)?地址';
const LABEL = new RegExp(LABELS, 'g');
/** In a sentence stand fewer of them. */
const FEWEST_LABELS = 3;
const NO_VALUE = '[和与及或是为在不请等见填写需应搬、，]|变更|信息(?:有|[不错])';
const partBehind = (label: string, part: string) =>
  new RegExp(`${label}[:：]?\\s?(?!\\s|${LABELS}|${NO_VALUE})(${part})(?=\\s?(?:${LABELS}))`, 'g');
/** 云杉楼305, 38 Willow Road */
const PLACE = partBehind('地址', '(?=[^\\n]{0,40}?[\\d楼室路街号巷区园])[^\\n，。；;：:到并的]{3,60}?');
const FIRM = partBehind('单位', '[\\u4e00-\\u9fa5（）()|/]{3,30}?[院所系部处局室司校学心]');

export function labelledPartsIn({ target, value, start }: RecognitionSpan): PIIMatch[] {
  if (target !== 'value' || !/地址|单位/.test(value)) return [];
  if (new Set(value.match(LABEL)).size < FEWEST_LABELS) return [];
  const found = (type: string, pattern: RegExp) =>
    [...value.matchAll(pattern)].flatMap(({ 0: labelled, 1: parts, index }) => {
      const from = start + index + labelled.length - parts.length;
      // 工学院|云舟学院. The engine reads on into the next label.
      return [...parts.matchAll(/[^|]+/g)].map(({ 0: original, index: at }) => {
        const position = { start: from + at, end: from + at + original.length };
        return tableMatch(type, original, position, { excelFieldEvidence: true });
      });
    });
  return [...found('address', PLACE), ...found('org_name', FIRM)];
}
