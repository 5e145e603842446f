import { isDictionaryWord, wordStarts } from '#main/entities/dictionary.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

/** 发展路⟧径, 创新路⟧线, 建设路⟧灯; but 人民路⟧线下门店, 人民路⟧面馆 and 人民路⟧演艺吧 stand in that road. */
const REST_OF_WORD =
  /^(?:路(?:[径子]|程(?![某家])|演(?![艺播出])|灯(?![具饰箱])|线(?![上下])|面(?!馆))|街头|道理)/;
const LONGEST_REST = 3;

/** Whether the name of a road stands there only by chance: 发展路 in 发展路径. Roads are called by words of the language. */
export function isInsideWord(text: string, { start, end }: TextSpan): boolean {
  if (!REST_OF_WORD.test(text.slice(end - 1, end + 2))) return false;
  // 建设路⟧面积, 建设路⟧子女: the next word begins behind the road.
  const isNextWord = wordStarts(text.slice(start, end + LONGEST_REST)).has(end - start);
  return (
    (!isNextWord || text.startsWith('路演', end - 1)) &&
    isDictionaryWord(text.slice(start, end).replace(/大?[道街路]$/, ''))
  );
}
