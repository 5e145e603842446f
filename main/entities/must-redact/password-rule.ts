import { isPassword, PASSWORD } from '../fields/passwords.ts';
import type { MustRedactRule } from './findings.ts';

const WORD =
  '(?:密\\s?[码碼]|口令|提取[码碼]|(?<![A-Za-z])(?:[Pp]ass(?:word|code|wd)|PASSWORD|[Pp]wd|PWD|(?:[Gg]ate|[Dd]oor) [Cc]ode))';
/** 密码：Xy123456, 初始密码为246810, WiFi密码Tea8899, 账号/密码：linyi77/Xy123456, Gate code #2468, but neither 密码8-20位 nor 密码2031年更换 */
const LABELED = new RegExp(
  `${WORD}(?<sign>\\s?(?:[:：=]|[为是](?:[:：])?)\\s{0,3}|[ \\t]{0,2})(?=(?<value>(?:[\\w.@-]{2,39}\\s?[/／]\\s?)?${PASSWORD}))\\k<value>(?!\\s?[位个次元年月日条种项天]|[:：]|//)`,
  'dg',
);
/** Without a sign between them the next word of a text in English would be one as well. */
const HAS_DIGITS = /\d{4}|[A-Za-z].*\d|\d.*[A-Za-z]/;

/** 账号：linyi77 密码：…, 用户名 linyi77，登录密码…: what else one needs to get in */
const LOG_IN = new RegExp(
  `(?:[账帐賬帳][号號户]|用户名?|工号|(?<![A-Za-z])(?:ID|[Uu]ser(?:name)?|[Aa]ccount))[:：=为是\\s]{0,3}(?<value>[A-Za-z\\d][\\w.@-]{2,39})(?=[\\s,，;；/／、|｜]{1,4}(?:[登初]\\S{1,3})?${WORD})`,
  'dg',
);

/** 账号：linyi77 Xy123456!, root / Xy123456!: the password has no label of its own, but a sign among its letters and digits. */
const BEHIND_LOG_IN =
  /(?:(?:[账帐賬帳][号號户]|用户名?|登[录陆]名|(?<![A-Za-z])(?:[Uu]ser(?:name)?|[Ll]ogin|[Aa]ccount))(?:[：:=为是]|[ \t]){1,3}(?<name>[A-Za-z\d][\w.@-]{2,39})|(?<![\w@./-])(?:root|admin|administrator))[ \t]?(?:[ \t]|[/／,，|｜])[ \t]?(?<value>(?=\S{0,20}\d)(?=\S{0,20}[A-Za-z])(?=[A-Za-z\d]{0,20}[!#$%&*+=?@^~！＠＃])[A-Za-z\d!#$%&*+=?@^_~！＠＃.-]{6,24})(?=[\s,，;；。）)]|$)/dg;

export const findPasswords: MustRedactRule = (text, findings) => {
  for (const { groups, indices } of text.matchAll(LABELED)) {
    const { sign = '', value: original = '' } = groups!;
    if (
      !isPassword(original.replace(/^.*[/／]\s?/, '')) ||
      (sign.trim() === '' && !HAS_DIGITS.test(original))
    )
      continue;
    const [start, end] = indices!.groups!.value!;
    for (const part of findings.inside({ start, end })) findings.remove(part);
    if (findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'password', ruleId: 'password', type: 'other' };
    findings.add({ ...finding, original, start, confidence: 0.95 });
  }
  for (const { groups, indices } of text.matchAll(BEHIND_LOG_IN)) {
    const { name, value } = indices!.groups!;
    if (!isPassword(groups!.value!) || /@[\w-]+\.[a-z]/i.test(groups!.value!)) continue;
    for (const [part, rule, type] of [
      [value!, 'password', 'other'],
      [name, 'log_in', 'wechat_id'],
    ] as const) {
      if (!part || findings.overlapping({ start: part[0], end: part[1] }).length > 0) continue;
      const finding = { rule, ruleId: type === 'other' ? rule : type, type };
      findings.add({ ...finding, original: text.slice(...part), start: part[0], confidence: 0.9 });
    }
  }
  for (const { groups, indices } of text.matchAll(LOG_IN)) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'log_in', ruleId: 'wechat_id', type: 'wechat_id' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.9 });
  }
};
