// The copy of a chat reaches a project as a picture or as text; who wrote in it is found by the same form in both.
import { findChatHeads } from '../fields/chat-heads.ts';
import { namesSomebody } from '../fields/screenshot-fields.ts';
import type { MustRedactRule } from './findings.ts';

export const findChatWriters: MustRedactRule = (text, findings) => {
  const { nicknames, accounts } = findChatHeads(text);
  for (const { start, end } of nicknames) {
    const original = text.slice(start, end);
    if (!namesSomebody(original)) continue;
    const finding = { rule: 'chat_writer', ruleId: 'name_cn', type: 'name_cn', original, start };
    findings.add({ ...finding, confidence: 0.9, meta: { source: 'nickname' } });
  }
  for (const { start, end } of accounts) {
    const finding = { rule: 'chat_account', ruleId: 'wechat_id', type: 'wechat_id' };
    findings.add({ ...finding, original: text.slice(start, end), start, confidence: 0.9 });
  }
};
