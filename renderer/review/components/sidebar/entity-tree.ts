// The findings of a document as types, and under each type its distinct texts.

import { entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { markSuffixOf } from '#shared/entities/only-label.ts';
import type { PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { doAtOnce, type LongWork, SHORT_STEPS } from '#shared/long-work.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';

const IMAGE_TYPE_KEY = 'image_ocr';

export interface TreeEntity {
  id: string;
  type: string;
  text: string;
  startOffset?: number;
  region?: string;
  deleted?: boolean;
  meta?: PIIMatchMeta;
}

export interface GroupNode {
  groupKey: string;
  typeKey: string;
  text: string;
  count: number;
  instances: TreeEntity[];
}

export interface TypeNode {
  typeKey: string;
  typeLabel: string;
  count: number;
  /** In the order of first appearance; `createGroupSorter` gives the order in which they are shown. */
  groups: GroupNode[];
}

export interface EntityTree {
  types: TypeNode[];
  groupByKey: Map<string, GroupNode>;
  entityCount: number;
}

function sidebarTypeKey({ type, region }: TreeEntity): string {
  return region === IMAGE_TYPE_KEY || type === 'image' ? IMAGE_TYPE_KEY : normalizeEntityType(type);
}

export function sidebarTypeLabel(typeKey: string): string {
  return typeKey === IMAGE_TYPE_KEY ? '图片' : entityTypeLabel(typeKey);
}

type GroupName = Pick<GroupNode, 'groupKey' | 'typeKey' | 'text'>;

/** The tree is built anew after every deletion, of entities that are nearly all the same as before. */
const knownNames = new WeakMap<TreeEntity, GroupName>();

export function groupNameOf(entity: TreeEntity): GroupName {
  let name = knownNames.get(entity);
  if (!name) knownNames.set(entity, (name = newGroupName(entity)));
  return name;
}

function newGroupName(entity: TreeEntity): GroupName {
  const typeKey = sidebarTypeKey(entity);
  const textKey = normalizeEntityIdentityText(entity.text);
  return { groupKey: `${typeKey}||${textKey}${markSuffixOf(entity)}`, typeKey, text: textKey || '(空)' };
}

export function buildEntityTree(entities: readonly TreeEntity[]): EntityTree {
  return doAtOnce(treeWork(entities, groupNameOf));
}

/** Keeps no names: a weak map of hundreds of thousands stops the page for seconds whenever it grows. */
export function* treeWork(
  entities: readonly TreeEntity[],
  nameOf: (entity: TreeEntity) => GroupName = newGroupName,
): LongWork<EntityTree> {
  const typeByKey = new Map<string, TypeNode>();
  const groupByKey = new Map<string, GroupNode>();
  let entityCount = 0;
  for (const entity of entities) {
    if (entity.deleted) continue;
    if (++entityCount % SHORT_STEPS === 0) yield;
    const { groupKey, typeKey, text } = nameOf(entity);
    const known = groupByKey.get(groupKey);
    if (known) known.instances.push(entity);
    else groupByKey.set(groupKey, { groupKey, typeKey, text, count: 0, instances: [entity] });
  }
  for (const group of groupByKey.values()) {
    yield;
    const { typeKey } = group;
    const type = typeByKey.get(typeKey) ?? {
      typeKey,
      typeLabel: sidebarTypeLabel(typeKey),
      count: 0,
      groups: [],
    };
    typeByKey.set(typeKey, type);
    group.count = group.instances.length;
    type.count += group.count;
    type.groups.push(group);
  }
  const isImage = (type: TypeNode) => Number(type.typeKey === IMAGE_TYPE_KEY);
  const types = [...typeByKey.values()].sort(
    (a, b) => isImage(a) - isImage(b) || b.count - a.count || comparePinyin(a.typeLabel, b.typeLabel),
  );
  return { types, groupByKey, entityCount };
}

/** Most frequent first. Comparing texts is slow, so their order is kept until a new text shows up. */
export function createGroupSorter(): (type: TypeNode) => GroupNode[] {
  const ranksOfType = new Map<string, Map<string, number>>();
  return ({ typeKey, groups }) => {
    let ranks = ranksOfType.get(typeKey);
    if (!ranks || groups.some(({ text }) => !ranks?.has(text))) {
      const texts = groups.map(({ text }) => text).sort(comparePinyin);
      ranks = new Map(texts.map((text, rank) => [text, rank]));
      ranksOfType.set(typeKey, ranks);
    }
    const rankOf = ({ text }: GroupNode) => ranks.get(text) ?? 0;
    return groups.toSorted((a, b) => b.count - a.count || rankOf(a) - rankOf(b));
  };
}

export function orderedInstances({ instances }: GroupNode, preserveOrder: boolean): readonly TreeEntity[] {
  if (preserveOrder) return instances;
  return [...instances].sort((a, b) =>
    a.startOffset === undefined || b.startOffset === undefined
      ? comparePinyin(a.id, b.id)
      : a.startOffset - b.startOffset,
  );
}
