// The model reads a cell with few words around it. In a journal it takes 云舟 for a firm in one row, and in the next leaves
// the same "付云舟运费" readable. Where such a name stands by itself, it is the same name.

import { wordsOf } from '#main/entities/dictionary.ts';
import { isAlsoWord } from '#main/entities/people/word-names.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { KeysByText } from './seed-presence.ts';

const NAME_TYPES = ['name_cn', 'org_name'];
/** What is found more seldom is a word of the trade, which the model has mistaken once: the 激活 of a list of orders. */
const READABLE_PER_FOUND = 4;

/** What a journal says of a payment, 付云舟, shows that somebody is meant. */
const PAYS = /(?<!\p{Script=Han})[付收给转还]$/u;
const BEGINS = /(?:^|[^\p{L}\p{N}])$/u;
/** 付云舟运费, 云舟附近 */
const ENDS =
  /^(?:$|[^\p{L}\p{N}]|运费|货款|[工薪]资|[借还退尾欠]款|报销|[定押租]金|[款费]|等(?![级候待于])|附近|对面|隔壁|旁边)/u;
/** So often was 味岚云舟 found that it is no mistake in 味岚云舟点餐 either. */
const FEWEST_WITHIN = 2;
const HAN = /\p{Script=Han}/u;
const LATIN = /[a-z\d]/i;
const changesScript = (before: string, after: string) =>
  (HAN.test(before) && LATIN.test(after)) || (LATIN.test(before) && HAN.test(after));

/** Chinese has no blanks, so most names could as well be a part of a longer one. */
function placeOf(text: string, { start, end }: TextSpan): 'paid' | 'alone' | undefined {
  const before = text.slice(Math.max(0, start - 2), start);
  const behind = text.slice(end, end + 2);
  if (!ENDS.test(behind) && !changesScript(text.charAt(end - 1), behind.charAt(0))) return undefined;
  if (PAYS.test(before)) return 'paid';
  return BEGINS.test(before) || changesScript(before.slice(-1), text.charAt(start)) ? 'alone' : undefined;
}

const LONG_COINED = 4;
const ENDS_LIKE_REGION = /(?<!小)[省市区縣县區镇鎮乡鄉]$/;
/** 味岚云舟: the dictionary takes apart what somebody has made up. */
const isCoinedThroughout = (name: string): boolean =>
  name.length >= LONG_COINED &&
  !ENDS_LIKE_REGION.test(name) &&
  wordsOf(name).every(({ word }) => /^\p{Script=Han}$/u.test(word));

interface KnownName {
  match: PIIMatch;
  isWord: boolean;
  /** No other text has it by chance. */
  isCoined: boolean;
  found: number;
  readable: number;
}

export class RepeatedNames {
  readonly #names = new Map<string, KnownName>();
  readonly #keys = new KeysByText();

  learn(findings: readonly PIIMatch[]): void {
    for (const match of findings) {
      const { type, original } = match;
      if (!NAME_TYPES.includes(type) || original.length < 2) continue;
      const known = this.#names.get(original);
      if (known) known.found += 1;
      else {
        const isCoined = type === 'org_name' && isCoinedThroughout(original);
        this.#names.set(original, { match, isWord: isAlsoWord(original), isCoined, found: 1, readable: 0 });
        this.#keys.add(original, original);
      }
    }
  }

  /** Those that `findings` leave readable. */
  placesIn({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const present = this.#keys.presentIn(text);
    if (present.length === 0) return [];
    const taken = new Uint8Array(text.length);
    for (const { position } of findings) taken.fill(1, position.start, position.end);
    const added: PIIMatch[] = [];
    for (const name of present.sort((a, b) => b.length - a.length)) {
      const known = this.#names.get(name) as KnownName;
      const places = { paid: [] as TextSpan[], alone: [] as TextSpan[] };
      for (let start = text.indexOf(name); start >= 0; start = text.indexOf(name, start + name.length)) {
        const place = { start, end: start + name.length };
        const isFree = !taken.subarray(place.start, place.end).includes(1);
        const span = isFree ? spanAround(spans, place) : undefined;
        // A brand stands in the names of many goods.
        const isSure = known.isCoined && known.found >= FEWEST_WITHIN && !span?.isGoods;
        const kind = span && (isSure ? 'paid' : placeOf(text, place));
        if (kind) places[kind].push(place);
      }
      known.readable += places.alone.length;
      const isMereWord = known.isWord || known.readable > READABLE_PER_FOUND * known.found;
      for (const position of isMereWord ? places.paid : [...places.paid, ...places.alone]) {
        taken.fill(1, position.start, position.end);
        added.push({ ...known.match, position, meta: {} });
      }
    }
    return added;
  }
}
