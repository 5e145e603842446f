import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type EffectScope, effectScope, nextTick, shallowReactive } from 'vue';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { ProjectPanelAudit, ProjectPanelRow } from './panel-contract.ts';
import {
  deleteRequestOf,
  keptOrganisationsOf,
  orgCategoriesOf,
  panelGroupsOf,
  tokenCommitOf,
} from './panel-rows.ts';
import { createProjectPanel } from './project-panel.ts';

function rowOf(key: string, more: Partial<ProjectPanelRow> = {}): ProjectPanelRow {
  const [baseType, normalized] = key.split(':');
  return {
    ...{ key, baseType, normalized, displayText: normalized, token: `【${normalized}】` },
    fileOccurrences: [{ fileId: 'a', fileName: 'a.docx', occurrences: 2 }],
    ...{ totalOccurrences: 2, mergedKeys: [], splits: [] },
    ...more,
  };
}
const orgOf = (name: string, category: string, exempted: boolean, totalOccurrences = 1) =>
  rowOf(`org_name:${name}`, {
    totalOccurrences,
    orgExemption: { category, categoryLabel: category, exempted },
  });

const zhang = rowOf('name_cn:张三', { mergedKeys: ['name_cn:老张'], displayText: '张三 / 老张' });
const li = rowOf('name_cn:李四');
const splitLi = rowOf('name_cn:李四::split::【李某】', {
  ...{ normalized: '李四', displayText: '李四', token: '【李某】' },
  ...{ isSplitEntry: true, splitFromKey: li.key, splitToken: '【李某】' },
});
const phone = rowOf('phone:13800138000');

let scope: EffectScope;
beforeEach(() => {
  setActivePinia(createPinia());
  scope = effectScope();
});
afterEach(() => scope.stop());

function openPanel(entities: ProjectPanelRow[], defaultTokens = new Map<string, string>()) {
  const input = shallowReactive({ entities, defaultTokens, auditPayload: null as ProjectPanelAudit | null });
  const events: unknown[][] = [];
  const emit = (...event: unknown[]) => void events.push(event);
  const panel = scope.run(() => createProjectPanel(input, emit));
  if (!panel) throw new Error('the scope has ended');
  return { input, panel, events };
}

test('types stand in the order of the matter, others by their names, and kept organisations apart', () => {
  const court = orgOf('某法院', 'judicial', true);
  const groups = panelGroupsOf([
    ...['plate_cn:沪A1', 'uscc:9131', 'contract_amount:1元', 'name:王五'].map((key) => rowOf(key)),
    court,
    orgOf('某公司', 'business', false),
  ]);
  expect(groups.map(({ label }) => label)).toEqual([
    '姓名',
    '单位/机构',
    '金额',
    '车牌号',
    '统一社会信用代码',
  ]);
  expect(groups[1].entries.map(({ normalized }) => normalized)).toEqual(['某公司']);
  // What is deleted with the type.
  expect(groups[1].all).toContain(court);
});

test('kept organisations go by category, then by how often they occur', () => {
  const rows = [
    orgOf('银行', 'financial', true),
    orgOf('小法院', 'judicial', true, 1),
    orgOf('大法院', 'judicial', true, 5),
    orgOf('公安局', 'government', false),
    orgOf('公司', 'business', false),
  ];
  expect(keptOrganisationsOf(rows).map(({ normalized }) => normalized)).toEqual(['大法院', '小法院', '银行']);
  expect(orgCategoriesOf(rows).map(({ category, exempted }) => [category, exempted])).toEqual([
    ['judicial', true],
    ['government', false],
    ['financial', true],
  ]);
});

test('deleting takes every text behind the rows, each once', () => {
  expect(deleteRequestOf([zhang])).toEqual({
    keys: ['name_cn:张三', 'name_cn:老张'],
    label: '张三 / 老张',
    items: 1,
  });
  expect(deleteRequestOf([splitLi, li])).toEqual({ keys: [li.key], label: '已选 2 项敏感信息', items: 2 });
  expect(deleteRequestOf([])).toBeNull();
});

test.each([
  // typed, token in force, automatic token
  ['【甲】', '【甲】', '【甲】', 'keep'],
  ['', '【甲】', '【甲】', 'keep'],
  ['', '【乙】', '【甲】', 'reset'],
  [' 【甲】 ', '【乙】', '【甲】', 'reset'],
  ['【丙】', '【乙】', '【甲】', 'change'],
  ['', '【乙】', undefined, 'keep'],
])('typing "%s" over %s, automatically %s: %s', (typed, token, automatic, commit) => {
  expect(tokenCommitOf({ ...li, token }, typed, automatic)).toBe(commit);
});

