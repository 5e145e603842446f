// Footnotes and the values of a front matter have names that tie them to where they are used. Viewers show numbers or
// nothing in their place, so a name of somebody would leave there unseen. Masks can't stand there: two names with the
// same mask would be one.
import type { FootnoteDefinition, FootnoteReference } from 'mdast';
import type { MarkdownLabel } from '#shared/markdown/source-sidecar.ts';
import type { SourceRange } from './value-location.ts';

export interface Label extends SourceRange {
  name: string;
  /** The same wherever the same thing is meant. */
  key: string;
}

/** "1", "fn2", "注3" */
const COUNTER = /^(?:fn|note|注)?\d{1,3}$/i;
/** "[^注]" */
const FOOTNOTE_LABEL = /^\[\^((?:[^[\]\\]|\\.)+)\]/s;
const LONGEST_LABEL = 1002;

export function footnoteLabel(
  source: string,
  { identifier }: FootnoteDefinition | FootnoteReference,
  range: SourceRange,
): Label[] {
  const name = FOOTNOTE_LABEL.exec(source.slice(range.start, range.start + LONGEST_LABEL))?.[1];
  if (!name) return [];
  const start = range.start + '[^'.length;
  return [{ name, key: `note:${identifier.toLowerCase()}`, start, end: start + name.length }];
}

/** Those that could name somebody, with the numbers to write in their place. */
export function numberLabels(labels: readonly Label[]): MarkdownLabel[] {
  const taken = new Set(labels.map(({ name }) => name));
  const numbers = new Map<string, string>();
  let next = 1;
  return labels
    .filter(({ name }) => !COUNTER.test(name))
    .map(({ key, start, end }) => {
      let text = numbers.get(key);
      if (!text) {
        while (taken.has(String(next))) next++;
        text = String(next++);
        numbers.set(key, text);
      }
      return { sourceStart: start, sourceEnd: end, text };
    });
}
