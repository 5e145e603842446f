import { expect, test } from 'vitest';
import {
  hasVerdict,
  isDecidedEntity,
  isRejectedEntity,
  isUserAddedEntity,
  isUserOriginEntity,
} from './finding-origin.ts';

const byUser = { operationSource: 'user' };
const state = (status: string) => ({ ...byUser, reviewState: { ...byUser, status } });
const LISTED = { source: 'ruleset-force-detect' };

test.each<[string, object, answers: string]>([
  ['found', { id: 'entity-1', meta: { source: 'ner_direct' } }, ''],
  ['drawn on a page', { meta: { ...state('user-added'), manual: true } }, 'added, own, verdict, decided'],
  ['drawn in an earlier version', { meta: byUser }, 'added, own, verdict, decided'],
  ['added in a table', { manual: true, sheetId: 's', cellRef: 'A1' }, 'added, own, verdict, decided'],
  ['added, as stored', { userAdded: true, meta: {} }, 'added, own, verdict, decided'],
  [
    'added in all documents, and put back after a deletion',
    { id: 'entity-project-add-1-0', meta: state('pending') },
    'added, own, verdict, decided',
  ],
  [
    'found, stored, and then given another type',
    { userAdded: false, meta: state('user-added') },
    'added, own, verdict, decided',
  ],
  ['confirmed', { confirmed: true, meta: state('confirmed') }, 'own, verdict, decided'],
  ['hidden with its type and shown again', { meta: state('pending') }, 'own, decided'],
  ['asked for by the black list', { id: 'entity-project-audit-1-0', userAdded: false, meta: LISTED }, ''],
  ['deleted', { deleted: true, meta: state('rejected') }, 'own, verdict, decided, rejected'],
  [
    'deleted by the flag alone',
    { deleted: true, meta: { reviewState: { status: 'pending' } } },
    'verdict, decided, rejected',
  ],
  [
    'an addition that was deleted',
    { id: 'entity-manual-1', deleted: true, meta: state('rejected') },
    'added, own, verdict, decided, rejected',
  ],
])('what was %s', (_case, finding, expected) => {
  const answers = {
    added: isUserAddedEntity(finding),
    own: isUserOriginEntity(finding),
    verdict: hasVerdict(finding),
    decided: isDecidedEntity(finding),
    rejected: isRejectedEntity(finding),
  };
  const given = Object.entries(answers).flatMap(([name, holds]) => (holds ? name : []));
  expect(given.join(', ')).toBe(expected);
});
