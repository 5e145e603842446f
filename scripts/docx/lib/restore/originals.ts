// Which original a token stood for is told by its place in the document as it left. Changes that were marked since then
// tell what that was: a deleted token is still one of its places, and an inserted one is none.
import { OriginalQueues, originalsByContext } from '#main/office/pseudonyms/original-queues.ts';
import { contextOf, type PlaceContext } from '#main/office/pseudonyms/place-context.ts';
import { groupBy } from '#shared/group-by.ts';
import { nodesAt, type Passage } from './passages.ts';
import type { RestorePlan } from './restore-plan.ts';
import type { Story } from './stories.ts';
import type { TokenHit } from './token-search.ts';

interface Place {
  hit: TokenHit;
  /** The text around it, and where it begins there. */
  text: string;
  start: number;
  /** Its way through the parts, their paragraphs and the texts in these. */
  order: readonly number[];
  isInserted: boolean;
}

export interface Originals {
  queues: OriginalQueues;
  /** None for a token that only ever stood for one text. */
  byHit: ReadonlyMap<TokenHit, string>;
}

export function chooseOriginals(
  stories: readonly Story[],
  hits: ReadonlyMap<Passage, readonly TokenHit[]>,
  { queues: inOrder, forms }: RestorePlan,
): Originals {
  const parts = [...new Set(stories.map(({ part }) => part))];
  const places = stories.flatMap(({ part, passages }) => {
    const partOrder = parts.indexOf(part);
    return passages.flatMap((passage) => placesIn(passage, hits.get(passage) ?? [], partOrder));
  });
  const own = places.filter((place) => !place.isInserted).sort(byOrder);
  const queues = new OriginalQueues(
    inOrder,
    { tokens: own.map(({ hit }) => hit.token), contextAt: (index) => contextAt(own[index]) },
    forms,
  );
  const byHit = new Map<TokenHit, string>();
  const note = ({ hit }: Place, original: string | undefined): void => {
    if (original !== undefined) byHit.set(hit, original);
  };
  for (const place of own) note(place, queues.next(place.hit.token));
  const inserted = places.filter((place) => place.isInserted && forms.has(place.hit.token));
  for (const [token, added] of groupBy(inserted, ({ hit }) => hit.token)) {
    const originals = originalsByContext(forms.get(token)!, added.map(contextAt));
    for (const [index, place] of added.entries()) note(place, originals[index]);
  }
  return { queues, byHit };
}

function placesIn(passage: Passage, hits: readonly TokenHit[], partOrder: number): Place[] {
  const { text, order, versions } = passage;
  if (!versions) {
    return hits.map((hit) => {
      const { start } = hit;
      return { hit, text, start, order: [partOrder, order, 0, start], isInserted: false };
    });
  }
  return nodesAt(passage, hits).map(({ node, start: nodeStart }, index) => {
    const hit = hits[index];
    const { isInserted, ...place } = versions.places.get(node)!;
    const start = place.start + hit.start - nodeStart;
    const around = isInserted ? versions.new : versions.old;
    return { hit, text: around, start, order: [partOrder, order, place.order, start], isInserted };
  });
}

function byOrder({ order: a }: Place, { order: b }: Place): number {
  const at = a.findIndex((step, index) => step !== b[index]);
  return at < 0 ? 0 : a[at] - b[at];
}

const contextAt = ({ hit, text, start }: Place): PlaceContext =>
  contextOf(text, start, start + hit.end - hit.start);
