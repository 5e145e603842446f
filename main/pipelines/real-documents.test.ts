import { afterAll, expect, test, vi } from 'vitest';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { checkMatchIntegrity } from '#main/entities/matches/match-integrity.ts';
import { type ExpectedFinding, loadDocuments } from '#tests/documents/corpus.ts';
import { EngineFactory } from './engine-factory.ts';

// What a lawyer hands in, read by the whole engine with the real name model. A name that one place shows has to be
// covered at every place: one that stays readable gives the person away.

afterAll(() => {
  vi.unstubAllEnvs();
  disposeNerService();
});

async function detect(text: string) {
  const engine = await new EngineFactory().forTask();
  const { matches } = await engine.processTextInput(text, '材料.txt');
  return checkMatchIntegrity(matches, { documentKind: 'other' }).matches;
}

/** Marks, money signs and forms of address beside a name may go with it. */
const HARMLESS = /人民币|先生|女士|[¥￥\s，。；、（）()：:“”]/g;

function coverOf(text: string, spans: readonly { start: number; end: number }[]): Uint8Array {
  const cover = new Uint8Array(text.length);
  for (const { start, end } of spans) cover.fill(1, start, end);
  return cover;
}

function stillReadable(text: string, expected: ExpectedFinding[], cover: Uint8Array): string[] {
  return expected
    .filter(({ start, end }) => [...text.slice(start, end)].some((c, at) => c.trim() && !cover[start + at]))
    .map((finding) => `${finding.text} in ${text.slice(finding.start - 8, finding.end + 8)}`);
}

/** What the model takes for a name and nothing tells apart yet. A list that grows is a change for the worse. */
const KNOWN_FALSE_ALARMS = new Set(['顺德一家工厂']);

test.each(loadDocuments())('nothing of $name stays readable, and little else is hidden', async (document) => {
  const { text, expected, tolerated } = document;
  const matches = await detect(text);
  expect(
    stillReadable(
      text,
      expected,
      coverOf(
        text,
        matches.map(({ position }) => position),
      ),
    ),
  ).toEqual([]);

  const harmless = [...text.matchAll(HARMLESS)].map(({ index, 0: mark }) => ({
    start: index,
    end: index + mark.length,
  }));
  const mayBeHidden = coverOf(text, [...expected, ...tolerated, ...harmless]);
  const tooMuch = matches.filter(({ position: { start, end } }) =>
    mayBeHidden.subarray(start, end).includes(0),
  );
  expect(tooMuch.map(({ original }) => original).filter((found) => !KNOWN_FALSE_ALARMS.has(found))).toEqual(
    [],
  );
});

test('without the model the rules still find nine names and numbers of ten', async () => {
  vi.stubEnv('NER_DIRECT', '0');
  let missed = 0;
  let all = 0;
  for (const { text, expected } of loadDocuments()) {
    const spans = (await detect(text)).map(({ position }) => position);
    missed += stillReadable(text, expected, coverOf(text, spans)).length;
    all += expected.length;
  }
  expect(missed / all).toBeLessThan(0.1);
});

test.each([
  '',
  '王',
  ' \n\t\u3000',
  '\ud800',
  '1234567890'.repeat(5_000),
  '（'.repeat(50_000),
  '甲'.repeat(50_000),
])('a text that nobody writes is read without a finding: %#', async (text) => {
  for (const mode of ['1', '0']) {
    vi.stubEnv('NER_DIRECT', mode);
    expect(await detect(text)).toEqual([]);
  }
});

test('offsets hold whatever stands between the characters', async () => {
  const plain = '原告王建国，电话13812345678，住北京市朝阳区建国路88号。';
  const wide = plain.replace(/\d/g, (digit) => String.fromCharCode(digit.charCodeAt(0) + 0xfee0));
  const spaced = [...plain].join('\u200b');
  for (const mode of ['1', '0']) {
    vi.stubEnv('NER_DIRECT', mode);
    for (const text of [plain, wide, `\udc00${plain}\ud83d`, `😀${plain}`, spaced]) {
      const found = (await detect(text)).map(({ position: { start, end } }) =>
        text.slice(start, end).normalize('NFKC').replaceAll('\u200b', ''),
      );
      // Through invisible characters only the model reads a name.
      const name = mode === '0' && text === spaced ? [] : ['王建国'];
      expect(found, `${mode} ${text}`).toEqual([...name, '13812345678', '北京市朝阳区建国路88号']);
    }
  }
});
