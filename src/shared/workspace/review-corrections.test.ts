import { expect, test } from 'vitest';
import { doAtOnce } from '../long-work.ts';
import type { ReviewDocumentDraft } from './drafts.ts';
import { deriveWorkspaceCorrections } from './review-corrections.ts';
import type { StoredCorrection } from './snapshot.ts';

const deleted = { deleted: true };
const added = { userAdded: true };
const finding = (id: string, text: string, more: object = {}) => ({ id, type: 'name_cn', text, ...more });

function derive(entities: object[], workspaceCorrections: StoredCorrection[] = [], now = 'then') {
  const review = { kind: 'docx', entities } as ReviewDocumentDraft;
  return doAtOnce(
    deriveWorkspaceCorrections({ documents: [{ id: 'd', review }], workspaceCorrections }, now),
  );
}
const told = (corrections: StoredCorrection[]) =>
  corrections.map(({ kind, pattern, origin }) => `${kind} ${pattern} ${origin}`);

test('corrections follow from decisions, which come first; masking wins, and a risky text needs the word of the user', () => {
  const entities = [
    finding('a', '张三丰', deleted),
    finding('b', '张三丰'),
    finding('c', '甲方'),
    finding('d', '李四', added),
    finding('e', '王小五', deleted),
    finding('f', '赵小六', { ...deleted, reviewDecisionScope: 'occurrence' }),
    finding('g', '安小七'),
  ];
  const first = derive(entities);
  expect(told(first)).toEqual([
    'forceDetect 李四 automatic',
    'forceSkip 王小五 automatic',
    'forceDetect 安小七 automatic',
    'forceDetect 张三丰 automatic',
  ]);
  expect(first[3].sourceDecisionIds).toEqual(['active:d:b']);
  const disabled = first.map((one) => ({ ...one, enabled: false }));
  expect(derive([entities[1]], disabled, 'now')).toEqual([disabled[3]]);
  // In their place among those that stay as they are, also after many edits.
  const more = [...entities, finding('h', '白小八')];
  const second = derive(more, first, 'now');
  expect(told(derive([...more, finding('i', '陈小九')], second))).toEqual([
    'forceDetect 李四 automatic',
    'forceSkip 王小五 automatic',
    'forceDetect 安小七 automatic',
    'forceDetect 白小八 automatic',
    'forceDetect 陈小九 automatic',
    'forceDetect 张三丰 automatic',
  ]);
  expect(second.filter((one) => !first.includes(one))).toMatchObject([
    { pattern: '白小八', updatedAt: 'now' },
  ]);
  const changed = derive([{ ...entities[1], id: 'x' }], first, 'now');
  expect(changed).toMatchObject([{ id: first[3].id, createdAt: 'then', updatedAt: 'now' }]);
});

test('what was drawn or found as a picture teaches no text', () => {
  const entities = [
    finding('a', '印章', { ...added, type: 'seal', meta: { imageBbox: {} } }),
    finding('b', '印章', { ...added, type: 'seal' }),
    finding('c', '手写签名', { type: 'signature' }),
    finding('d', '手动遮盖区域001', { ...added, type: 'other', meta: { manualRegionOnly: true } }),
  ];
  expect(derive(entities)).toEqual([]);
});

test.each([
  [deleted, {}, 'forceSkip 张三丰 imported'],
  [deleted, added, 'forceDetect 张三丰 automatic'],
  [{}, deleted, 'forceDetect 张三丰 imported'],
  [{}, {}, 'forceDetect 张三丰 imported'],
])('an imported correction from %o meets %o', (there, here, expected) => {
  const imported = derive([finding('a', '张三丰', there)]).map((one) => ({
    ...one,
    origin: 'imported' as const,
  }));
  expect(told(derive([finding('b', '张三丰', here)], imported))).toEqual([expected]);
});

test('texts that only look different are one, so that no run meets both a yes and a no', () => {
  const imported = derive([finding('a', 'ACME Ltd', { ...deleted, type: 'org_name' })]).map((one) => ({
    ...one,
    origin: 'imported' as const,
  }));
  const here = finding('b', 'Acme  Ltd', { ...added, type: 'org_name_party' });
  expect(told(derive([here], imported))).toEqual(['forceDetect Acme  Ltd automatic']);
});
