/*
 * Builds one shared list of edit commands, each pairing a platform role with its Chinese label,
 * and puts separators between the groups.
 */
import type { MenuItem } from '#platform/types.ts';

const EDIT_MENU_LABELS = {
  undo: '撤销',
  redo: '重做',
  cut: '剪切',
  copy: '复制',
  paste: '粘贴',
  selectAll: '全选',
} as const;

const item = (role: keyof typeof EDIT_MENU_LABELS): MenuItem => ({ role, label: EDIT_MENU_LABELS[role] });

export const EDIT_MENU: MenuItem[] = [
  item('undo'),
  item('redo'),
  { separator: true },
  item('cut'),
  item('copy'),
  item('paste'),
  { separator: true },
  item('selectAll'),
];
