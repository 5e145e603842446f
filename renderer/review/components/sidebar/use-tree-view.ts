// What the user has opened and ticked in the tree, and the rows that follow from it.
import { computed, type Ref, shallowReactive, shallowRef, watch } from 'vue';
import { createGroupSorter, type EntityTree, type GroupNode, type TypeNode } from './entity-tree.ts';

export type TreeRow = TypeNode | GroupNode;

export function rowKey(row: TreeRow): string {
  return 'groupKey' in row ? row.groupKey : row.typeKey;
}

export function toggleIn<Item>(set: Set<Item>, item: Item): void {
  if (!set.delete(item)) set.add(item);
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

  function expandOnly(wanted: string): void {
    for (const { typeKey } of tree.value.types) expanded.delete(typeKey);
    expanded.add(wanted);
  }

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
    expandOnly,
    leaveBatch,
  };
}
