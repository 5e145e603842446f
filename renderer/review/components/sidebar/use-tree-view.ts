// What the user has opened and ticked in the tree, and the rows that follow from it.
import { computed, type Ref, shallowReactive, shallowRef, watch } from 'vue';
import { doInSlices } from '#renderer/shell/yield-to-page.ts';
import {
  buildEntityTree,
  createGroupSorter,
  type EntityTree,
  type GroupNode,
  type TreeEntity,
  type TypeNode,
  treeWork,
} from './entity-tree.ts';

export type TreeRow = TypeNode | GroupNode;

export function rowKey(row: TreeRow): string {
  return 'groupKey' in row ? row.groupKey : row.typeKey;
}

export function toggleIn<Item>(set: Set<Item>, item: Item): void {
  if (!set.delete(item)) set.add(item);
}

const READ_AT_ONCE = 5000;
const NO_FINDINGS: EntityTree = { types: [], groupByKey: new Map(), entityCount: 0 };

/** A longer list is read while the page goes on, and shown a moment later. */
export function useEntityTree(read: () => readonly TreeEntity[]) {
  const isLong = computed(() => read().length > READ_AT_ONCE);
  const lastOfLong = shallowRef(NO_FINDINGS);
  let round = 0;
  watch(
    () => isLong.value && read(),
    async (input) => {
      const own = ++round;
      const tree = input ? await doInSlices(treeWork(input)) : NO_FINDINGS;
      if (own === round) lastOfLong.value = tree;
    },
    { immediate: true },
  );
  const tree = computed(() => (isLong.value ? lastOfLong.value : buildEntityTree(read())));
  return { tree };
}

export function useTreeView(tree: Readonly<Ref<EntityTree>>) {
  const sortedGroups = createGroupSorter();
  /** Types keep it while their findings come and go. */
  const expanded = shallowReactive(new Set<string>());
  /** In the order of ticking. */
  const ticked = shallowReactive(new Set<string>());
  const shownInFull = shallowReactive(new Set<string>());
  const isBatch = shallowRef(false);

  const isExpanded = (typeKey: string) => expanded.has(typeKey);
  const rows = computed(() =>
    ([] as TreeRow[]).concat(
      ...tree.value.types.flatMap((type) => [[type], isExpanded(type.typeKey) ? sortedGroups(type) : []]),
    ),
  );

  function leaveBatch(): void {
    isBatch.value = false;
    ticked.clear();
  }

  watch(tree, ({ groupByKey }) => {
    for (const marks of [ticked, shownInFull]) {
      for (const key of marks) if (!groupByKey.has(key)) marks.delete(key);
    }
    if (groupByKey.size === 0) leaveBatch();
  });

  return {
    rows,
    ticked,
    shownInFull,
    isBatch,
    isExpanded,
    toggleType: (typeKey: string) => toggleIn(expanded, typeKey),
    expand: (typeKey: string) => expanded.add(typeKey),
    leaveBatch,
  };
}
