import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { doAtOnce } from '#shared/long-work.ts';
import { withoutDoubtfulOrganisations } from './doubtful-organisations.ts';

function kept(text: string, guesses: readonly string[], score: number): string[] {
  let from = 0;
  const matches = guesses.map((original): PIIMatch => {
    const start = text.indexOf(original, from);
    from = start + 1;
    const position = { start, end: start + original.length };
    const meta = { source: 'ner_direct', ner: { type: 'org_name', score } } as const;
    return { type: 'org_name', original, masked: '***', position, confidence: score, meta };
  });
  return doAtOnce(withoutDoubtfulOrganisations(text, matches)).map(({ original }) => original);
}

test.each([
  ['words of a trade', '龙骨吊顶的安装，乙方执两份。', ['龙骨吊顶', '执两份'], []],
  ['a party', '供货方：沐春\n尾款归澜禾所有。', ['沐春', '澜禾'], ['沐春', '澜禾']],
  ['what companies do', '澜禾称货已发出，后沐春供货。', ['澜禾', '沐春'], ['澜禾', '沐春']],
  ['another place', '澜禾吊顶一批。货款付给澜禾。', ['澜禾', '澜禾'], ['澜禾', '澜禾']],
  [
    'its full name',
    '沐春厂区示意，青州沐春水泥有限公司',
    ['沐春', '青州沐春水泥有限公司'],
    ['沐春', '青州沐春水泥有限公司'],
  ],
  ['the end of a name', '途经青禾养老院、青禾餐饮', ['青禾养老院', '青禾餐饮'], ['青禾养老院', '青禾餐饮']],
  ['a piece of another word', 'NORD 图样，NORDEN LTD公司', ['NORD', 'NORDEN LTD公司'], ['NORDEN LTD公司']],
  [
    'a person or a place',
    '乘风破浪 易沐禾 二等奖，青州市 西坪',
    ['易沐禾', '青州市 西坪'],
    ['易沐禾', '青州市 西坪'],
  ],
])(
  'an unsure guess stays hidden only where the text shows an organisation: %s',
  (_, text, guesses, names) => {
    expect(kept(text, guesses, 0.7)).toEqual(names);
  },
);

test('a surer guess falls only where it ends in a word of the language', () => {
  expect(kept('吊装作业须报批，沐春外墙', ['吊装作业', '沐春'], 0.82)).toEqual(['沐春']);
  expect(kept('吊装作业须报批', ['吊装作业'], 0.92)).toEqual(['吊装作业']);
  expect(kept('参加沐禾海外访学项目', ['沐禾'], 0.82)).toEqual([]);
});

test.each([
  [
    'what somebody knows',
    '熟悉 Lodestar、Kafkaesque，精通 Hystrix',
    ['Lodestar', 'Kafkaesque', 'Hystrix'],
    [],
  ],
  [
    'what something is built on, also elsewhere',
    '基于Lodestar开发。Lodestar界面',
    ['Lodestar', 'Lodestar'],
    [],
  ],
  ['a list of programs', '开发工具：SVN，Lodestar，MySQL', ['Lodestar'], []],
  ['a party', '使用Nordhaven。与Nordhaven签订合同', ['Nordhaven', 'Nordhaven'], ['Nordhaven', 'Nordhaven']],
  ['whose goods are used', '使用 Nordhaven 提供的仓库', ['Nordhaven'], ['Nordhaven']],
  ['English sentences', 'sent in Word format by Nordhaven, in Java', ['Nordhaven'], ['Nordhaven']],
  ['a legal form', '了解 Nordhaven Ltd 的报价', ['Nordhaven Ltd'], ['Nordhaven Ltd']],
])('a firm in Latin letters of which the model is unsure may be a program: %s', (_, text, guesses, names) => {
  expect(kept(text, guesses, 0.93)).toEqual(names);
  expect(kept(text, guesses, 0.99)).toEqual(guesses);
});
