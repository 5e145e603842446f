import { isPlausibleShortName } from '../people/surnames.ts';
import type { MustRedactRule } from './findings.ts';

/** 王小明/20991234 on the certificate of a team; no label says what it is, and a date isn't meant. */
const BEHIND_NAME =
  /(?<![\u4e00-\u9fff])(?<name>[\u4e00-\u9fff]{2,4})\s?[/／]\s?(?<value>(?!(?:19|20)\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])(?!\d))\d{8,12})(?![\dA-Za-z元万]|[.,，]\d)/dg;

export const findStudentNumbers: MustRedactRule = (text, findings) => {
  for (const { groups, indices } of text.matchAll(BEHIND_NAME)) {
    const { name, value: original } = groups!;
    const [start, end] = indices!.groups!.value!;
    if (!isPlausibleShortName(name) || findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'cert_no_behind_name', ruleId: 'cert_no', type: 'cert_no', masked: '****' };
    findings.add({ ...finding, original, start, confidence: 0.88 });
  }
};
