import type { MustRedactRule } from './findings.ts';

const NUMBER_OF_MAIL = /^[1-9]\d{5,10}(?=@)/;
const NUMBER = /(?<![\w.@-])[1-9]\d{5,10}(?![\w@]|[.,-]\d)/g;

/** 收件人：123456789 <123456789@example.com>: the number alone leads to the same account. */
export const findAccountsOfMails: MustRedactRule = (text, findings) => {
  const accounts = new Set(
    findings
      .list()
      .flatMap(({ type, original }) => (type === 'email' && NUMBER_OF_MAIL.exec(original)?.[0]) || []),
  );
  if (accounts.size === 0) return;
  for (const { 0: original, index: start } of text.matchAll(NUMBER)) {
    if (!accounts.has(original) || findings.overlapping({ start, end: start + original.length }).length > 0)
      continue;
    const finding = { rule: 'wechat_id_of_mail', ruleId: 'wechat_id', type: 'wechat_id' };
    findings.add({ ...finding, original, start, confidence: 0.9 });
  }
};
