import type { MustRedactRule } from './findings.ts';

/**
 * 最后操作人：0057, 经办工号：1203, 工号E318, 收銀員：007, 检验者31007 on a report, where whoever did it has a number in place of a
 * name
 */
const BEHIND_ROLE =
  /(?:(?:检[验测查]|审核|复核|核对|报告|采[样血])(?:[者员人]|医师)\s?[:：]?\s?(?=\d{3})(?!(?:19|20)\d{6})|(?<![施加竣完手开])工[号號](?=[A-Z]\d{3})|(?:工[号號]|(?:操作|录入|錄入|经办|經辦|制单|開單|开单|收[银銀]|营业|營業|受理|值班)[人员員])\s?[:：]\s?)(?<value>[A-Z]{0,2}\d{2,8})(?![\dA-Za-z%％]|[.:：/-]\d|\s?[年月日元万人个余多名份室])/dg;

export const findStaffNumbers: MustRedactRule = (text, findings) => {
  for (const { groups, indices } of text.matchAll(BEHIND_ROLE)) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'cert_no_of_staff', ruleId: 'cert_no', type: 'cert_no' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.88 });
  }
};
