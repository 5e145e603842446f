import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';

/** Sheet1, 工作表 2 */
export const isDefaultName = (sheetName: string): boolean => /^(?:Sheet|工作表)\s*\d*$/i.test(sheetName);

/** A phone, or the pseudonym that an export has put there and a restore looks for. */
const LONG_NUMBER_OR_PSEUDONYM = /\d{7}|【/;
const CHINESE = /\p{Script=Han}{2,}/gu;
const FIRM = /(.{2})(?:公司|集团|事务所)/;
/** The dictionary knows the one, and not the others. */
const [WORD_AND_NAME, NO_NAME] = [
  /张三|.{2}(?:有限|股份|律所)/,
  /^(?:[年应]|花名|周计|时薪|高[管新]|文档|万元|易耗|曾用|公积|盘点|代[收付]|计提)/,
];

/** 王芳报销, 华信公司; but not 余额 or 关联公司. A workbook with such a sheet is reviewed for it alone. */
export function mayNameSomebody(sheetName: string): boolean {
  return (
    LONG_NUMBER_OR_PSEUDONYM.test(sheetName) ||
    (sheetName.replace(/\s/g, '').match(CHINESE) ?? []).some(mayHoldName)
  );
}

function mayHoldName(text: string): boolean {
  const firm = FIRM.exec(text)?.[1];
  if (WORD_AND_NAME.test(text) || (firm && !isDictionaryWord(firm))) return true;
  return wordsOf(text).some(({ word, index }, at, all) => {
    // Of a name, the dictionary takes the surname for a word of its own.
    if (matchSurname(word, 'full') !== word || NO_NAME.test(text.slice(index))) return false;
    return isPlausibleShortName(word + (all[at + 1]?.word ?? ''));
  });
}
