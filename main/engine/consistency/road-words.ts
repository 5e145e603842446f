import { isDictionaryWord } from '#main/entities/dictionary.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

/** 发展路⟧径, 创新路⟧线, 建设路⟧灯; but 人民路⟧线下门店 and 人民路⟧面馆 stand in that road. */
const REST_OF_WORD = /^(?:路(?:[径演灯程子]|线(?![上下])|面(?!馆))|街(?:道(?![办社])|头)|道理)/;

/** Whether the name of a road stands there only by chance: 发展路 in 发展路径. Roads are called by words of the language. */
export function isInsideWord(text: string, { start, end }: TextSpan): boolean {
  return (
    REST_OF_WORD.test(text.slice(end - 1, end + 2)) &&
    isDictionaryWord(text.slice(start, end).replace(/大?[道街路]$/, ''))
  );
}
