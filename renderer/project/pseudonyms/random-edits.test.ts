/*
 * Plays random edits on the project store and, in step, on a small model that only knows which
 * texts belong to one entity. Each edit draws its arguments from a seeded generator, changes the
 * store, and changes the model too where it alters who is who or which document holds what. After
 * every step the two are compared through the tokens of each document and the rows of the store. A
 * failing seed fails again with the same steps.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import { useProjectModeStore } from './project-mode.ts';

const DOCUMENTS = ['d1', 'd2', 'd3', 'd4'];
const TEXTS = ['110', '120', '130', '140', '张三', '张四', '张五', '李四'];
/**
 * Far fewer tokens than steps, so different entities keep asking for the same one.
 */
const TOKENS = ['热线', '甲', '乙', '【联系002】', '【联系009】', '【张某1】', '【张某3】', '【姓名002】'];
const STEPS = 250;

const entityOf = (text: string) => ({ type: /\d/.test(text) ? 'phone' : 'name', text });
const textOf = (key: string) => key.slice(key.indexOf(':') + 1);
const keyOf = (text: string) => (/\d/.test(text) ? 'phone:' : 'name_cn:') + text;

/** The same numbers for the same seed. */
function randomFrom(seed: number) {
  let state = seed;
  const below = (limit: number) => {
    // The product stays below 2^53, so it is exact. Seed 7919 gives state 382258049, and a list of
    // eight then yields index 1. Seed 0 would stay 0 for good.
    state = (state * 48271) % 2147483647;
    return state % limit;
  };
  const pick = <T>(list: readonly T[]): T => list[below(list.length)];
  const some = <T>(list: readonly T[]): T[] => list.filter(() => below(2) === 0);
  return { pick, some };
}

/** Who is who, as the user sees it. */
class Expected {
  readonly held = new Map<string, string[]>();
  /** The texts of one entity, and those of the entities that were merged into it. */
  groups = TEXTS.map((text) => ({ texts: [text], parts: [[text]] }));

  /**
   * An arrow function, so that merge can hand it to map without losing this.
   */
  groupOf = (text: string) => this.groups.find(({ texts }) => texts.includes(text)) ?? this.groups[0];

