// 与 Tom Reed, 远川汽车合作, Kelmar机器人研究员: the model takes along what a sentence says of a name.
import { TRADES_ONLY } from '#main/engine/names/bounds/org-name-start.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { isPersonsName } from './sheet-structure.ts';

/** Before a name in Latin letters, where no Chinese name can begin */
const BEFORE_LATIN = /^(?:[与和及由跟同]|以及)\s*(?=[A-Z][a-z])/;
/** Tom Reed & Theo Grant 创立 */
const BEHIND_LATIN = /(?<=[a-z])\s*(?:联合)?(?:创[始立办建]人?|参与|主导)$/;
/** 存中行, 结汇转建行 */
const BEFORE_BANK = /^(?:[结购]汇|提现)?[存转][入到]?(?=(?:中国)?[工农中建交招]商?银?行)/;
/** 青禾投资 is a firm, 青禾合作 is none. */
const VERB_BEHIND = /(?<=..)(?:联合|战略)?(?:合作|孵化|创办|创立|收购|入股)$/;
/** Of Kelmar机器人研究员, and of Kelmar机 where the model stops earlier */
const POST_BEHIND =
  /^([A-Z][\w.&'-]*(?: [A-Z][\w.&'-]*){0,3})\s*(?:机器人|人工智能|软件|硬件|算法|产品|技术|市场|销售|高级|资深|首席|联合|前)*(?:研究员|工程师|科学家|负责人|创始人|经理|总监|总裁|主管|顾问)$/u;

/** Kelmar机 of Kelmar机器人 */
const CUT_BEHIND = /(?<=^[A-Z][\w.&' -]+)(?![厂店社行院所])\p{Script=Han}$/u;

/** 周一 and 周一上午, but 周一鸣 is somebody. */
export const WEEKDAY =
  '(?:(?:星期|礼拜)[一二三四五六日天]|周[一二三四五六日天](?!(?!第|[至到]周|[上下]午|晚上)\\p{Script=Han}))';
/** 知行楼B307 星期一 6-8节, 知行楼四层 高二04班: when a room is used, and by whom */
const USE_OF_ROOM = new RegExp(
  `(?<=[\\dA-Z楼层室栋座])\\s+(?:${WEEKDAY}|[高初大][一二三四]\\d)[^，,；;、\\n]*$`,
  'u',
);
/** 急售云杉苑三室一厅: what is offered, and how large it is; but 3室101 is a door. */
const OFFERS = /^(?:急|低价|个人)?(?:出[租售]|转让|求[租购]|[急整合][租售])(?![屋房车]|大厦)(?=..)/;
const ROOMS = /(?<=..)\s?[一二两三四五六\d]\s?[室房]\s?[零一二两三\d]\s?厅(?!.*\d.*[\d号室楼栋幢座]).*$/;
/** The 城市 of 苕溪工业区城市更新 */
const CITY_BEHIND = /(?<=..)城市$/;
const PLAN_OF_CITY = /^(?:更新|改造|规划|管理|建设)/;

/** 林晓舟-银行卡: where somebody keeps the money */
const BEFORE_ACCOUNT =
  /^(\p{Script=Han}{2,4})\s*[-－–—_]\s*(?:\p{Script=Han}{0,4}(?:卡|账户)|存款|现金|零钱|余额宝?|微信|支付宝|工资|理财)$/u;

const LONGEST_NAME = 4;

const REACH = 4;
/** Of 青州市第二中学寒假社会实践团 */
const HOLIDAYS = /(?<=..)(?:寒假|[暑寒]期|暑假)(?:特色|专项)?$/u;

const ENDS_LIKE_FIRM =
  /(?:[厂店行院所局馆园校坊站场队厅部业学]|(?:合作|供销|信用|旅行|出版|通讯|杂志|报|农)社)$/;

/** 青禾地铁 for the 青禾地铁库 of 青禾地铁库存: the model has stopped within the next word. But 青禾传媒体验 tells of 青禾传媒. */
function withoutHalfWord(name: string, behind: string): string {
  const last = name.slice(-2);
  if (!/^\p{Script=Han}/u.test(behind) || ENDS_LIKE_FIRM.test(name)) return name;
  if (TRADES_ONLY.test(last) || isDictionaryWord(last)) return name;
  const end = Math.min(REACH, name.length);
  const cut = wordsOf(name.slice(-end) + behind.slice(0, REACH)).find(
    ({ word, index }) => index < end && end < index + word.length,
  );
  const whole = cut ? name.slice(0, name.length - end + cut.index).replace(HOLIDAYS, '') : name;
  return whole.length > 1 ? whole : name;
}

/** The finding without them. What fills its cell is the name as somebody has written it. */
export function withoutWordsBeside(match: PIIMatch, { value, start: from }: RecognitionSpan): PIIMatch {
  const { type, original, position } = match;
  if (type === 'address' && !isWantedByUser(match)) {
    const isPlanned = PLAN_OF_CITY.test(value.slice(position.end - from));
    const offered = OFFERS.exec(original)?.[0].length ?? 0;
    const place = original
      .slice(offered)
      .replace(isPlanned ? CITY_BEHIND : USE_OF_ROOM, '')
      .replace(ROOMS, '');
    const start = position.start + offered;
    return place === original
      ? match
      : { ...match, original: place, position: { ...position, start, end: start + place.length } };
  }
  if ((type !== 'name_cn' && type !== 'org_name') || isWantedByUser(match)) return match;
  const owner = type === 'org_name' ? BEFORE_ACCOUNT.exec(original)?.[1] : undefined;
  if (owner && isPersonsName(owner))
    return {
      ...match,
      type: 'name_cn',
      original: owner,
      position: { ...position, end: position.start + owner.length },
    };
  const isWhole = original === value.trim();
  const before = (BEFORE_LATIN.exec(original) ?? BEFORE_BANK.exec(original))?.[0].length ?? 0;
  const rest = original.slice(before).replace(BEHIND_LATIN, '');
  const behind = value.slice(position.end - from);
  const goesOn = /^\p{Script=Han}/u.test(behind);
  const uncut = () => (goesOn ? rest.replace(CUT_BEHIND, '') : rest);
  const ofFirm = () =>
    POST_BEHIND.exec(rest)?.[1] ?? (isSureFinding(match) ? uncut() : withoutHalfWord(uncut(), behind));
  const bare = type === 'org_name' && !isWhole ? ofFirm() : rest;
  // In a column of names 远川汽车合作 beside others passes for somebody.
  const mayBeFirm = type === 'org_name' || rest.length > LONGEST_NAME;
  const name = mayBeFirm && !isWhole ? bare.replace(VERB_BEHIND, '') : bare;
  if (name === original) return match;
  const start = position.start + before;
  return { ...match, original: name, position: { ...position, start, end: start + name.length } };
}
