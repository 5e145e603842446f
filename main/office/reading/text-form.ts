import { isBetweenWords, REST_OF_ORGANISATION } from '#main/canonical/text-normalisation.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';

/** 邵云鹏 文章: a gap with two characters on either side divides words; 张 三 is one word spread out. */
const BETWEEN_WORDS = /(?<=[\u4e00-\u9fff]{2})[^\S\n]+(?=[\u4e00-\u9fff]{2})/;
const BLANKS = /(?<=[\u4e00-\u9fff])[^\S\n]+/g;
/** 北京市 朝阳区, 岚峰矿业 有限公司: the rules know an address or an organisation only in one piece. */
const NOT_BEHIND_PLACE = /(?<![省市区县镇乡村路街道巷])/;
const WORD_GAP = new RegExp(
  `${NOT_BEHIND_PLACE.source}${BETWEEN_WORDS.source}(?!${REST_OF_ORGANISATION.source})`,
);

/**
 * The form in which the text of a Word file is scanned. Between Chinese characters the comparison form drops all
 * white space, and two names of a list would become one that stands nowhere in the document.
 */
export function normalizeDocxText(text: string): string {
  return text
    .split('\n')
    .map((line) => line.split(WORD_GAP).flatMap(splitAtWideBlanks).map(normalizeForMatch).join(' '))
    .join('\n');
}

/** 姚　远　　连　战, as names stand under a record */
function splitAtWideBlanks(text: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  for (const { 0: blanks, index } of text.matchAll(BLANKS)) {
    const end = index + blanks.length;
    if (!isBetweenWords(text, index, end)) continue;
    pieces.push(text.slice(start, index));
    start = end;
  }
  return [...pieces, text.slice(start)];
}
