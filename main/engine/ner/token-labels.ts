// From characters to the model's token ids, and from its scores back to spans of the text.

import { UNSEEN } from '#shared/unseen.ts';
import type { NerEntityType, NerSpan } from './protocol.ts';

/** The model has learned no position beyond this one, whatever its configuration says. */
const MOST_TOKENS = 512;
const FRAMING_TOKENS = 2;

export interface Vocabulary {
  ids: ReadonlyMap<string, number>;
  padId: number;
  unkId: number;
  clsId: number;
  sepId: number;
}

export interface EncodedPiece {
  tokenIds: Int32Array;
  /** Where each character starts in the piece, and where the last one ends. */
  offsets: number[];
}

const SPAN_STARTS: Readonly<Record<string, NerEntityType>> = {
  'B-PER': 'name_cn',
  'B-name': 'name_cn',
  'S-name': 'name_cn',
  'B-address': 'address',
  'S-address': 'address',
  'B-ORG': 'org_name',
  'B-company': 'org_name',
  'B-government': 'org_name',
  'B-organization': 'org_name',
  'S-company': 'org_name',
  'S-government': 'org_name',
  'S-organization': 'org_name',
};

const SPAN_CONTINUATIONS: Readonly<Record<string, NerEntityType>> = {
  'I-PER': 'name_cn',
  'I-name': 'name_cn',
  'I-ORG': 'org_name',
  'I-company': 'org_name',
  'I-government': 'org_name',
  'I-organization': 'org_name',
  'I-address': 'address',
};

/** One token a line, blank lines not counted. */
export function parseVocabulary(content: string): Vocabulary {
  const tokens = content.split(/\r?\n/).filter((line) => line !== '');
  const ids = new Map(tokens.map((token, id) => [token, id]));
  return {
    ids,
    padId: ids.get('[PAD]') ?? 0,
    unkId: ids.get('[UNK]') ?? 100,
    clsId: ids.get('[CLS]') ?? 101,
    sepId: ids.get('[SEP]') ?? 102,
  };
}

/** Characters beyond the model's limit are not read. */
export function encodePiece(text: string, vocabulary: Vocabulary, maxLen: number): EncodedPiece {
  const piece = text.slice(0, LONGEST_PIECE).replace(NARROW_BRACKETS, '【$1】');
  const limit = Math.max(8, Math.min(maxLen, MOST_TOKENS)) - FRAMING_TOKENS;
  const ids = [vocabulary.clsId];
  const offsets = [0];
  let end = 0;
  for (const character of piece) {
    if (offsets.length > limit) break;
    end += character.length;
    if (INVISIBLE.test(character)) {
      // What is left out goes to the character before it, so that offsets stay those of the piece.
      offsets[offsets.length - 1] = end;
      continue;
    }
    // Müller reads as Muller; many vocabularies know no accents.
    const id = vocabulary.ids.get(character) ?? vocabulary.ids.get(character.normalize('NFD').charAt(0));
    ids.push(id ?? vocabulary.unkId);
    offsets.push(end);
  }
  ids.push(vocabulary.sepId);
  return { tokenIds: Int32Array.from(ids), offsets };
}

/** Far more characters than the model reads. */
const LONGEST_PIECE = 8 * MOST_TOKENS;
const INVISIBLE = new RegExp(`[\\r${UNSEEN}]`);
/**
 * The model knows names in wide brackets, and overlooks some of those in [王建国]. In references it takes 【J】 for a place, and
 * in chats 【旺柴】 for a firm, which is a face.
 */
const NARROW_BRACKETS =
  /\[(?!(?:旺柴|嘿哈|坏笑|呲牙|怄火|[左右]哼哼)\])([^[\]\n]{0,60}?[a-z\p{Script=Han}][^[\]\n]{0,60})\]/gu;

/** `shift` is where the piece stands in the whole text. */
export function decodeSpans(
  logits: Float32Array,
  offsets: readonly number[],
  labels: readonly (string | undefined)[],
  shift: number,
): NerSpan[] {
  const tokens = Math.floor(logits.length / labels.length);
  // Token k is character k - 1; the first and the last token only frame the text.
  const last = Math.min(tokens - 2, offsets.length - 1);
  const spans: NerSpan[] = [];
  for (let token = 1; token <= last; ) {
    const first = bestLabel(logits, token, labels);
    const type = SPAN_STARTS[first.label];
    let next = token + 1;
    if (!type) {
      token = next;
      continue;
    }
    let sum = first.probability;
    while (!first.label.startsWith('S-') && next <= last) {
      const following = bestLabel(logits, next, labels);
      if (SPAN_CONTINUATIONS[following.label] !== type) break;
      sum += following.probability;
      next += 1;
    }
    const start = offsets[token - 1] + shift;
    const end = offsets[next - 1] + shift;
    if (end > start) spans.push({ start, end, type, score: sum / (next - token) });
    token = next;
  }
  return spans;
}

function bestLabel(
  logits: Float32Array,
  token: number,
  labels: readonly (string | undefined)[],
): { label: string; probability: number } {
  const from = token * labels.length;
  let best = 0;
  for (let index = 1; index < labels.length; index += 1) {
    if (logits[from + index] > logits[from + best]) best = index;
  }
  const highest = logits[from + best];
  let sum = 0;
  for (let index = 0; index < labels.length; index += 1) sum += Math.exp(logits[from + index] - highest);
  return { label: labels[best] ?? 'O', probability: 1 / sum };
}
