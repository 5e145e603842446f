// The shapes of tokens that a reader can follow: 【被告甲】, 【原告张某】, 【某某1】.

import type { RoleAliasSettings } from '#renderer/review/policy/export-policy.ts';
import { beginsWithNamePart, type NamePartTest } from '#shared/entities/name-parts.ts';
import { PSEUDONYM_TYPE_LABELS } from '#shared/entities/pseudonym-token.ts';
import { beginsWithCommonSurname, maskedNameForm, surnameOf } from '#shared/entities/surnames.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { isOneOf } from '#shared/unknown-values.ts';

export type RoleNumbering = NonNullable<RoleAliasSettings['numberingOverride']>;

const HEAVENLY_STEMS = '甲乙丙丁戊己庚辛壬癸';
const DIGITS = '零一二三四五六七八九';
const CHINESE_NAME = /^[\u4e00-\u9fa5]{2,4}$/;
const ROLE_NUMBER = /^(?:\d*|[甲乙丙丁戊己庚辛壬癸]|[零一二三四五六七八九十]+)$/;
const NICKNAME = /^[阿小老]../; // 阿里巴

/** Null for a text that is not one whole 【…】. */
export function innerTextOf(token: string): string | null {
  return /^【(.+)】$/s.exec(token)?.[1] ?? null;
}

/** From a hundred on in plain digits, which read better than a long numeral. */
function chineseNumeral(number: number): string {
  if (number < 10) return DIGITS[Math.max(0, number)];
  if (number >= 100) return String(number);
  const [tens, units] = [Math.floor(number / 10), number % 10];
  return `${tens > 1 ? DIGITS[tens] : ''}十${units ? DIGITS[units] : ''}`;
}

/** `count`: how many subjects have the label. The only one needs no number. */
export function roleToken(label: string, number: number, count: number, numbering: RoleNumbering): string {
  if (count <= 1) return `【${label}】`;
  if (numbering === 'digit') return `【${label}${number}】`;
  return `【${label}${(numbering === 'heavenly' && HEAVENLY_STEMS[number - 1]) || chineseNumeral(number)}】`;
}

/** 费 for 老费, 褚 for 小褚 */
function surnameOfNickname(name: string): string | null {
  const rest = /^[小老大]/.test(name) ? toSimplified(name.slice(1)) : '';
  return beginsWithCommonSurname(`${rest}某`) && surnameOf(`${rest}某`) === rest ? name.slice(1) : null;
}

/** Whether its form would show what the token of somebody's whole name hides: 小红 may be called 李红, and 老强 李国强. */
export function showsPartOfName(name: string, isNamePart: NamePartTest): boolean {
  const called = surnameOfNickname(name);
  return beginsWithNamePart(name, isNamePart) || (called !== null && isNamePart(called));
}

/** The name itself when no surname can be told. */
export function keepSurnameForm(name: string): string {
  if (maskedNameForm(name)) return name;
  const called = surnameOfNickname(name);
  if (called) return `${called}某`;
  if (NICKNAME.test(name)) return name;
  const { length } = surnameOf(toSimplified(name)) ?? '';
  if (length > 0) return name.length > length ? `${name.slice(0, length)}某` : name;
  return CHINESE_NAME.test(name) ? `${name[0]}某` : name;
}

/** For names that are masked already: 张某1 becomes 某某1. */
export function deSurnameForm(name: string): string {
  const surname = maskedNameForm(name) && surnameOf(name);
  return surname ? '某'.repeat(surname.length) + name.slice(surname.length) : name;
}

export const ANONYMOUS_NAME_FORM = '某某';

/** 【原告】, 【原告2】, 【原告乙】 or 【原告二】 for the label 原告. */
export function isRoleTokenOf(token: string, label: string): boolean {
  const inner = innerTextOf(token);
  return !!inner?.startsWith(label) && ROLE_NUMBER.test(inner.slice(label.length));
}

export function isPlainCodeTokenOrEmpty(token?: string | null): boolean {
  return !token || isOneOf(/^【(\D+)\d+】$/.exec(token)?.[1], Object.values(PSEUDONYM_TYPE_LABELS));
}

export function isNumberedLabelToken(token: string, label: string): boolean {
  return /^【(.*)\d{3}】$/.exec(token)?.[1] === label;
}
