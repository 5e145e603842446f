import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { resolveOverlappingNameMatches } from './overlapping-names.ts';

test('of overlapping names the one that fills its cell stays, then the repaired, the surer and the shorter one', () => {
  const repaired = { boundaryNormalizedFrom: '张三丰等' };
  const inCell = { field: '姓名', matchMode: 'label_vertical' };
  const cases: [PIIMatch[], string[]][] = [
    [[matchAt('name_cn', '苗语', 0, {}, 0.99), matchAt('name_cn', '苗语中', 0, inCell, 0.96)], ['苗语中']],
    [[matchAt('name_cn', '李娜', 0, {}, 0.99), matchAt('name_cn', '李娜等', 0, inCell, 0.96)], ['李娜']],
    [[matchAt('name_cn', '张三', 0, {}, 0.8), matchAt('name_cn', '张三丰', 0, {}, 0.9)], ['张三丰']],
    [[matchAt('name_cn', '张三丰', 0, {}, 0.95), matchAt('name_cn', '三丰', 1, repaired, 0.5)], ['三丰']],
    [
      [matchAt('name_cn', '张三', 0), matchAt('name_cn', '李四', 2), matchAt('org_name', '张三', 0)],
      ['张三', '张三', '李四'],
    ],
  ];
  for (const [matches, expected] of cases)
    expect(textsOf(resolveOverlappingNameMatches(matches))).toEqual(expected);
});
