import { expect, test } from 'vitest';
import { entityGroupKey } from '#renderer/review/model/entities/entity-identity.ts';
import { entityPseudonymKey, textOfKey } from '#renderer/review/model/entity-keys.ts';
import { bulkCleanerGroups } from '../dialogs/bulk-cleaner.ts';
import { buildEntityTree, createGroupSorter, type TreeEntity } from './entity-tree.ts';
import { deleteQuestion, deleteRequestFor } from './sidebar-deletion.ts';

const entities: TreeEntity[] = [
  ...['i1', 'i2', 'i3', 'i4', 'i5', 'i6'].map((id) => ({
    id,
    type: 'name_cn',
    text: '',
    region: 'image_ocr',
  })),
  { id: 'org', type: 'org_name', text: '张A' },
  { id: 'wang', type: 'name_cn', text: '王五' },
  { id: 'late', type: 'name_inline', text: '张 Ａ', startOffset: 9 },
  { id: 'early', type: 'name_cn', text: '张A', startOffset: 2 },
  { id: 'li', type: 'name_cn', text: '李四' },
  { id: 'gone', type: 'phone', text: '1', deleted: true },
];

test('groups by folded type and text, the most frequent first and pictures last', () => {
  const sorted = createGroupSorter();
  const outline = (list: TreeEntity[]) =>
    buildEntityTree(list).types.map(
      (type) => `${type.typeLabel} ${sorted(type).map(({ text, count }) => text + count)}`,
    );

  expect(outline(entities)).toEqual(['姓名 张A2,李四1,王五1', '单位/机构 张A1', '图片 (空)6']);
  const changed = [
    ...entities.filter(({ id }) => id !== 'late'),
    { id: 'new', type: 'name_cn', text: '安一' },
  ];
  expect(outline(changed)[0]).toBe('姓名 安一1,李四1,王五1,张A1');
  expect(outline(changed.filter(({ id }) => id !== 'li'))[0]).toBe('姓名 安一1,王五1,张A1');
});

test('a deletion names the ids in document order', () => {
  const { groupByKey } = buildEntityTree(entities);
  const [name, org] = ['name_cn||张A', 'org_name||张A'].map((key) => groupByKey.get(key)!);
  const request = deleteRequestFor('group', [name], false);
  expect(request).toEqual({ level: 'group', ids: ['early', 'late'], typeKey: 'name_cn', text: '张A' });
  expect(deleteQuestion(request).details?.at(-1)?.value).toBe('2处');
  expect(deleteRequestFor('multi', [org, name], true)).toEqual({
    level: 'multi',
    ids: ['org', 'late', 'early'],
    typeKey: 'mixed',
  });
});

test.each([
  ['a name', 'name_cn', '张三', {}, 1],
  ['a seal', 'seal', '印章', {}, 2],
  ['a signature', 'signature', '签名001', {}, 2],
  ['a drawn region', 'other', '手动遮盖区域001', { manualRegionOnly: true }, 2],
  ['a picture of a workbook', 'image', '***', {}, 2],
])(
  'two findings that are called alike are one to all lists only where that is their text: %s',
  (...finding) => {
    const [, type, text, meta, rows] = finding;
    const pair = ['a', 'b'].map((id) => ({ id, type, text, meta }));
    expect([
      buildEntityTree(pair).groupByKey.size,
      bulkCleanerGroups(pair).size,
      new Set(pair.map(entityGroupKey)).size,
      new Set(pair.map(entityPseudonymKey)).size,
    ]).toEqual([rows, rows, rows, rows]);
    expect(textOfKey(entityPseudonymKey(pair[0]))).toBe(text);
  },
);
