// 直属上级orla, 邀请mirek入会: whoever writes about his office calls people by a first name in small letters, which looks like a program.
// Two places that speak of a person tell; one is enough for a name that parents choose.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isEnglishGivenName, isNoLatinName } from './latin-people.ts';
import { ALSO_WORDS } from './latin-short-forms.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';

const WORD = /(?<![A-Za-z\d@._/\\=&#-])[A-Za-z][a-z]{2,9}(?![A-Za-z\d@_]|[./\\=-][A-Za-z\d])/g;
const REACH = 10;

/** Dear orla and all： */
const ADDRESSED = /(?<![A-Za-z])Dear ⟦[A-Za-z]+⟧(?: and all)? ?[,，：:]/;
/** Firms deny and answer as well, but only people have a superior, speak of themselves or come into a call. */
const PERSON =
  /(?:上级|上司|直属领导|同事)[)）]? ?⟦|⟧ ?(?:说(?![明法服辞])|觉得|谎称|[入进]群|入会|(?:表示|认为|告知|回复)[，, ]?[我他她](?!们))/;
const PARTY =
  /(?:投诉|邀请|拉|[对和与跟向]) ?⟦[A-Za-z]+⟧ ?(?:发起|进行|加入|参加|沟通|入[群会])|⟧ ?(?:表示(?![为法成])|认为|称(?![为号作呼重])|未?回复(?!率)|拒绝(?!连接|访问)|告知|邀请|答应|承诺)/;
/** mentor说, chatgpt觉得 */
const NOBODY =
  /^(?:mentor|owner|tester|developer|designer|interviewer|recruiter|founder|intern|coach|staff|speaker|trainer|reviewer|teacher|doctor|lawyer|judge|police|driver|mom|mum|mama|dad|daddy|papa|baby|honey|bro|sis|girl|boy|guy|people|someone|chatgpt|openai|deepseek|gemini|copilot|kimi|siri|alexa|twitter|uber|tiktok|slack|github|nvidia|ppt|wiki|email|blog|paper|news|that|this)$/i;

/** In an English text the words would take long to ask one by one. */
const mayTell = (text: string, start: number, end: number): boolean =>
  /[\u4e00-\u9fa5]|r $/.test(text.slice(Math.max(0, start - 2), start)) ||
  /[\u4e00-\u9fa5]/.test(text.slice(end, end + 2));

export function findLatinColleagues(text: string): PIIMatch[] {
  const signs = new Map<string, { places: number; isPerson: boolean }>();
  for (const { 0: word, index: start } of text.matchAll(WORD)) {
    const end = start + word.length;
    if (!mayTell(text, start, end)) continue;
    const around = `${text.slice(Math.max(0, start - REACH), start)}⟦${word}⟧${text.slice(end, end + REACH)}`;
    const isAddressed = ADDRESSED.test(around);
    const isPerson = isAddressed || PERSON.test(around);
    if (!isPerson && !PARTY.test(around)) continue;
    const known = signs.get(word.toLowerCase()) ?? { places: 0, isPerson: false };
    const places = known.places + (isAddressed ? 2 : 1);
    signs.set(word.toLowerCase(), { places, isPerson: known.isPerson || isPerson });
  }
  const people = new Set<string>();
  for (const [name, { places, isPerson }] of signs) {
    const isGiven = isEnglishGivenName(name.charAt(0).toUpperCase() + name.slice(1));
    const isOther = ALSO_WORDS.has(name) || NOBODY.test(name) || isNoLatinName(name);
    if (!isOther && (isGiven || (isPerson && places > 1))) people.add(name);
  }
  if (people.size === 0) return [];
  return [...text.matchAll(WORD)].flatMap(({ 0: word, index: start }) => {
    if (!people.has(word.toLowerCase())) return [];
    return asIntroduced(nameMatch(text, { start, end: start + word.length }, CONFIDENCE.bounded, 'nickname'));
  });
}
