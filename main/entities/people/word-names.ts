// 成功, 方向 and 江山 are names of some people and words of every contract. Where the text holds such a word again, only the
// words around it say whether it means the person.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isDictionaryWord, wordStarts } from '../dictionary.ts';
import { BlacklistManager } from '../word-lists.ts';

// 由成功, 原告成功
const BEFORE = /(?:^|[^\u4e00-\u9fa5]|[和与及向由被把给让找跟同叫为替供人方员长师])$/;
// 成功签收, 成功的妻子
const BEHIND =
  /^(?:$|[^\u4e00-\u9fa5]|[和与及向由被把给让于在未不称说是系已将曾也均遂又]|签|应(?!用)|持[股有]|名下|先生|女士|之[父母妻夫子女]|的[父母妻夫子女丈诉账帐手电银签])/;

/** 金明死亡, 高原籍贯: what only a person does or has, whatever stands in front. */
const PERSON_BEHIND =
  /^(?:死亡|去世|受伤|怀孕|住院|醉酒|驾[车驶]|乘坐|认[为可识]|承认|反映|介绍|回忆|指认|[医律教老法]师|医生|经理|主任|每[天日]|辩称|诉称|陈述|供述|否认|主张|拒[不绝]|报[警案]|籍贯|区别|[到出]庭|[不未]还|送[往医至]|借[款给走]|还款|欠款|转账|头部|身[体份]|家[属中人])/;

export type PlaceTest = (text: string, span: TextSpan) => boolean;

/** 高总价, but neither 高总部署 nor 高总额外 */
const TOTAL_BEHIND = /^.总(?:[价量局]|额(?!外)|部(?![署门分]))/;
/** 于总公司, 于某日, 经某些部门, but neither 高总公司的人 nor 于某日前 and 于某种植 */
const WORD_WITH_LEAD =
  /^[于经应向时从](?:总公司|某(?:些|项|日(?![常前夜])|地(?!址)|类(?!似)|种(?![植田地菜花树粮])))/;

/** Whether what looks like a name ends inside the next word. */
export function endsInsideWord(text: string, { start, end }: TextSpan): boolean {
  const around = text.slice(start, end + 2);
  return end - start === 2 && (TOTAL_BEHIND.test(around) || WORD_WITH_LEAD.test(around));
}

/** 武侯区, 江山市: a place, also where somebody is called 武侯. */
const PLACE_BEHIND = /^(?:区(?![分别])|县|市(?!场)|镇(?![定静])|籍(?!贯))/;
/** 未成功, 取得成功, 早高峰, 成功率 */
const WORD_BEFORE = /(?:[未不没早晚]|[取获]得)$/;
const WORD_BEHIND = /^(?:率|期(?!间)|地(?!址))/;

const ONLY_THEN = /^方[可能]$/;
/** 甲方可解除合同 */
const PARTY_BEFORE = /[甲乙丙丁戊双贵]$/;
/** 付款后方可提货, 经双方同意，方可转让, 承租方可续租, but neither 随后方可离开 nor 同意方可离开 */
const CONDITION_BEFORE =
  /(?:(?<![随此然事])后|[日时]起|合格|完毕|[缴付还结]清|[款费]|经.{1,10}(?:同意|批准|许可|授权|确认|通过)|[对我各买卖供需租托包一两三])[，,]?$/;
const EFFECT_BEHIND = /^(?:生效|有效|成立|施行|视为)/;

/** Whether the language has a word that is written like the name. */
export const isAlsoWord = (name: string): boolean => isDictionaryWord(name) || ONLY_THEN.test(name);

/** 方可, which also says "only then", stands as that word. */
export function meansOnlyThen(text: string, { start, end }: TextSpan): boolean {
  if (!ONLY_THEN.test(text.slice(start, end))) return false;
  const before = text.slice(Math.max(0, start - 14), start);
  const behind = text.slice(end, end + 3);
  if (PARTY_BEFORE.test(before) || EFFECT_BEHIND.test(behind)) return true;
  return (
    CONDITION_BEFORE.test(before) &&
    !/^的/.test(behind) &&
    !BEHIND.test(behind) &&
    !PERSON_BEHIND.test(behind)
  );
}

/**
 * Tells whether a name that was found elsewhere means somebody here, too. Without a sign against it, it does: a word
 * that is hidden in error costs a click, but 随后高峰到公司 must not stay readable.
 */
export function repeatedNameTest(name: string): PlaceTest {
  const meansPerson = namePlaceTest(name);
  const isWord = isDictionaryWord(name);
  const isListed = BlacklistManager.getInstance().isNameBlacklisted(name);
  return (text, span) => {
    const behind = text.slice(span.end, span.end + 2);
    if (PLACE_BEHIND.test(behind) || endsInsideWord(text, span) || meansOnlyThen(text, span)) return false;
    const isUsedAsWord =
      isListed ||
      (isWord &&
        (WORD_BEFORE.test(text.slice(Math.max(0, span.start - 2), span.start)) || WORD_BEHIND.test(behind)));
    return !isUsedAsWord || meansPerson(text, span);
  };
}

/** Tells whether the words around a place show that somebody is meant there. */
export function namePlaceTest(name: string): PlaceTest {
  if (!isDictionaryWord(name)) return () => true;
  return (text, { start, end }) => {
    const behind = text.slice(end, end + 3);
    if (PERSON_BEHIND.test(behind)) return true;
    return BEFORE.test(text.slice(Math.max(0, start - 1), start)) && BEHIND.test(behind);
  };
}

const REACH = 4;

/** 大成 in 最大成本: the end of one word and the beginning of the next. */
export function isBetweenWords(text: string, { start, end }: TextSpan): boolean {
  const from = Math.max(0, start - REACH);
  const starts = wordStarts(text.slice(from, end + REACH));
  return !starts.has(start - from) && !starts.has(end - from);
}
