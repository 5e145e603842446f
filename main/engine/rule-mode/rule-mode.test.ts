import { expect, test } from 'vitest';
import { textsOf } from '#tests/helpers/placed-match.ts';
import { finalizeDetectedTextMatches } from '../names/dropped/gate.ts';
import { readByRulesAlone } from './rule-mode.ts';

test('whoever stands behind a label keeps his name through the last clean-up, even if it is a word', async () => {
  const text = '法定代表人：付清，授权章程为我方代表，总经理：权重。原告花费较多。';
  const found = await readByRulesAlone(text, {});
  expect(textsOf(finalizeDetectedTextMatches(found, text, 'other'))).toEqual(['付清', '章程']);
});
