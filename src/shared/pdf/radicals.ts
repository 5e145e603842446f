// A browser that prints a page names some characters by the radical that looks the same: ⻢ in place of 马, ⼈ in place of
// 人. No rule and no search would find a name that is written so.
const RADICALS = /[\u2e80-\u2fdf]/g;
/**
 * Those to which Unicode itself gives no character, each with the one that it stands for. To ⼾ it gives 戶, but only the
 * fonts for simplified Chinese have one glyph for the radical and a character, which is 户.
 */
const PAIRS =
  '⼾户⺎兀⺒巳⺓幺⺟母⺠民⻁虎⻄西⻅见⻆角⻉贝⻋车⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻪黾⻬齐⻮齿⻰龙⻳龟';
const CHARACTERS = new Map(
  Array.from({ length: PAIRS.length / 2 }, (_, at) => [PAIRS[2 * at], PAIRS[2 * at + 1]]),
);

/** As long as the text that came in. */
export const withoutRadicals = (text: string): string =>
  text.replace(RADICALS, (radical) => CHARACTERS.get(radical) ?? radical.normalize('NFKC'));
