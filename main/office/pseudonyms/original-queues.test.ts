/*
 * Checks which original each place of a token gets back. The three places of LEFT supply the known
 * contexts; a changed text is then searched for the token, and the originals are drawn from its
 * queue place by place. The number of fallbacks shows whether a mismatch in the counts was
 * reported.
 */
import { expect, test } from 'vitest';
import { OriginalQueues } from './original-queues.ts';
import { contextOf } from './place-context.ts';

const [FULL, SHORT] = ['华砺（上海）钢铁有限公司', '华砺公司'];
const TOKEN = '【机构001】';
const LEFT = '被告【机构001】住上海市。\n【机构001】收款后未交货，故请求【机构001】退款。';

function placesIn(text: string) {
  const starts = [...text.matchAll(/【机构001】/g)].map(({ index }) => index);
  return {
    tokens: starts.map(() => TOKEN),
    contextAt: (index: number) => contextOf(text, starts[index], starts[index] + TOKEN.length),
  };
}

function restored(text: string) {
  // One form for each place in LEFT, in the same order.
  const written = [FULL, SHORT, SHORT];
  const { contextAt } = placesIn(LEFT);
  const forms = written.map((original, index) => ({ original, ...contextAt(index) }));
  const found = placesIn(text);
  const queues = new OriginalQueues([[TOKEN, written]], found, new Map([[TOKEN, forms]]));
  return { texts: found.tokens.map((token) => queues.next(token)), fallbacks: queues.fallbacks.length };
}

test('a company that was only ever named in short stays so, however often it is named', () => {
  const found = placesIn('甲【机构001】乙【机构001】');
  const queues = new OriginalQueues([[TOKEN, [SHORT]]], found);
  expect(found.tokens.map((token) => queues.next(token))).toEqual([SHORT, SHORT]);
  expect(queues.fallbacks).toEqual([]);
});

// In the last row only the first place has a new context. The contexts give SHORT and FULL to the
// other two, so of the three originals SHORT is left for it.
test.each([
  [LEFT, [FULL, SHORT, SHORT], 0],
  // Paragraphs changed places, one place went, one came, and everything around the places is new.
  [LEFT.split('\n').reverse().join('\n'), [SHORT, SHORT, FULL], 0],
  ['【机构001】收款后未交货。', [SHORT], 0],
  [`${LEFT}判令【机构001】赔偿。`, [FULL, SHORT, SHORT, undefined], 1],
  ['甲【机构001】乙【机构001】丙【机构001】丁', [FULL, SHORT, SHORT], 0],
  // The same, but the words around one place are new.
  ['甲【机构001】乙。\n【机构001】收款后未交货。\n被告【机构001】住上海市。', [SHORT, SHORT, FULL], 0],
])('%s', (text, texts, fallbacks) => {
  expect(restored(text)).toEqual({ texts, fallbacks });
});
