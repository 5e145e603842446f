import { COMPOUND_SURNAMES, surnameAtStart } from '#shared/entities/surnames.ts';

/** "conservative" knows only surnames that seldom begin an ordinary word. */
export type SurnameMode = 'full' | 'conservative';

const CONSERVATIVE: ReadonlySet<string> = new Set([
  ...COMPOUND_SURNAMES,
  ...'赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜戚谢邹喻柏水窦章云苏潘葛范彭郎鲁韦昌马苗凤花方俞任袁',
  ...'柳酆鲍史唐费廉岑薛雷贺倪汤滕殷罗毕郝邬安常乐于时傅皮卞齐康伍余元卜顾孟平黄和穆萧尹宋屈段狄邱龚丁',
  ...'刘徐胡郭梁邓谭廖蔡赖陆姚崔汪贾卢杜莫翟骆肖闫邢裴聂覃阎侯',
]);

const NOT_A_PERSON =
  /代理|董事|经理|法定|代表|诉讼|借贷|保证|合作|支付|抗辩|邀请|加入|原审|上诉|被上|法院|公司|集团|合伙|书记|审判|项目|问题|证据|原告|被告/;
const PLACE_OR_MATTER = /[市区县省路街镇村湾港浦]|[庭院所司部款金额贷讼案房]$/;

/** The surname at the start of a text. */
export function matchSurname(text: string, mode: SurnameMode = 'conservative'): string | undefined {
  return surnameAtStart(text, mode === 'full' ? undefined : CONSERVATIVE);
}

/** 是 and 有 answer whether somebody has signed. */
const ANSWER = /^[是有同通全成]$/;

/** Some lists of people have no more than 甘. */
export const isLoneSurname = (text: string): boolean =>
  matchSurname(text, 'full') === text && !ANSWER.test(text);

/** Whether a text of two to four ideographs looks like a person's full name. */
export function isPlausibleShortName(text: string): boolean {
  if (!/^[一-龥]{2,4}$/.test(text)) return false;
  const surname = matchSurname(text, 'full');
  if (!surname) return false;
  const givenLength = text.length - surname.length;
  return givenLength >= 1 && givenLength <= 2 && !NOT_A_PERSON.test(text) && !PLACE_OR_MATTER.test(text);
}
