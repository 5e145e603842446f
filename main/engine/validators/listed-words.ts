import { BARE_COMPANY_FORMS } from '#main/entities/organisations/org-candidate-tests.ts';
import { BARE_ORG_WORDS } from '#main/entities/organisations/org-fragment-tests.ts';
import { ORG_NOISE_PHRASES } from '#main/entities/organisations/org-lists.ts';
import { TERMS_LIKE_NAMES } from '#main/entities/people/non-person-name-words.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { ADDRESS_NOISE_TEXTS } from './address-span.ts';
import { ORG_NOISE_TEXTS } from './org-noise.ts';
import { NAME_NOISE } from './person-name.ts';

// 顺颂商祺, 顺祝商安: the close of a letter stands where its sender is expected. The model may stop before its end.
const LETTER_CLOSE = /^[顺敬即此谨恭][颂祝请候][商时台公业近大春夏秋冬][祺安绥祉]?$/;

/** Words that name nobody, however sure the model is of them. */
export function isListedAsNoName(type: string, text: string): boolean {
  if (LETTER_CLOSE.test(text)) return true;
  const lists = BlacklistManager.getInstance();
  if (type === 'name_cn')
    return lists.isNameBlacklisted(text) || NAME_NOISE.has(text) || TERMS_LIKE_NAMES.has(text);
  if (type === 'address') return ADDRESS_NOISE_TEXTS.has(text);
  if (type !== 'org_name') return false;
  const isBare = BARE_ORG_WORDS.has(text) || BARE_COMPANY_FORMS.has(text) || ORG_NOISE_PHRASES.has(text);
  return isBare || lists.isOrgBlacklisted(text) || ORG_NOISE_TEXTS.has(text);
}
