// A viewer, or the chat of an assistant, fetches the pictures of a Markdown text by itself, and a link takes its address
// along with one click. No export holds either, so that they came with the returned file and get no originals.

import { firstPassing } from '#shared/first-passing.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { replaceSpans } from '#shared/replace-spans.ts';

export interface Address {
  start: number;
  end: number;
  /** Of one that stands there for itself, not as the target of a link or a picture: all of it. */
  bare?: string;
}

/**
 * ](, ]:, <mailto:, and what viewers make a link of wherever it stands: https://, //, www. Not "原告//被告" nor "C:\\甲",
 * which begin no address. The target of a picture in a quotation may stand in the next line, behind its ">".
 */
const ADDRESS_START =
  /(\]\(|\]:)[\s>]*<?|<(?=[a-z][a-z\d+.-]*:)|(?:https?|ftps?|mailto|xmpp):|(?<![\p{L}\p{N}】]|(?<![a-z])[a-z]:)[\\/]{2}|\bwww\./giu;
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

/** [注]: https://a.cn */
const DEFINITION = /\[((?:\\.|[^\\[\]]){1,999})\]:/gs;
/** Not "1" or "10", as which notes are numbered. */
const IS_NAME = /\p{L}{2}|\d{4}/u;
const labelOf = (text: string): string => text.replace(/\s+/g, ' ').toLowerCase();

/**
 * Who suspects a name can give it a target: "![][【姓名001】]" then loads [张三]: https://a.example/1 and no other, and so
 * tells who it was. Such a definition becomes text.
 */
export function withoutGuesses(source: string, originals: Iterable<string>): string {
  const definitions = [...source.matchAll(DEFINITION)];
  if (definitions.length === 0) return source;
  const labels = definitions.map(([, label]) => labelOf(label)).join('\0');
  const names = [...originals].filter((original) => IS_NAME.test(original)).map(labelOf);
  const found = [...findPatternMatches(labels, names).values()].flat().map(({ start }) => start);
  found.sort((a, b) => a - b);
  let end = 0;
  const spans = definitions.flatMap(({ 1: label, index }) => {
    const start = end;
    end += labelOf(label).length + 1;
    const next = found[firstPassing(found.length, (at) => found[at] >= start)];
    return next < end ? [{ start: index, end: index, replacement: '\\' }] : [];
  });
  return replaceSpans(source, spans);
}
