import { isPlausibleShortName } from '../people/surnames.ts';
import type { MustRedactRule } from './findings.ts';

/** 王小明/20991234 on the certificate of a team; no label says what it is, and a date isn't meant. */
const BEHIND_NAME =
  /(?<![\u4e00-\u9fff])(?<name>[\u4e00-\u9fff]{2,4})\s?[/／]\s?(?<value>(?!(?:19|20)\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])(?!\d))\d{8,12})(?![\dA-Za-z元万]|[.,，]\d)/dg;
/** 任课教师：[2031077]林知秋 */
const BEFORE_NAME =
  /(?<=[师员人长生任名]\s?[：:][ \t]{0,4}[[【(（])(?<value>[A-Z]{0,2}\d{5,12})[\]】)）] ?(?<name>[\u4e00-\u9fff]{2,4})(?![\u4e00-\u9fff])/dg;

export const findStudentNumbers: MustRedactRule = (text, findings) => {
  for (const { groups, indices } of [BEHIND_NAME, BEFORE_NAME].flatMap((pattern) => [
    ...text.matchAll(pattern),
  ])) {
    const { name, value: original } = groups!;
    const [start, end] = indices!.groups!.value!;
    if (!isPlausibleShortName(name) || findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'cert_no_behind_name', ruleId: 'cert_no', type: 'cert_no' };
    findings.add({ ...finding, original, start, confidence: 0.88 });
  }
};
