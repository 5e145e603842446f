// A viewer, or the chat of an assistant, fetches the pictures of a Markdown text by itself, and a link takes its address
// along with one click. No export holds either, so that they came with the returned file and get no originals.

interface Address {
  start: number;
  end: number;
  /** Of one that stands there for itself, not as the target of a link or a picture: all of it. */
  bare?: string;
}

/**
 * ](, ]:, <mailto:, and what viewers make a link of wherever it stands: https://, //, www. Not "原告//被告" nor "C:\\甲",
 * which begin no address.
 */
const ADDRESS_START =
  /(\]\(|\]:)\s*<?|<(?=[a-z][a-z\d+.-]*:)|(?:https?|ftps?|mailto|xmpp):|(?<![\p{L}\p{N}】]|(?<![a-z])[a-z]:)[\\/]{2}|\bwww\./giu;
/** Before the first of them a target names a file beside the text: [附件](张三.pdf) */
const LEADS_OUT = /[:/\\&%?.]/;
/** They end an address within a sentence. */
const PUNCTUATION = /[，。；：、！？（）《》“”]/;
const END_OF_ANGLES = /(?<!\\)>|\n/g;
const ESCAPED = /[!-/:-@[-`{-~]/;

/** Where no original may stand, in ascending order. */
export function addressesIn(source: string): Address[] {
  const found: Address[] = [];
  ADDRESS_START.lastIndex = 0;
  for (let match = ADDRESS_START.exec(source); match; match = ADDRESS_START.exec(source)) {
    const [mark, target] = match;
    const from = ADDRESS_START.lastIndex;
    const end = mark.endsWith('<') ? endOfLine(source, from) : endOfAddress(source, from, target);
    const outside = target ? source.slice(from, end).search(LEADS_OUT) : 0;
    if (outside >= 0 && end > from) {
      const isBare = !target && !mark.endsWith('<');
      found.push({ start: from + outside, end, ...(isBare && { bare: source.slice(match.index, end) }) });
    }
    ADDRESS_START.lastIndex = Math.max(from, end);
  }
  return found;
}

/** Of an address in angle brackets, which may hold spaces. */
function endOfLine(source: string, from: number): number {
  END_OF_ANGLES.lastIndex = from;
  return END_OF_ANGLES.exec(source)?.index ?? source.length;
}

/** `target` is the mark of a link's target: "](" or "]:". */
function endOfAddress(source: string, from: number, target?: string): number {
  let depth = 0;
  for (let at = from; at < source.length; at++) {
    const sign = source[at];
    if (/\s/.test(sign) || (!target && (PUNCTUATION.test(sign) || sign === '<'))) return at;
    if (sign === '\\' && ESCAPED.test(source[at + 1])) at += 1;
    else if (sign === '(') depth += 1;
    else if (sign === ')' && --depth < 0 && target !== ']:') return at;
  }
  return source.length;
}

/** A whole tag; or the start of one whose attribute may go on over the text that follows. */
const TAG = /<\/?([a-z][a-z\d-]*)(\s[^<>]*|\/)?>|<[a-z][a-z\d-]*[\s/][^<>]*=\s*["']/gi;
const ACTIVE = /^(?:script|style)$/i;
const PLAIN_ATTRIBUTES = new RegExp(
  String.raw`^(?:\s+(?:${[
    '(?:align|valign|width|height|border|colspan|rowspan|cellpadding|cellspacing|scope|start|type|open|id|class|lang|dir)',
    '(?:color|bgcolor|face|size)',
  ].join(
    '|',
  )})(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=]+))?|\s+style\s*=\s*(?:"[^"()\\&@]*"|'[^'()\\&@]*'))*\s*/?$`,
  'i',
);

/** Shows as text the tags that load something, run a program or swallow what follows them. */
export function withoutLiveTags(source: string): string {
  return source.replace(TAG, (tag, name: string | undefined, attributes = '') =>
    name && !ACTIVE.test(name) && PLAIN_ATTRIBUTES.test(attributes) ? tag : `&lt;${tag.slice(1)}`,
  );
}
