// 林聘 and 高训 look like 复聘 and 集训. The careful list of surnames leaves out those that begin ordinary words as well.
import { isDictionaryWord } from '#main/entities/dictionary.ts';

const MAY_BE_NAMED =
  /^(?:[林叶高程田江石熊武夏洪温庄黎向曾董钟付龙毛邵戴]\p{Script=Han}{1,2}|白[^裙裤衫鞋袜帽瓶罐桶钉漆])$/u;
/** 阿税 and 老聘, as their colleagues call them */
const CALLED = /^[阿老]\p{Script=Han}$/u;

/** Of a word of two or three characters. */
export const hasOtherSurname = (text: string): boolean =>
  CALLED.test(text) || (MAY_BE_NAMED.test(text) && !isDictionaryWord(text));
