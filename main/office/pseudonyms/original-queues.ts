import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import type { RestoreFallback } from '#shared/pseudonym-table.ts';
import type { PlaceContext } from './place-context.ts';

/** How a token's original was written between two texts. */
export interface WrittenForm extends PlaceContext {
  original: string;
}

/** The tokens that will be restored, in the order of their places. */
export interface FoundTokens {
  tokens: readonly string[];
  contextAt(index: number): PlaceContext;
}

/**
 * The originals of tokens that stood for different texts, handed out place by place. What stands around a place tells
 * its original. Where that says nothing, the order of the others does, but only in a document that has as many places as
 * there are originals: out of step, it would put each text into another's place.
 */
export class OriginalQueues {
  readonly fallbacks: RestoreFallback[] = [];
  readonly #queues = new Map<string, Iterator<string | undefined, undefined>>();

  constructor(
    queues: Iterable<readonly [string, readonly string[]]>,
    { tokens, contextAt }: FoundTokens,
    forms: ReadonlyMap<string, readonly WrittenForm[]> = new Map(),
  ) {
    const counts = new Map<string, number>();
    const contexts = new Map([...forms.keys()].map((token) => [token, [] as PlaceContext[]]));
    for (const [index, token] of tokens.entries()) {
      counts.set(token, (counts.get(token) ?? 0) + 1);
      contexts.get(token)?.push(contextAt(index));
    }
    const ordered = new Map(queues);
    for (const token of new Set([...ordered.keys(), ...forms.keys()])) {
      const documentCount = counts.get(token) ?? 0;
      let inOrder = ordered.get(token) ?? [];
      const mappingCount = inOrder.length || (forms.get(token)?.length ?? 0);
      if (mappingCount === 0) continue;
      const byContext = originalsByContext(forms.get(token) ?? [], contexts.get(token) ?? []);
      // A company that the document only ever named in short.
      const [only, ...others] = new Set(inOrder);
      if (only !== undefined && others.length === 0)
        inOrder = Array.from({ length: documentCount }, (_, index) => byContext[index] ?? only);
      const isKnown = documentCount > 0 && byContext.length > 0 && !byContext.includes(undefined);
      const isInStep = documentCount === inOrder.length;
      if (isKnown || !isInStep) this.#queues.set(token, byContext.values());
      else this.#queues.set(token, completed(byContext, inOrder).values());
      const texts = [...inOrder, ...(forms.get(token)?.map(({ original }) => original) ?? [])];
      // Nobody has to look at a sum that is 1.4 元 here and 1.4元 there.
      const differ = new Set(texts.map(removeEntityTextSpaces)).size > 1;
      if (!isKnown && !isInStep && differ)
        this.fallbacks.push({ token, reason: 'occurrence-count-mismatch', documentCount, mappingCount });
    }
  }

  get size(): number {
    return this.#queues.size;
  }

  next(token: string): string | undefined {
    return this.#queues.get(token)?.next().value;
  }
}

/** The places whose context says nothing get what the others leave, in its order. */
function completed(
  byContext: readonly (string | undefined)[],
  inOrder: readonly string[],
): readonly string[] {
  const moved = new Map<string, number>();
  for (const [index, original] of byContext.entries()) {
    if (original !== undefined && original !== inOrder[index])
      moved.set(original, (moved.get(original) ?? 0) + 1);
  }
  const left = inOrder.filter((original, index) => {
    if (original === byContext[index]) return false;
    const count = moved.get(original) ?? 0;
    if (count > 0) moved.set(original, count - 1);
    return count === 0;
  });
  // More places claim a text than had it.
  if ([...moved.values()].some((count) => count > 0)) return inOrder;
  const rest = left.values();
  return inOrder.map((_, index) => byContext[index] ?? rest.next().value!);
}

/** Undefined where the context is new, or stood around several forms. */
export function originalsByContext(
  forms: readonly WrittenForm[],
  places: readonly PlaceContext[],
): (string | undefined)[] {
  const originals = new Map<string, string | undefined>();
  for (const form of forms) {
    for (const key of keysOf(form)) {
      const isNew = !originals.has(key) || originals.get(key) === form.original;
      originals.set(key, isNew ? form.original : undefined);
    }
  }
  return places.map((place) => {
    const [whole, ...sides] = keysOf(place);
    const found = new Set(sides.flatMap((key) => originals.get(key) ?? []));
    return originals.get(whole) ?? (found.size === 1 ? [...found][0] : undefined);
  });
}

/** Both sides, then each by itself, whatever script the document has come back in. */
function keysOf(place: PlaceContext): string[] {
  const [before, after] = [toSimplified(place.before), toSimplified(place.after)];
  return [`${before}|${after}`, ...(before ? [`${before}|`] : []), ...(after ? [`|${after}`] : [])];
}
