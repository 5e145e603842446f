// No. 18 Yuanshan Road, Xihu District, Hangzhou, on the certificate of a firm that trades abroad: the name model reads an English
// address only where it begins with something else than No.
import type { MustRedactRule } from './findings.ts';

/** Recognition loses blanks: No.18Yuanshan Road */
const STREET =
  /(?<![A-Za-z\d])(?:N[oO][.．,]? ?|#)\d{1,5}(?:[-/]\d{1,5})?[A-Z]?[, ]{0,2}(?<street>[A-Z][\w'’.,# -]{1,60}?(?:Road|ROAD|Rd|RD|Street|STREET|Str?|Avenue|AVENUE|Ave|AVE|Lane|LANE|Boulevard|Blvd|Highway|District|DISTRICT|Dist|Town|TOWN|Village|VILLAGE|Industrial (?:Park|Zone|Area)|INDUSTRIAL (?:PARK|ZONE|AREA)))(?![A-Za-z])\.?/g;
/** , Xihu District,\nHangzhou, 310000 Zhejiang, P.R. China */
const REST =
  /(?:\s?[,，]\s{0,2}(?:P\. ?R\. ?|PR )?(?:[A-Z][\w'’-]{1,24}|\d{6})(?:[ .](?!(?:Tel|Fax|Zip|Post|Mob|Phone|E-?mail)\b)[A-Z\d][\w'’-]{0,24}){0,4}){0,8}(?:[ ,]{1,2}\d{6}(?!\d))?/y;
/** A sentence rather than a street */
const SENTENCE = /(?:^|[ ,])(?!of |and )[a-z]{2,}/;

export const findEnglishAddresses: MustRedactRule = (text, findings) => {
  for (const { 0: beginning, index: start, groups } of text.matchAll(STREET)) {
    if (SENTENCE.test(groups!.street!)) continue;
    REST.lastIndex = start + beginning.length;
    const original = beginning + (REST.exec(text)?.[0] ?? '');
    const finding = { rule: 'address_english', ruleId: 'address', type: 'address', masked: '****' };
    findings.add({ ...finding, original, start, confidence: 0.9 });
  }
};
