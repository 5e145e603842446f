// Norvik Services and Technology (China) Ltd. ("Norvik"): an English contract says behind the name of a party what it is called from
// then on. That also shows where a name begins that has small words or a line end in it.

import { words } from '#main/entities/word-matching.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { standsInOrder } from '../known/org-abbreviations.ts';

export interface DefinedParty extends TextSpan {
  /** Those that come from the name. ("Buyer") only says what the party does. */
  shortForms: readonly string[];
}

/** ("Norvik"), (hereinafter referred to as “Norvik” or “NST”), (the "Buyer") */
const DEFINITION = /[(（](?=[^()（）]{0,100}?["“‘'][A-Z])[^()（）]{3,160}[)）]/g;
const DEFINED = /(?<the>\bth(?:e|is)\s)?["“‘'](?<form>[A-Z][\w&.’-]*(?:\s[A-Z&][\w&.’-]*){0,3})["”’']/g;
export const INITIALS = /^[A-Z&]{2,6}$/;
const LONGEST_NAME = 200;
/** , a company incorporated in England, whose registered office is at 12 Dock Street, */
const FURTHEST_NAME = 400;

/** Limited, Pte. Ltd., LLP, Co., Ltd., Hong Kong Branch, A/S, B.V. */
const LEGAL_FORM =
  '(?:L(?:imited|IMITED|td\\.?|TD\\.?|L?[CP]|\\.P\\.)|I(?:nc|NC)\\.?|Incorporated|C(?:orporation|ORPORATION|orp\\.?|ORP\\.?)|P(?:LC|lc)|Law\\s(?:Firm|Offices?)|' +
  'GmbH|KG|A[GB]|A/S|Oy|[BN]\\.?V\\.?|S\\.?A\\.?|S\\.?(?:[rR]\\.?[lL]|[pP]\\.?A)\\.?|B(?:hd|HD)\\.?|FZE)(?:,?\\s(?:[A-Z][a-z]+\\s){0,2}Branch)?';
const ENDS_AS_FIRM = new RegExp(`(?:^|[\\s,])${LEGAL_FORM},?$`);
/** Of a name that goes on with , a company incorporated in England */
const FIRM_END = new RegExp(`(?<=[\\s,])${LEGAL_FORM}(?=,\\s[a-z])`, 'g');
/** Such bodies have no legal form. */
const BODY =
  /\b(?:University|College|Institute|Academy|School|Hospital|Foundation|Association|Society|Federation|Cent(?:re|er)|Bureau|Bank|Agency)(?=\s(?:of|for)\s|$)/;
const OF_CONTRACT =
  /\b(?:hereinafter|[Tt]his (?:[A-Z]\w+ ){0,3}(?:Agreement|Contract|Deed|Lease|Memorandum)|AGREEMENT|CONTRACT)\b/;

/** ("Company"), ("Fund"): what a party is, though its name has the word as well */
const KINDS: ReadonlySet<string> = new Set(
  words(`
    company corporation group holding holdings bank fund trust partnership firm university college institute academy school hospital foundation
    association society federation centre center bureau agency branch office hotel services service investor investors capital buyer seller
    client owner lessor lessee tenant agent vendor lender party
  `),
);

const NAME_WORD = /^[(（]?[A-Z][\w&'’./-]*[)）]?,?$/;
const LINK = /^(?:and|of|for|the|in|&|de|und)$/;
const BEFORE_NAME = /^(?:and|of|for|the|in|party|[AB]|&|de|und)$/i;
/** Also in THIS LEASE IS MADE BY AND BETWEEN NORVIK LTD. ("NORVIK") */
const NEVER_IN_NAME = /^(?:between|by|this|from|to)$/i;

/** Where a name may begin that ends at a place: in its line, in the one above and in that above it */
function startsOfName(text: string, end: number): number[] {
  const from = Math.max(0, end - LONGEST_NAME);
  const run: { word: string; index: number }[] = [];
  for (const { 0: word, index } of [...text.slice(from, end).matchAll(/\S+|\t/g)].reverse()) {
    const endsOther = run.length > 0 && LINK.test(run[0].word) && ENDS_AS_FIRM.test(word);
    // Norvik Ltd., Harrow Vale Ltd. and Engineer, Norvik Ltd., but not Norvik Co., Ltd.
    const isListed = run.length > 1 && word.endsWith(',') && ENDS_AS_FIRM.test(text.slice(run[0].index, end));
    if (endsOther || isListed || NEVER_IN_NAME.test(word) || !(NAME_WORD.test(word) || LINK.test(word)))
      break;
    run.unshift({ word, index: from + index });
  }
  const beginsLine = ({ word, index }: (typeof run)[number], at: number) =>
    at === 0 ||
    (text.slice(run[at - 1].index, index).includes('\n') && !LINK.test(word) && !LINK.test(run[at - 1].word));
  const starts = run.flatMap((first, at) =>
    beginsLine(first, at) ? (run.slice(at).find(({ word }) => !BEFORE_NAME.test(word))?.index ?? []) : [],
  );
  return starts.reverse();
}

/** BLW of Brightwater Logistics and Warehousing Pte. Ltd., and Norvik of Norvik Services Ltd. */
function comesFrom(form: string, name: string, isFirm: boolean): boolean {
  if (form.split(/\s/).every((word) => KINDS.has(word.toLowerCase()))) return false;
  if (` ${name.replace(/[^\w&’-]+/g, ' ')} `.includes(` ${form.replace(/\s/g, ' ')} `)) return true;
  if (!INITIALS.test(form)) return false;
  const letters = form.replaceAll('&', '');
  const initials = name.match(/(?<![A-Za-z])[A-Z]/g)!.join('');
  return (
    standsInOrder(letters, initials) ||
    (isFirm && letters[0] === initials[0] && standsInOrder(letters, name.toUpperCase()))
  );
}

const BEHIND_OF = /.*\s(?:of|for|in)\s/s;
const BEHIND_LINK = /.*\s(?:and|of|for|in|&)\s/s;

/**
 * Hotel of Sanya Yalong Tourism Co., Ltd. ("Yalong"): how much of what stands before a name is none. Bank of Port Ellery is whole, and
 * without a short form so is Testing and Research Limited.
 */
function lengthBeforeName(name: string, shortForm?: string): number {
  const own = shortForm ? placeIn(name, shortForm) : name.length;
  const lead = (shortForm ? BEHIND_LINK : BEHIND_OF).exec(name.slice(0, own))?.[0] ?? '';
  return BODY.test(lead) && !(shortForm && ENDS_AS_FIRM.test(name)) ? 0 : lead.length;
}

function placeIn(name: string, shortForm: string): number {
  const place = name.indexOf(shortForm);
  return place < 0 ? name.search(new RegExp(`\\b${shortForm.charAt(0)}`)) : place;
}

/** Where a party begins that is called nothing but ("Buyer"): a sentence before it would lend it its words. */
const BEFORE_PARTY = /(?:^|\n\s*\n|[:;]|\n[^\S\n]*(?:between|and|by)|[(（]?\d[)）.])\s*$/i;

/** In the order of the text. */
export function findDefinedParties(text: string): DefinedParty[] {
  let isContract: boolean | undefined;
  const mayBeBody = (name: string) => BODY.test(name) && (isContract ??= OF_CONTRACT.test(text));
  const partyAt = (end: number, forms: readonly string[], isFurther: boolean): DefinedParty | undefined => {
    for (const start of startsOfName(text, end)) {
      const run = text.slice(start, end);
      const isFirm = ENDS_AS_FIRM.test(run);
      const shortForms = forms.filter((form) => comesFrom(form, run, isFirm));
      if (shortForms.length === 0 || !(isFirm || mayBeBody(run))) continue;
      const lead = lengthBeforeName(run, shortForms[0]);
      // Kessler Software GmbH, a company that licenses its programs ("Software")
      if (!isFurther || run.startsWith(shortForms[0], lead)) return { start: start + lead, end, shortForms };
    }
    return undefined;
  };
  return [...text.matchAll(DEFINITION)].flatMap(({ index, 0: definition }) => {
    const forms = [...definition.matchAll(DEFINED)].flatMap(({ groups }) =>
      groups!.the && !INITIALS.test(groups!.form!) ? [] : groups!.form!,
    );
    const from = Math.max(0, index - FURTHEST_NAME);
    const before = text.slice(from, index).replace(/[\s,]+$/, '');
    const end = from + before.length;
    const further = [...before.matchAll(FIRM_END)].at(-1);
    const party =
      partyAt(end, forms, false) ??
      (further && partyAt(from + further.index + further[0].length, forms, true)) ??
      roleParty(text, end);
    return party ?? [];
  });
}

function roleParty(text: string, end: number): DefinedParty | undefined {
  const start = startOfFirm(text, end);
  return start !== undefined && BEFORE_PARTY.test(text.slice(Math.max(0, start - 16), start))
    ? { start, end, shortForms: [] }
    : undefined;
}

/** Where a company begins that ends at a place, as far as its own words tell */
export function startOfFirm(text: string, end: number): number | undefined {
  const start = startsOfName(text, end).at(0);
  if (start === undefined || !ENDS_AS_FIRM.test(text.slice(start, end))) return undefined;
  return start + lengthBeforeName(text.slice(start, end));
}
