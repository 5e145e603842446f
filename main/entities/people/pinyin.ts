// Whether Latin letters spell a Chinese name: Lin Xiaozhou, LIN XIAOZHOU, LinXiao Zhou

const INITIAL = '(?:[zcs]h|[bpmfdtnlgkhjqxrzcsyw])?';
const FINAL = '(?:[iu]ang|iong|ueng|[aeio]ng|ia[no]|uai|uan|a[ino]|e[inr]|i[aenu]|ou|u[aeino]|ve|[aeiouv])';
const SYLLABLES = new RegExp(`^(?:${INITIAL}${FINAL}){1,3}$`, 'i');
export const PINYIN_SURNAME =
  /^(?:Zhao|Qian|Sun|Li|Zhou|Wu|Zheng|Wang|Feng|Chen|Wei|Jiang|Shen|Han|Yang|Zhu|Qin|Xu|He|Lu|Lyu|Lv|Shi|Zhang|Kong|Cao|Yan|Hua|Jin|Tao|Xie|Zou|Yu|Su|Pan|Ge|Fan|Peng|Ma|Miao|Fang|Ren|Yuan|Liu|Tang|Lei|Luo|Hao|Chang|Fu|Kang|Gu|Meng|Huang|Mu|Xiao|Yin|Yao|Shao|Mao|Dai|Song|Pang|Xiong|Ji|Shu|Qu|Xiang|Dong|Liang|Du|Ruan|Lan|Jia|Guo|Mei|Lin|Zhong|Qiu|Gao|Xia|Cai|Tian|Hu|Ling|Wan|Guan|Mo|Deng|Hong|Zuo|Cui|Gong|Cheng|Xing|Pei|Hou|Ning|Gan|Bai|Ye|Long|Wen|Zeng|Qi|Ding|Duan|Bian)$/i;
/** Hong Kong and Xi An have the form of a name, too. */
const PLACE =
  /^(?:Hong ?Kong|Xi ?An|Shang ?Hai|Bei ?Jing|Nan ?Jing|He ?Nan|He ?Bei|Hu ?Nan|Hu ?Bei|Yun ?Nan|Hai ?Nan|Jiang ?Su|Jiang ?Xi|Fu ?Jian|Guang ?(?:Dong|Xi|Zhou)|Shan ?(?:Dong|Xi)|Zhe ?Jiang|Si ?Chuan|Gui ?Zhou|Hang ?Zhou|Su ?Zhou|Zheng ?Zhou|Lan ?Zhou|Fu ?Zhou|Xia ?Men|Da ?Lian|Wu ?Han|Cheng ?Du|Shen ?Zhen|Tian ?Jin|Chong ?Qing|Ji ?Nan)$/i;

const SYLLABLE = new RegExp(`^${INITIAL}${FINAL}$`, 'i');
const [LONGEST_SYLLABLE, MOST_SYLLABLES] = [6, 3];

/** qh of qinghe, and both la and ln of lina; none of what no syllables make up */
export function initialsOfSyllables(text: string, most = MOST_SYLLABLES): string[] {
  if (text === '') return [''];
  const found: string[] = [];
  for (let length = 1; most > 0 && length <= Math.min(LONGEST_SYLLABLE, text.length); length++) {
    if (!SYLLABLE.test(text.slice(0, length))) continue;
    for (const rest of initialsOfSyllables(text.slice(length), most - 1)) found.push(text[0] + rest);
  }
  return found;
}

const isPinyinPlace = (text: string): boolean => PLACE.test(text);

export function isPinyinName(name: string): boolean {
  const parts = name.split(/[ ,]+|(?<=[a-z])(?=[A-Z])/);
  return (
    !isPinyinPlace(name) &&
    parts.every((part) => SYLLABLES.test(part)) &&
    (PINYIN_SURNAME.test(parts[0]) || PINYIN_SURNAME.test(parts.at(-1)!))
  );
}
