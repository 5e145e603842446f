// The copy of a chat reaches a project as a picture or as text; who wrote in it is found by the same form in both.
import { isDictionaryWord } from '../dictionary.ts';
import { findChatHeads } from '../fields/chat-heads.ts';
import { namesSomebody } from '../fields/screenshot-fields.ts';
import { findSignedUp } from '../fields/sign-up-lists.ts';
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

/** What is also a word is looked for nowhere else. */
const CONFIDENCE = { name: 0.9, word: 0.82 };

export const findNicknamesInLists: MustRedactRule = (text, findings) => {
  for (const { start, end } of findSignedUp(text)) {
    const original = text.slice(start, end);
    if (findings.overlapping({ start, end }).length > 0) continue;
    const isWord = isDictionaryWord(original) || /^[A-Za-z]+$/.test(original);
    const finding = { rule: 'sign_up', ruleId: 'name_cn', type: 'name_cn', original, start };
    const confidence = isWord ? CONFIDENCE.word : CONFIDENCE.name;
    findings.add({ ...finding, confidence, meta: { source: 'nickname' } });
  }
};
