import type { ConfirmDetail, ConfirmRequest } from '#renderer/shell/confirm-store.ts';
import { entityTypeColor } from '../entity-colors.ts';
import { type GroupNode, orderedInstances, sidebarTypeLabel } from './entity-tree.ts';

const MIXED = 'mixed';

export interface SidebarDeleteRequest {
  level: 'type' | 'group' | 'multi';
  ids: string[];
  /** "mixed" when the texts are of several types. */
  typeKey: string;
  text?: string;
}

export function deleteRequestFor(
  level: SidebarDeleteRequest['level'],
  groups: readonly GroupNode[],
  preserveOrder: boolean,
): SidebarDeleteRequest {
  const [first] = groups;
  return {
    level,
    ids: groups.flatMap((group) => orderedInstances(group, preserveOrder).map(({ id }) => id)),
    typeKey: groups.every(({ typeKey }) => typeKey === first.typeKey) ? first.typeKey : MIXED,
    text: level === 'group' ? first.text : undefined,
  };
}

export function deleteQuestion({ level, ids, typeKey, text }: SidebarDeleteRequest): ConfirmRequest {
  const count = `${ids.length}处`;
  const label = '敏感信息类型';
  const type: ConfirmDetail =
    typeKey === MIXED
      ? { label, value: '混合（多类型）' }
      : { label, value: sidebarTypeLabel(typeKey), kind: 'entityType', color: entityTypeColor(typeKey) };
  const title = level === 'type' ? '确认取消展示' : '确认删除';
  const buttons = { title, variant: 'danger', confirmText: title, cancelText: '取消' } as const;
  if (level === 'type') {
    return {
      ...buttons,
      description: `该类型共 ${ids.length} 处内容将不再脱敏，在导出文件中保留原文。需要时可通过右上角“＋”恢复。`,
      details: [type],
    };
  }
  return {
    ...buttons,
    description: '确认将这些标记为误报并从清单隐藏？',
    details: [
      { label: '范围', value: `批量删除：${text ?? `已选${count}`}` },
      type,
      ...(text ? [{ label: '原文', value: text }] : []),
      { label: '删除数量', value: count },
    ],
  };
}