  /**
   * Old groups are found by identity. The parts count only when a single group is added; of
   * several, each starts as one part of its own.
   */
  #replace(old: readonly object[], texts: string[][], parts = texts): void {
    const added = texts.map((each) => ({ texts: each, parts: texts.length === 1 ? parts : [each] }));
    this.groups = [...this.groups.filter((group) => !old.includes(group)), ...added];
  }

  merge(members: string[]): void {
    const [target, ...others] = new Set(members.map(this.groupOf));
    if (others.length === 0) return;
    // The target keeps its parts, while each other group becomes one part. 110 merged with a group
    // of 120 and 130 gives [110] and [120, 130], so unmerging leaves 120 and 130 together.
    const parts = [...target.parts, ...others.map(({ texts }) => texts)];
    this.#replace([target, ...others], [parts.flat()], parts);
  }

  unmerge(text: string): void {
    const group = this.groupOf(text);
    this.#replace([group], group.parts);
  }

  separate(text: string): void {
    const group = this.groupOf(text);
    if (group.texts.length === 1) return;
    const parts = group.parts
      .map((part) => part.filter((each) => each !== text))
      .filter((part) => part.length);
    this.#replace([group], [parts.flat()], parts);
    // A second call, because adding both groups at once would lose the parts of the remaining one.
    this.#replace([], [[text]]);
  }
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])('after any edits, one token is one entity (%i)', (seed) => {
  setActivePinia(createPinia());
  const project = useProjectModeStore();
  const expected = new Expected();
  const { pick, some } = randomFrom(seed * 7919);

  const rows = () => project.allProjectEntities;
  const mainRows = () => rows().filter(({ isSplitEntry }) => !isSplitEntry);

  function register(id: string, texts: string[]): void {
    expected.held.set(id, texts);
    project.registerFileEntities(id, id, texts.map(entityOf));
  }

  function tokensIn(id: string): Map<string, string> {
    const entities = (expected.held.get(id) ?? []).map(entityOf);
    const entries = project.buildPseudonymEntriesForFile(id, entities);
    return new Map(entries.map(({ key, currentValue }) => [key, currentValue]));
  }

  const state = () => ({
    rows: rows().map((row) => ({
      ...row,
      splits: row.splits.toSorted((a, b) => (a.fileId < b.fileId ? -1 : 1)),
    })),
    entries: DOCUMENTS.map((id) =>
      project.buildPseudonymEntriesForFile(id, (expected.held.get(id) ?? []).map(entityOf)),
    ),
    counters: project.toSnapshot().typeCounters,
  });

  // Edits that leave the model alone may change tokens, but never who is who.
  const edits: Record<string, () => void> = {
    register: () => register(pick(DOCUMENTS), some(TEXTS)),
    unregister() {
      const id = pick(DOCUMENTS);
      const texts = expected.held.get(id) ?? [];
      expected.held.delete(id);
      project.unregisterFile(id);
      // Taken after the document is gone: a text still held elsewhere stays in its group, one held
      // nowhere stands alone again.
      const left = [...expected.held.values()].flat();
      for (const text of texts) if (!left.includes(text)) expected.separate(text);
    },
    update: () => project.updateToken(keyOf(pick(TEXTS)), pick(TOKENS)),
    reset: () => project.resetTokenToDefault(keyOf(pick(TEXTS))),
    setForFile: () => project.setTokenForFile(keyOf(pick(TEXTS)), pick(DOCUMENTS), pick(TOKENS)),
    style: () => {
      const style = pick(['custom', 'selective', 'default'] as const);
      project.setDocumentPseudonymStyle(pick(DOCUMENTS), style, some(TEXTS).map(keyOf));
    },
    merge() {
      const texts = some(TEXTS).slice(0, 3);
      project.merge(texts.map(keyOf), pick(TOKENS));
      expected.merge(texts);
    },
    unmerge() {
      // What was merged in several steps comes apart in several steps.
      const isPlain = (key: string) => expected.groupOf(textOf(key)).parts.every((part) => part.length === 1);
      const row = mainRows().find(({ key, mergedKeys }) => mergedKeys.length > 0 && isPlain(key));
      if (!row) return;
      project.unmerge(row.key);
      expected.unmerge(textOf(row.key));
    },
    splitMerged() {
      const row = mainRows().find(({ mergedKeys }) => mergedKeys.length > 0);
      if (!row) return;
      const keys = some(row.mergedKeys);
      project.splitMergedKeys(row.key, keys);
      for (const key of keys) expected.separate(textOf(key));
    },
    split: () => project.split(keyOf(pick(TEXTS)), some(DOCUMENTS)),
    mergeBack() {
      const row = rows().find(({ isSplitEntry }) => isSplitEntry);
      if (row) project.mergeBack(row.splitFromKey ?? '', row.token);
    },
    updateSplit() {
      const row = rows().find(({ isSplitEntry }) => isSplitEntry);
      if (row) project.updateSplitToken(row.splitFromKey ?? '', row.token, pick(TOKENS));
    },
    reopen() {
      const before = state();
      // Through JSON, so that whatever plain data cannot carry would show up as a difference.
      project.applySnapshot(JSON.parse(JSON.stringify(project.toSnapshot())));
      expect(state()).toEqual(before);
    },
  };

  function check(): void {
    // Shared by all documents, so a token may not mean one entity here and another there.
    const owners = new Map<string, unknown>();
    const counts = new Map<string, number>();
    for (const id of expected.held.keys()) {
      for (const [key, token] of tokensIn(id)) {
        const group = expected.groupOf(textOf(key));
        // The first sighting of a token compares the group with itself and passes; later ones must
        // meet the very same group object.
        expect(owners.get(token) ?? group, `${token} of ${key} in ${id}`).toBe(group);
        owners.set(token, group);
        expect(project.getTokenForFile(key, id, true)).toBe(token);
        const listed = `${group.texts.toSorted()} ${id} ${token}`;
        // If 张三 and 张四 are merged and both stand in d1 under 甲, their line counts 2.
        counts.set(listed, (counts.get(listed) ?? 0) + 1);
      }
    }
    const shown = rows().flatMap(({ displayText, token, fileOccurrences }) =>
      fileOccurrences.map(({ fileId, occurrences }) => {
        // Sorted like the texts of the model, so the order within a row does not matter.
        const texts = displayText.split(' / ').toSorted();
        return [`${texts} ${fileId} ${token}`, occurrences] as const;
      }),
    );
    expect(new Map(shown)).toEqual(counts);
  }

  for (let step = 0; step < STEPS; step++) {
    edits[pick(Object.keys(edits))]();
    check();
  }
});
