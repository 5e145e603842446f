// 成功, 方向 and 江山 are names of some people and words of every contract. Where the text holds such a word again, only the
// words around it say whether it means the person.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isDictionaryWord } from '../dictionary.ts';

// 由成功, 原告成功
const BEFORE = /(?:^|[^\u4e00-\u9fa5]|[和与及向由被把给让找跟同叫为替供人方员长师])$/;
// 成功签收, 成功的妻子
const BEHIND =
  /^(?:$|[^\u4e00-\u9fa5]|[和与及向由被把给让于在未不称说是系已将曾也均遂又]|签|应(?!用)|持[股有]|名下|先生|女士|之[父母妻夫子女]|的[父母妻夫子女丈诉账帐手电银签])/;

/** Tells whether a name that was found elsewhere also means somebody at a place of a text. */
export function namePlaceTest(name: string): (text: string, span: TextSpan) => boolean {
  if (!isDictionaryWord(name)) return () => true;
  return (text, { start, end }) =>
    BEFORE.test(text.slice(Math.max(0, start - 1), start)) && BEHIND.test(text.slice(end, end + 3));
}
