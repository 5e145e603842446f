import { expect, test } from 'vitest';
import { withEncodedJson } from '../encoded-json.ts';
import { cutSnapshot, fillGaps, groupsOf } from './snapshot-parts.ts';

type Finding = { id: string; text: string; note?: undefined };

const findings = Array.from(
  { length: 5000 },
  (_, at): Finding => ({ id: `e${at}`, text: '张三'.repeat(40) }),
);
const projectOf = (entities: Finding[]) => ({
  name: '案',
  events: Array.from({ length: 100 }, (_, at) => [at, undefined]),
  documents: [
    {
      text: '𠮷\n'.repeat(5000),
      review: { entities: withEncodedJson(entities) as Finding[], short: [1, 'b'] },
    },
    { data: withEncodedJson({ text: '正文' }), texts: ['x'.repeat(5000)] },
  ],
});

const sizeOf = (groups: Iterable<{ partBytes: Uint8Array }>) =>
  Array.from(groups).reduce((sum, { partBytes }) => sum + partBytes.length, 0);

test('a snapshot comes back whole, and a change takes only the parts around it along', async () => {
  const first = await cutSnapshot(projectOf(findings));
  const groups = [...groupsOf(first.parts)];
  const values = groups.flatMap(({ parts, partBytes }) => {
    let at = 0;
    return parts.map(([id, length]) => {
      at += length;
      return [id, JSON.parse(Buffer.from(partBytes.subarray(at - length, at)).toString())] as const;
    });
  });
  const whole = JSON.parse(JSON.stringify(projectOf(findings)));
  const outline = JSON.parse(JSON.stringify(first.outline));
  expect(JSON.stringify(outline).length).toBeLessThan(200);
  expect(fillGaps(outline, first.gaps, new Map(values.slice(1)))).toHaveLength(1);
  fillGaps(outline, first.gaps, new Map(values));
  expect(outline).toEqual(whole);

  const stored = new Set(first.parts.keys());
  const edits = [
    findings.toSpliced(2500, 1),
    findings.toSpliced(2500, 1, { id: 'new', text: '李四' }, { id: 'more', text: '李四' }),
    [...findings, { id: 'last', text: '王五' }],
  ];
  for (const entities of edits) {
    const next = await cutSnapshot(projectOf(entities));
    const size = sizeOf(groupsOf(next.parts, stored));
    expect(size).toBeGreaterThan(0);
    expect(size).toBeLessThan(sizeOf(groups) / 10);
  }
});

test('a long list has no part that would stop the page, though its items say the same twice', async () => {
  const workspaceCorrections = Array.from({ length: 20_000 }, (_, at) => {
    const pattern = `${100 + at}.50`.slice(-6);
    return { kind: 'forceDetect', pattern, normalizedPattern: pattern };
  });
  const { parts } = await cutSnapshot({ documents: [], workspaceCorrections });
  expect(Math.max(...Array.from(parts.values(), (encode) => encode().length))).toBeLessThan(100_000);
});
