import { expect, test } from 'vitest';
import { ENTITY_SELECTION_STORAGE_KEY } from '#renderer/review/policy/entity-selection.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { filterToEnabledTypes } from './entity-choices.ts';
import { useEntityScope } from './entity-scope.ts';

const NOW = '2026-12-01T00:00:00Z';

test.each([
  [
    'a missing entry is on, but for QR codes',
    { enabled: { name: false }, savedAt: NOW },
    ['seal'],
    ['name', 'qr_code'],
  ],
  [
    'a type that came after the choice is on',
    { enabled: { face: false, signature: false }, savedAt: '2026-09-01T00:00:00+08:00' },
    ['signature'],
    ['face'],
  ],
  [
    'a record with a foreign value is ignored',
    { enabled: { name: false, phone: 'no' }, savedAt: NOW },
    ['name'],
    [],
  ],
])('stored selection: %s', (_, record, on, off) => {
  startPage();
  localStorage.setItem(ENTITY_SELECTION_STORAGE_KEY, JSON.stringify({ overridden: true, ...record }));
  const ids: readonly string[] = useEntityScope().selectedTypeIds;
  expect([...on, ...off].filter((id) => ids.includes(id))).toEqual(on);
});

test('a choice by hand outlives the page, and a profile replaces it only with consent', async () => {
  const page = startPage();
  useEntityScope().setTypeEnabled('phone', false);
  page.reload();
  const scope = useEntityScope();
  const switchAnswering = (answer: 'confirm' | 'cancel') => {
    const switched = scope.switchProfile('system-default');
    useConfirmStore()[answer]();
    return switched;
  };
  expect(await switchAnswering('cancel')).toBe(false);
  expect(scope.selectedTypeIds).not.toContain('phone');
  expect(await switchAnswering('confirm')).toBe(true);
  page.reload();
  expect(useEntityScope().selectedTypeIds).toContain('phone');
});

test('only findings of a type that was switched off are dropped', () => {
  const types = ['name_kinship', 'name_new_rule', 'uscc_old', 'other', 'hotline_400_800', 'email'];
  const kept = filterToEnabledTypes(
    types.map((type) => ({ type })),
    ['name', 'uscc'],
  );
  expect(kept.map(({ type }) => type)).toEqual(types.slice(0, 4));
});
