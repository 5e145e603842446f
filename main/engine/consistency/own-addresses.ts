// LANHO承担责任, beside office@lanho.example: by the letters of its own address a firm is known, whatever its Chinese name is.

import { PUBLIC_HOST } from '#main/entities/fields/public-hosts.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';
import { isProgram, TECHNICAL_TERMS } from '../validators/org-noise.ts';
import { SUBJECT } from './latin-parts.ts';

/**
 * Of authorities and societies the letters say nothing about the parties: IEEE, WHO. Nor does the half of lanho-group.com, but in
 * hz-lanho.com only a place stands before the name.
 */
const HOST =
  /(?<![a-z\d]|[a-z\d]{3}-)(?<name>[a-z][a-z\d]{2,14})(?<!gov|mil|org|mail|www)(?:\.(?:com|net|co|edu|ac))?\.(?!org|int|gov)[a-z]{2,7}\/?$/i;
/** Other sites are only mentioned. */
const OWN_SITE = /(?:网\s?[址站]|官网|主页)[：: \t]{0,3}$/;
const REACH = 8;
/** LANHO, LanHo, but not Summit, which may be a word */
const LETTERS = /(?<![A-Za-z\d@./_-])[A-Z][a-z\d]*[A-Z][A-Za-z\d]*(?![A-Za-z\d@/_-]|\.[A-Za-z])/g;
const CONFIDENCE = 0.88;

/** LANHO of office@lanho.example */
export function nameOfHost(address: string): string | undefined {
  const host = address.replace(/^.*(?:@|:\/\/)/s, '').trim();
  return PUBLIC_HOST.test(host) ? undefined : HOST.exec(host)?.groups?.name.toUpperCase();
}

export function* lettersIn(text: string, names: ReadonlySet<string>): Iterable<TextSpan> {
  for (const { 0: name, index: start } of text.matchAll(LETTERS)) {
    const isTerm = SUBJECT.test(name) || TECHNICAL_TERMS.has(name) || isProgram(name);
    if (!isTerm && names.has(name.toUpperCase())) yield { start, end: start + name.length };
  }
}

export function findAddressNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const names = new Set<string>();
  for (const { type, original, position } of matches) {
    const isSite =
      type === 'website_url' &&
      OWN_SITE.test(text.slice(Math.max(0, position.start - REACH), position.start));
    if (type !== 'email' && !isSite) continue;
    const name = nameOfHost(original);
    if (name) names.add(name);
  }
  if (names.size === 0) return [];
  const taken = placesOf(matches);
  return [...lettersIn(text, names)].flatMap((place) =>
    taken.overlaps(place)
      ? []
      : orgMatch(text, place, CONFIDENCE, shortFormOf(text.slice(place.start, place.end))),
  );
}
