// Judges what a column holds: all evidence adds up, and the kind with the most weight wins.
import { GOODS, NOTHING } from '../header-fields.ts';
import type { Column } from './column.ts';
import weights from './column-weights.json' with { type: 'json' };
import { signsOf } from './evidence.ts';

const KINDS = [
  ...(['sum', 'person', 'firm', 'place', 'account', 'phone', 'identity', 'number'] as const),
  ...(['login', 'goods', 'text', 'nothing'] as const),
];
export type Kind = (typeof KINDS)[number];
export type Weights = Readonly<Partial<Record<Kind, number>>>;

const WEIGHTS: Readonly<Record<string, Weights>> = weights;
/** Of every column, whatever there is to see. */
const ANY_COLUMN = 'any column';

/** What the engine reads before a value of a kind. The others are told by their form, or by a heading that names them. */
const FIELDS: Readonly<Partial<Record<Kind, string>>> = {
  sum: '金额',
  person: '姓名',
  firm: '机构名称',
  place: '联系地址',
  account: '银行账号',
  phone: '联系电话',
  identity: '身份证号',
  goods: GOODS,
  nothing: NOTHING,
};
/** Their values are known by their form, so that a heading that names them needs no other evidence. */
const FIELDS_OF_NUMBERS =
  /账[号户]|电话|[证件]|代[码号]|编号|专利|微信|邮箱|车牌|网址|密码|坐标|房号|[工学案历院诊卡号单架机]号/;
const FIELDS_OF_KINDS: readonly [Kind, RegExp][] = [
  ['sum', /金额$/],
  ['person', /^(?:姓名|当事人)$/],
  ['firm', /^(?:机构名称|开户行|证券简称|当事人)$/],
  ['place', /^(?:联系地址|房号)$/],
  ['goods', /^(?:产品名称|商品)$/],
];

export interface Opinion {
  kind: Kind;
  weights: Weights;
}

/** What each piece of evidence says, and how much it weighs. */
export const evidenceFor = (column: Column): { sign: string; weights: Weights }[] =>
  [ANY_COLUMN, ...signsOf(column)].flatMap((sign) => {
    const found = WEIGHTS[sign];
    return found ? [{ sign, weights: found }] : [];
  });

export function weighed(evidence: readonly { weights: Weights }[]): Opinion {
  const sums: Partial<Record<Kind, number>> = {};
  for (const { weights: ofSign } of evidence)
    for (const [kind, weight] of Object.entries(ofSign) as [Kind, number][])
      sums[kind] = Math.round(100 * ((sums[kind] ?? 0) + weight)) / 100;
  const weightOf = (kind: Kind) => sums[kind] ?? 0;
  return {
    kind: KINDS.reduce((most, kind) => (weightOf(kind) > weightOf(most) ? kind : most)),
    weights: sums,
  };
}

/** What is seen later joins what a column was judged by. */
export const weighedWith = (before: Weights, signs: readonly string[]): Opinion =>
  weighed([{ weights: before }, ...signs.map((sign) => ({ weights: WEIGHTS[sign] ?? {} }))]);

export const judgeColumn = (column: Column): Opinion => weighed(evidenceFor(column));

export const meanOf = (opinions: readonly Opinion[]): Opinion =>
  weighed(
    opinions.map(({ weights: own }) => ({
      weights: Object.fromEntries(
        Object.entries(own).map(([kind, weight]) => [kind, weight / opinions.length]),
      ),
    })),
  );

/** So much more has to speak for another kind than for the one that a heading names, and more still where it is a label anywhere. */
export const CLEARLY = 1.5;
const SURELY = 4;

/**
 * The label before the values of a column, and how much speaks for each kind then. `named` is what its heading says, which may be
 * more exact than the kind.
 */
export function fieldFor(
  { kind, weights: of }: Opinion,
  named: string | undefined,
  isLabel: boolean,
): { field?: string; weights: Weights } {
  if (named && FIELDS_OF_NUMBERS.test(named)) return { field: named, weights: of };
  const most = of[kind] ?? 0;
  const margin = isLabel ? SURELY : CLEARLY;
  const own = FIELDS_OF_KINDS.filter(([, fields]) => fields.test(named ?? '')).map(([name]) => name);
  const kept = own.filter((name) => (of[name] ?? 0) + margin >= most);
  if (kept.length === 0) return { field: FIELDS[kind], weights: of };
  // What the engine reads there decides between the two.
  return { field: named, weights: { ...of, ...Object.fromEntries(kept.map((name) => [name, most])) } };
}
