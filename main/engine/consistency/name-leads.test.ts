import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { withoutLeads } from './name-leads.ts';

test.each([
  ['和航远沟通。航远回复，航远发货', ['和航远', '航远', '航远'], ['航远', '航远', '航远']],
  ['航远侧部署。航远回复，航远发货', ['航远侧', '航远', '航远'], ['航远', '航远', '航远']],
  // The longer text is the name, and 航远 somebody else.
  ['和航远付款，和航远发货，航远收货', ['和航远', '和航远', '航远'], ['和航远', '和航远', '航远']],
  ['始终秉承海西银行的传统', ['秉承海西银行'], ['海西银行']],
  ['主要因报告期子公司航远物流有限公司亏损', ['主要因报告期子公司航远物流有限公司'], ['航远物流有限公司']],
  ['同禾贸易付款', ['同禾贸易'], ['同禾贸易']],
  ['举报人沈兰与航远物流有限公司', ['举报人沈兰与航远物流有限公司'], ['沈兰', '航远物流有限公司']],
])('in %s the firms are called %j', (text, found, names) => {
  let from = 0;
  const matches = found.map((name) => {
    const start = text.indexOf(name, from);
    from = start + name.length;
    return matchAt('org_name', name, start);
  });
  expect(textsOf(withoutLeads(text, matches))).toEqual(names);
});
