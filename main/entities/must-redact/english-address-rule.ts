// No. 18 Yuanshan Road, Xihu District, Hangzhou, on the certificate of a firm that trades abroad: the name model reads an English
// address only where it begins with something else than No.
import type { MustRedactRule } from './findings.ts';

/** Recognition loses blanks: No.18Yuanshan Road */
const STREET =
  /(?<![A-Za-z\d])(?:N[oO][.．,]? ?|#)\d{1,5}(?:[-/]\d{1,5})?[A-Z]?[, ]{0,2}(?<street>[A-Z][\w'’.,# -]{1,60}?(?:Road|ROAD|Rd|RD|Street|STREET|(?<!, ?)Str?|Avenue|AVENUE|Ave|AVE|Lane|LANE|Boulevard|Blvd|Highway|District|DISTRICT|Dist|Town|TOWN|Village|VILLAGE|Industrial (?:Park|Zone|Area)|INDUSTRIAL (?:PARK|ZONE|AREA)))(?![A-Za-z])\.?/g;
/** What follows an address, in large letters as well */
const NEXT =
  'Tel|Fax|Zip|Post|Mob|Mobile|Phone|E-?mail|Party|Buyer|Seller|Invoice|Date|Total|Amount|Shall|Agrees|Herein';
const NO_NEXT = `(?!(?:${NEXT})(?![a-z])|${NEXT.toUpperCase()})`;
/** , Xihu District,\nHangzhou, 310000 Zhejiang, P.R. China */
const REST = new RegExp(
  `(?:\\s?[,，]\\s{0,2}${NO_NEXT}(?:P\\. ?R\\. ?|PR )?(?:[A-Z][\\w'’-]{1,24}|\\d{6})(?:[ .]${NO_NEXT}[A-Z\\d][\\w'’-]{0,24}){0,4}){0,8}` +
    '(?:[ ,]{1,2}\\d{6}(?!\\d))?',
  'y',
);
/** ROOM 301, TOWER A, 3/F, and HOUSE of HOUSE NO. 5 */
const HOME =
  /(?<![A-Za-z\d])(?:(?:(?:Room|ROOM|R[mM]\.?|Unit|UNIT|Suite|SUITE|Flat|FLAT|Floor|FLOOR|Building|BUILDING|Tower|TOWER|House|HOUSE)(?: ?[A-Z\d-]{1,6})?|\d{1,3}(?:\/F| ?(?:[a-z]{2}|[A-Z]{2}) (?:Floor|FLOOR)))[,，]? ?)+$/;
const LONGEST_HOME = 40;
/** A sentence or a school rather than a street, also where the blanks are lost */
const SENTENCE =
  /(?:^|[ ,])(?!of |and )[a-z]{2,}|[a-z]{14}|School|SCHOOL|Court(?!yard)|COURT|Hospital|HOSPITAL/;
/** Item No. 3 Lane Lamp, Step No. 4 Select District */
const OF_THING =
  /\b(?:invoice|item|contract|order|model|part|project|style|article|step|note|grade|figure|table|section|clause|rule|annex|schedule|vehicle|container|P\.?O\.?|ref\.?)\s?$/i;

export const findEnglishAddresses: MustRedactRule = (text, findings) => {
  for (const { 0: street, index, groups } of text.matchAll(STREET)) {
    const before = text.slice(Math.max(0, index - LONGEST_HOME), index);
    if (SENTENCE.test(groups!.street!) || OF_THING.test(before)) continue;
    REST.lastIndex = index + street.length;
    const home = HOME.exec(before)?.[0] ?? '';
    const original = home + street + (REST.exec(text)?.[0] ?? '');
    const start = index - home.length;
    const finding = { rule: 'address_english', ruleId: 'address', type: 'address' };
    findings.add({ ...finding, original, start, confidence: 0.9 });
  }
};