test('a split row never falls back to the automatic token', () => {
  expect(tokenCommitOf(splitLi, '', '【甲】')).toBe('keep');
  expect(tokenCommitOf(splitLi, '【甲】', '【甲】')).toBe('change');
});

test('a new token is asked about, and is dropped without consent', async () => {
  const { panel, events } = openPanel([zhang, splitLi]);
  const confirm = useConfirmStore();
  const type = async (row: ProjectPanelRow, token: string, consents: boolean) => {
    panel.edit.start(row);
    panel.edit.typed.value = token;
    const done = panel.edit.commit(row);
    // Leaving the field after Enter.
    void panel.edit.commit(row);
    await expect.poll(() => confirm.active?.description).toContain(`修改为 ${token.trim()}`);
    consents ? confirm.confirm() : confirm.cancel();
    await done;
  };
  await type(zhang, '【甲】', false);
  await type(zhang, ' 【乙】 ', true);
  await type(splitLi, '【丙】', true);
  expect(events).toEqual([
    ['update-token', zhang.key, '【乙】', 2],
    ['update-split-token', li.key, '【李某】', '【丙】'],
  ]);
});

test('only several entities of one type can be merged', () => {
  const { panel, events } = openPanel([zhang, li, splitLi, phone]);
  const { selection, mergeBlockedBy } = panel;
  const pick = (...rows: ProjectPanelRow[]) => {
    selection.clearSelection();
    selection.toggleGroupSelect(rows.map(({ key }) => key));
    return mergeBlockedBy.value;
  };
  selection.toggleMode('merge');
  expect(pick(li, splitLi)).toBe('请勾选至少 2 项');
  expect(pick(li, phone)).toBe('只能合并同类型实体');
  expect(pick(splitLi, zhang)).toBe('');
  panel.merge('');
  expect(selection.selectionMode.value).toBe('merge');
  panel.merge('【甲】');
  expect(selection.selectionMode.value).toBe('none');
  expect(events).toEqual([
    ['validation-toast', { message: '请选择或输入保留的假名', kind: 'error' }],
    ['merge', [zhang.key, li.key], '【甲】'],
  ]);
});

test('a text that the list holds, merged or not, is not added again', () => {
  const { panel, events } = openPanel([zhang]);
  expect(panel.add('  ', 'name')).toBe(false);
  expect(panel.add('老 张', 'name')).toBe(false);
  expect(panel.add(' 王五 ', 'name')).toBe(true);
  expect(panel.openTypes.has('name_cn')).toBe(true);
  expect(events).toEqual([
    ['validation-toast', { message: '该敏感信息已存在', kind: 'error' }],
    ['add-entity', { text: '王五', type: 'name', source: 'panel' }],
  ]);
});

test('a check belongs to one row until its result is told', async () => {
  const { input, panel, events } = openPanel([zhang, li]);
  const { notice, auditOf } = panel.check;
  const answer = async (key: string, missed: number[], changes: Partial<ProjectPanelAudit> = {}) => {
    const rows = missed.map((count, index) => ({ fileId: `${index}`, fileName: `${index}`, missed: count }));
    input.auditPayload = {
      key,
      nonce: 1,
      loading: false,
      submitting: false,
      rows,
      skippedFiles: [],
      ...changes,
    };
    await nextTick();
  };
  panel.checkRow(zhang);
  expect(events).toEqual([['audit-entity', { key: zhang.key, text: '张三', type: 'name_cn' }]]);
  await answer(li.key, [3]);
  expect([notice.value, auditOf(li.key)]).toEqual(['正在检查「张三 / 老张」…', null]);
  await answer(zhang.key, [2, 0, 1]);
  expect(notice.value).toBe('检查完成，遗漏 3 处（2 个文件）');
  expect(auditOf(zhang.key)?.rows).toHaveLength(3);

  const skippedFiles = [{ fileId: 'b', fileName: 'b.pdf', reason: '尚未识别' }];
  await answer(zhang.key, [0], { skippedFiles });
  expect(notice.value).toBe('检查完成，未发现遗漏；另有 1 个文件未能完整检查');
  // The owner gives the check up.
  input.auditPayload = null;
  await nextTick();
  expect([notice.value, panel.check.activeKey.value]).toEqual(['', null]);

  panel.checkRow(li);
  panel.checkRow(li);
  expect([notice.value, panel.check.activeKey.value]).toEqual(['', null]);
  panel.checkRow(splitLi);
  expect(events).toHaveLength(2);
});

test('closing first leaves the selection', () => {
  const { panel, events } = openPanel([li]);
  panel.selection.toggleMode('batch');
  panel.close();
  expect([panel.selection.selectionMode.value, events]).toEqual(['none', []]);
  panel.close();
  expect(events).toEqual([['close']]);
});
