// 顾 | 晓雯 below 姓 | 名: address books keep the two parts of a name apart.
import { isNoValue } from './field-values.ts';

const PARTS: readonly RegExp[] = [
  /^(?:姓氏?|(?:last|sur|family)name)$/,
  /^(?:名字?|(?:first|given|fore)name)$/,
];
const plain = (heading: string): string =>
  heading
    .replace(/[（(].*/s, '')
    .replace(/[^\p{L}]/gu, '')
    .toLowerCase();

/** The headings of such columns. Without the other, 名字 may head goods, and 名 is what a scan has left of 名称. */
export function headingsOfNameParts(headings: Iterable<string>): ReadonlySet<string> {
  const all = [...new Set(headings)];
  const found = PARTS.map((part) => all.filter((heading) => part.test(plain(heading))));
  return new Set(found.every(({ length }) => length > 0) ? found.flat() : []);
}

/** 磊, which is no name elsewhere */
export const mayBeNamePart = (text: string): boolean =>
  /^\p{Script=Han}{1,3}$/u.test(text) && !isNoValue(text);
