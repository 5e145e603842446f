import { isPassword, PASSWORD } from '../fields/passwords.ts';
import type { MustRedactRule } from './findings.ts';

const WORD = '(?:密\\s?[码碼]|口令|提取[码碼]|(?<![A-Za-z])(?:[Pp]ass(?:word|code|wd)|PASSWORD|[Pp]wd|PWD))';
/** 密码：Xy123456, 初始密码为246810, WiFi密码Tea8899, 账号/密码：linyi77/Xy123456, but neither 密码8-20位 nor 密码2031年更换 */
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
    const finding = { rule: 'password', ruleId: 'password', type: 'other', masked: '****' };
    findings.add({ ...finding, original, start, confidence: 0.95 });
  }
  for (const { groups, indices } of text.matchAll(LOG_IN)) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'log_in', ruleId: 'wechat_id', type: 'wechat_id', masked: '****' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.9 });
  }
};
