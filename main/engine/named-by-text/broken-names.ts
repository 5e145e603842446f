// 法定代表人：莫文⏎澜, 软件专业辛 桐桐同学: recognition breaks a name over a gap or a line end. The name model then sees its first half at
// best, and the other would stay readable.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { fieldNamed, isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';
import { ROLES, TITLES } from './person-roles.ts';

const PIECES =
  '(?<name>(?<first>[\\u4e00-\\u9fa5]{1,3})[ \\t\\u3000]{0,2}(?:[ \\t\\u3000]|\\r?\\n)[ \\t\\u3000]{0,2}(?<second>[\\u4e00-\\u9fa5]{1,2}))';
const ADDRESSED = '同[学志]|先生|女士|老师';
const BROKEN_NAMES = [
  new RegExp(
    `(?:法定代表人|负责人|经营者(?:姓名)?|姓\\s?名|投资\\s?人|指导[老教]师|导师|[交收付缴]款人|联系人|经办人|申请人|持[证有]人|发明人|户名)[ \\t\\u3000]*[：:]?\\s{0,3}${PIECES}(?=\\s|[，,。；;、（(]|$|${ADDRESSED})`,
    'dg',
  ),
  new RegExp(`(?:专业|[班校系院有明]|大学|(?<![\\u4e00-\\u9fa5]))${PIECES}(?=${ADDRESSED})`, 'dg'),
];
/** 辛桐⏎电　话：, 辛桐⏎地 址: the first character of the next label */
const REST_OF_LABEL =
  /^[ \t\u3000]+([\u4e00-\u9fa5])[ \t\u3000]*(?:[：:]|[ \t\u3000](?![\u4e00-\u9fa5]{0,2}[\s，。]))/;
/** 辛桐⏎男, 辛桐⏎二〇二三年, 辛桐 章 */
const NO_GIVEN_NAME = /^[男女汉满回章等人员号住签字元年月日是否有无证专代一二三四五六七八九十〇零]$/;

function isOneName(first: string, second: string): boolean {
  const name = first + second;
  const surname = matchSurname(name, 'full');
  if (surname === undefined || name.length - surname.length > 2 || NO_GIVEN_NAME.test(second)) return false;
  if ([name, first, second].some((text) => ROLES.includes(text) || TITLES.includes(text))) return false;
  // 辛桐⏎性别, and 辛桐 莫澜, who are two
  if (second.length === 2 && (fieldNamed(second) !== undefined || isDictionaryWord(second))) return false;
  return (
    fieldNamed(name) === undefined && !NON_PERSON_NAME_WORDS.has(name) && !NON_PERSON_NAME_WORDS.has(first)
  );
}

export function findBrokenNames(text: string): PIIMatch[] {
  return BROKEN_NAMES.flatMap((pattern) => [...text.matchAll(pattern)]).flatMap(({ groups, indices }) => {
    const [start, end] = indices!.groups!.name!;
    // 姓名：辛桐⏎试，取得: the sentence beside the name goes on.
    const isSentence = text.slice(start, end).includes('\n') && /[，,、]/.test(text.charAt(end));
    // 王 明 性 别：男, where 别 ends no label that begins with 明
    const rest = REST_OF_LABEL.exec(text.slice(end, end + 16))?.[1];
    const isLabel =
      rest !== undefined && groups!.second!.length === 1 && isListedLabel(groups!.second! + rest);
    return !isSentence && !isLabel && isOneName(groups!.first!, groups!.second!)
      ? asIntroduced(nameMatch(text, { start, end }, CONFIDENCE.bounded, 'nickname'))
      : [];
  });
}
