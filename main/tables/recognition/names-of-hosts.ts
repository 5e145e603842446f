// LHK拼箱组 on one sheet, ops@lhk.example on the next: by the letters of its mail address a firm is called throughout the workbook, and
// by those that stand before the addresses of its people in brackets.
import { lettersIn, nameOfHost } from '#main/engine/consistency/own-addresses.ts';
import { placesOf } from '#main/engine/text/span-index.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

/** NR(sun@nahe.example;ops@nahe.example), but not CC(sun@nahe.example) */
const BEFORE_ADDRESS =
  /(?<![A-Za-z\d])(?!(?:B?CC|TO|FROM|RE|FW|TEL|FAX|ADD|MAIL|EMAIL|MSN|SKYPE|QQ|OP|CS|PIC|ATTN|ETD|ETA|PO)[ （(])([A-Z]{2,6}) ?[（(]$/;
const REACH = 10;
/** Anybody may have an address there: @usa.example */
const COUNTRY = /^(?:USA|EURO?|ASIA|CHN|HKG?|TWN|JPN|KOR|UK)$/;

/** BALL BEARING beside sales@bearing.example says what is sold. */
const LONGEST_LETTERS = 3;
const WORD_BEFORE = /[A-Za-z]{2}[ -]$/;
const WORD_BEHIND = /^[ -][A-Za-z]{2}/;

function isOfPhrase(text: string, { start, end }: TextSpan): boolean {
  return (
    end - start > LONGEST_LETTERS &&
    (WORD_BEFORE.test(text.slice(Math.max(0, start - 3), start)) ||
      WORD_BEHIND.test(text.slice(end, end + 3)))
  );
}

export class NamesOfHosts {
  readonly #names = new Set<string>();

  /** What `findings` leave readable */
  missedIn({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    for (const { type, original, position } of findings) {
      if (type !== 'email') continue;
      const host = nameOfHost(original);
      if (host && !COUNTRY.test(host)) this.#names.add(host);
      const letters = BEFORE_ADDRESS.exec(text.slice(Math.max(0, position.start - REACH), position.start));
      if (letters) this.#names.add(letters[1]);
    }
    if (this.#names.size === 0) return [];
    const taken = placesOf(findings);
    return [...lettersIn(text, this.#names)].flatMap((place) => {
      const span = taken.overlaps(place) || isOfPhrase(text, place) ? undefined : spanAround(spans, place);
      // The names of goods keep their brand.
      return span?.target === 'value' && !span.isGoods
        ? tableMatch('org_name', text.slice(place.start, place.end), place)
        : [];
    });
  }
}
