// By which letters colleagues call somebody: 林青禾 is 林QH, lqh and linqh.
import { comparePinyin } from '#shared/pinyin-order.ts';
import { initialsOfSyllables, PINYIN_SURNAME } from './pinyin.ts';

/** Behind each letter the first character that a Chinese dictionary lists under it */
const FIRST_OF_LETTERS =
  'a吖 b八 c嚓 d咑 e妸 f发 g旮 h哈 j丌 k咔 l垃 m呣 n拏 o喔 p妑 q七 r呥 s仨 t他 w屲 x夕 y丫 z帀'.split(' ');

const known = new Map<string, string>();

/** q of 青 */
function initialOf(character: string): string {
  let initial = known.get(character);
  if (initial === undefined) {
    initial = FIRST_OF_LETTERS.findLast(([, first]) => comparePinyin(character, first) >= 0)?.[0] ?? '';
    known.set(character, initial);
  }
  return initial;
}

/** qh of 青禾 */
export const initialsOf = (text: string): string => Array.from(text, initialOf).join('');

/** As surnames these are read in another way. */
const SURNAMES: Readonly<Record<string, string>> = {
  单: 's',
  翟: 'z',
  曾: 'z',
  查: 'z',
  区: 'o',
  仇: 'q',
  解: 'x',
};

/** zqh of 曾青禾 */
export const initialsOfName = ([surname, ...given]: string): string =>
  (SURNAMES[surname] ?? initialOf(surname)) + given.map(initialOf).join('');

/** lqh of linqinghe, for each way to take it apart */
export function initialsOfSpelledName(text: string): string[] {
  const found: string[] = [];
  for (let length = SHORTEST; length <= LONGEST && length < text.length; length++)
    if (PINYIN_SURNAME.test(text.slice(0, length)) || SURNAMES_IN_LETTERS.has(text.slice(0, length)))
      for (const given of initialsOfSyllables(text.slice(length))) found.push(text[0] + given);
  return found;
}

/** 吕 is spelled in more than one way. */
const SPELLINGS = `
  wang王汪 li李黎厉 zhang张章 liu刘柳 chen陈谌 yang杨羊阳 huang黄 zhao赵 wu吴武伍邬 zhou周 xu徐许 sun孙 ma马 zhu朱祝 hu胡 lin林蔺 guo郭 he何贺和 gao高 luo罗骆
  zheng郑 liang梁 xie谢解 song宋 tang唐汤 deng邓 feng冯封 han韩 cao曹 zeng曾 peng彭 xiao肖萧 cai蔡 pan潘 tian田 dong董 yuan袁 yu于余俞喻虞 ye叶 jiang蒋江姜 du杜
  su苏 wei魏韦卫 cheng程成 lv吕 lyu吕 lu吕卢陆鲁路 ding丁 shen沈申 ren任 yao姚 fu傅付符 zhong钟仲 cui崔 tan谭谈覃 qin秦覃 liao廖 fan范樊 jin金靳 shi石史施师时
  dai戴代 jia贾 xia夏 qiu邱仇丘裘 fang方房 hou侯 zou邹 xiong熊 meng孟蒙 bai白柏 yan阎严颜闫燕 xue薛 yin尹殷 duan段 lei雷 long龙 tao陶 gu顾古谷 mao毛茅 hao郝
  gong龚宫 shao邵 wan万 qian钱 dou窦 chang常 kang康 mo莫 kong孔 xiang向项 ou欧 wen温文闻 zhuang庄 ke柯 ruan阮 weng翁 lan蓝兰 mei梅 niu牛钮 hong洪 qi齐戚祁
  nie聂 zhan詹 zhai翟 ge葛 ning宁 cen岑 qu曲屈瞿 pang庞 lai赖 tu涂屠 bao包鲍 ji季纪吉 miao苗缪 shu舒 tong童佟 ni倪 dan单 shan单 sheng盛 an安 hua华 pei裴 xi席奚
  zuo左 rao饶 guan关管 ling凌 mai麦 mu穆牟
`
  .trim()
  .split(/\s+/);
const SPELLED = SPELLINGS.map((entry) => {
  const letters = entry.replace(/\P{ASCII}+$/u, '');
  return { letters, surnames: entry.slice(letters.length) };
});
const SURNAMES_IN_LETTERS: ReadonlySet<string> = new Set(SPELLED.map(({ letters }) => letters));
const [SHORTEST, LONGEST] = [2, 6];

/** lin of 林, and both lv and lu of 吕 */
export const spellingsOf = (surname: string): string[] =>
  SPELLED.filter(({ surnames }) => surnames.includes(surname)).map(({ letters }) => letters);

/** lin of linqh */
const surnamesBefore = (text: string): string[] => {
  const found: string[] = [];
  for (let length = SHORTEST; length <= LONGEST && length < text.length; length++)
    if (SURNAMES_IN_LETTERS.has(text.slice(0, length))) found.push(text.slice(0, length));
  return found;
};

/** No Chinese syllable begins with the others. */
const INITIALS = /^[a-hj-tw-z]{1,2}$/;
const NUMBER_BEHIND = /\d{1,4}$/;

/** linqh of linqinghe, linqh and linqh02, and of nothing that is no surname with more behind it. */
export function shortLogIns(text: string): string[] {
  const letters = text.replace(NUMBER_BEHIND, '');
  return surnamesBefore(letters).flatMap((surname) => {
    const given = letters.slice(surname.length);
    const initials = INITIALS.test(given) ? [given] : initialsOfSyllables(given);
    return initials.map((letters) => surname + letters);
  });
}

/** Lin Qinghe, Qinghe Mai */
export function isSpelledName(text: string): boolean {
  const parts = text.toLowerCase().split(' ');
  return (
    parts.length === 2 &&
    parts.every((part) => initialsOfSyllables(part).length > 0) &&
    parts.some((part) => SURNAMES_IN_LETTERS.has(part))
  );
}
