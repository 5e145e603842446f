import { compactText } from '#renderer/review/model/entities/text/blank-text.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { foldFullWidth } from '#shared/entities/identity-text.ts';

const PAIR_CODES = 1 << 18;

interface ReadForm {
  sources: readonly unknown[];
  text: string;
  /** 1 for every two characters that follow each other, so that most texts needn't be sought. */
  pairs: Uint8Array;
}

/** Coarser than any search of a document, so that it misses nothing that one of them finds. */
const formOf = (text: string) => compactText(foldFullWidth(text)).toLowerCase();

const pairCode = (text: string, at: number) =>
  (text.charCodeAt(at) * 31 + text.charCodeAt(at + 1)) % PAIR_CODES;

function hasPairsOf(text: string, pairs: Uint8Array): boolean {
  for (let at = 0; at < text.length - 1; at++) if (pairs[pairCode(text, at)] === 0) return false;
  return true;
}

/** A quick look at all that is known of a document's text: every text of a project is looked for in it. */
export function readTextAudit(textsOf: (item: BatchItem) => readonly string[]) {
  const forms = new WeakMap<BatchItem, ReadForm>();

  function readFormOf(item: BatchItem): ReadForm {
    const sources = [item.documentText, item.markdownSource, item.ocrImageInfos, item.pages.cachePages];
    const known = forms.get(item);
    if (known && sources.every((source, at) => source === known.sources[at])) return known;
    const text = textsOf(item).map(formOf).join('\n');
    const pairs = new Uint8Array(PAIR_CODES);
    for (let at = 0; at < text.length - 1; at++) pairs[pairCode(text, at)] = 1;
    const form = { sources, text, pairs };
    forms.set(item, form);
    return form;
  }

  return {
    mentions(item: BatchItem, text: string): boolean {
      const wanted = formOf(text);
      const read = readFormOf(item);
      return hasPairsOf(wanted, read.pairs) && read.text.includes(wanted);
    },
    readText: (item: BatchItem): string => textsOf(item).join('\n'),
  };
}
