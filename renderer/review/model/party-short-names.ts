// A party stands in its declaration with its full name, and later as 工行张江支行 or 乙区市监局.

/** Also for credit unions, whose names vary in the same way. */
const FULL_NAMES: readonly [RegExp, string][] = [
  [/(?:农村)?信用(?:合作)?(?:联合|联)?社(?:联合社)?/g, '信用社'],
  [/农商银?行/g, '农村商业银行'],
  [/工行/g, '工商银行'],
  [/农行/g, '农业银行'],
  [/建行/g, '建设银行'],
  [/中行/g, '中国银行'],
  [/交行/g, '交通银行'],
  [/招行/g, '招商银行'],
  [/邮储/g, '邮政储蓄'],
  [/广发行|广东发展银行/g, '广发银行'],
  [/浦发(?:银行)?/g, '浦东发展银行'],
  [/深发展/g, '深圳发展银行'],
];
/** There is one of each, so that 甲县工行 is a branch of 中国工商银行; 甲县农村商业银行 is a bank of its own. */
const NATIONWIDE = /(?:工商|农业|建设|中国|交通|招商|邮政储蓄|广发|浦东发展|深圳发展)银行/;

const spelledOut = (name: string) =>
  FULL_NAMES.reduce((text, [short, full]) => text.replace(short, full), name);

/** null when the name tells of no bank in particular. */
export function bankOf(name: string): string | null {
  const full = spelledOut(name);
  return (NATIONWIDE.exec(full) ?? /^.*?(?:银行|信用社)/.exec(full))?.[0] ?? null;
}

/** Also as one of its branches. */
export function isOfBank(party: string, bank: string): boolean {
  // A large batch has thousands of parties, and hardly a bank among them.
  return /[行社]/.test(party) && spelledOut(party).includes(bank);
}

/** 乙区公安分局 of 甲市公安局乙区分局: nothing is added, but words are left out and change places. */
export function mayAbbreviate(name: string, party: string): boolean {
  return [...name].every((character) => party.includes(character));
}
