// This is to certify that Yu Lan, registered byLinXiao Zhou: Chinese names in an English text. The model misses some, most of all
// where recognition has lost the blanks around them.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';

const INITIAL = '(?:[zcs]h|[bpmfdtnlgkhjqxrzcsyw])?';
const FINAL = '(?:[iu]ang|iong|ueng|[aeio]ng|ia[no]|uai|uan|a[ino]|e[inr]|i[aenu]|ou|u[aeino]|ve|[aeiouv])';
const SYLLABLES = new RegExp(`^(?:${INITIAL}${FINAL}){1,3}$`, 'i');
const SURNAME =
  /^(?:Zhao|Qian|Sun|Li|Zhou|Wu|Zheng|Wang|Feng|Chen|Wei|Jiang|Shen|Han|Yang|Zhu|Qin|Xu|He|Lu|Lyu|Lv|Shi|Zhang|Kong|Cao|Yan|Hua|Jin|Tao|Xie|Zou|Yu|Su|Pan|Ge|Fan|Peng|Ma|Miao|Fang|Ren|Yuan|Liu|Tang|Lei|Luo|Hao|Chang|Fu|Kang|Gu|Meng|Huang|Mu|Xiao|Yin|Yao|Shao|Mao|Dai|Song|Pang|Xiong|Ji|Shu|Qu|Xiang|Dong|Liang|Du|Ruan|Lan|Jia|Guo|Mei|Lin|Zhong|Qiu|Gao|Xia|Cai|Tian|Hu|Ling|Wan|Guan|Mo|Deng|Hong|Zuo|Cui|Gong|Cheng|Xing|Pei|Hou|Ning|Gan|Bai|Ye|Long|Wen|Zeng|Qi|Ding|Duan|Bian)$/i;
/** Hong Kong and Xi An have the form of a name, too. */
const PLACE =
  /^(?:Hong ?Kong|Xi ?An|Shang ?Hai|Bei ?Jing|Nan ?Jing|He ?Nan|He ?Bei|Hu ?Nan|Hu ?Bei|Yun ?Nan|Hai ?Nan|Jiang ?Su|Jiang ?Xi|Fu ?Jian|Guang ?(?:Dong|Xi|Zhou)|Shan ?(?:Dong|Xi)|Zhe ?Jiang|Si ?Chuan|Gui ?Zhou|Hang ?Zhou|Su ?Zhou|Zheng ?Zhou|Lan ?Zhou|Fu ?Zhou|Xia ?Men|Da ?Lian|Wu ?Han|Cheng ?Du|Shen ?Zhen|Tian ?Jin|Chong ?Qing|Ji ?Nan)$/i;

const WORD = '[A-Z][a-z]{1,5}(?:[A-Z]?[a-z]{1,6})?';
const NAME = `(?<name>${WORD}(?:,? ${WORD}){1,2})(?![A-Za-z])`;
const INTRODUCED = [
  // certify that Yu Lan, registered byLinXiao Zhou
  new RegExp(
    `(?<![A-Za-z])(?:(?:certify|certifies|certified|prove|confirm) ?that|(?:registered|signed|issued|prepared|approved|written|completed|submitted|owned|paid|held) ?by|undersigned,?|awarded ?to|granted ?to|presented ?to|employee|student|candidate|applicant|Registrant|Applicant|Student|Candidate|Holder|Author)[ \\t]*[:：]?\\s{0,2}${NAME}`,
    'dg',
  ),
  // Yours sincerely, Yu Lan
  new RegExp(`(?:[Ss]incerely|[Ff]aithfully|[Tt]ruly|[Rr]egards)(?: yours)?,?[\\s_.]{1,12}${NAME}`, 'dg'),
  // Yu Lan, male, born on
  new RegExp(
    `(?<![A-Za-z])${NAME}(?=[ \\t]?[,(（，][ \\t]?(?:(?:[Ff]e)?[Mm]ale|born|gender|ID|passport)\\b)`,
    'dg',
  ),
];

function isPinyinName(name: string): boolean {
  const parts = name.split(/[ ,]+|(?<=[a-z])(?=[A-Z])/);
  return (
    !PLACE.test(name) &&
    parts.every((part) => SYLLABLES.test(part)) &&
    (SURNAME.test(parts[0]) || SURNAME.test(parts.at(-1)!))
  );
}

export function findPinyinNames(text: string): PIIMatch[] {
  return INTRODUCED.flatMap((pattern) => [...text.matchAll(pattern)]).flatMap(({ groups, indices }) => {
    const [start, end] = indices!.groups!.name!;
    if (!isPinyinName(groups!.name!)) return [];
    return asIntroduced(nameMatch(text, { start, end }, CONFIDENCE.bounded, 'nickname'));
  });
}
