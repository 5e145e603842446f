// What the numbers of a table's columns are to each other: 数量 × 单价 = 金额, 收入 − 支出 = 余额. Arithmetic needs no words.
import type { Role } from './column.ts';

/** The numbers of a row by their columns. */
export type Numbers = ReadonlyMap<number, number>;

const MOST_COLUMNS = 14;
const MOST_ROWS = 12;
/** A single row may agree by chance. */
const FEWEST_ROWS = 2;
const SHARE_OF_ROWS = 0.8;

const isSame = (one: number, other: number): boolean =>
  Math.abs(one - other) <= Math.max(0.011, Math.abs(one) * 1e-6);
/** 1 × 5 = 5 and 0 + 5 = 5 show nothing. */
const tells = (one: number, other: number): boolean => one !== 0 && other !== 0 && one !== 1 && other !== 1;

type Operation = (one: number, other: number) => number;
const RELATIONS: readonly { operation: Operation; result: Role; part: Role }[] = [
  { operation: (one, other) => one * other, result: 'product', part: 'factor' },
  { operation: (one, other) => one + other, result: 'total', part: 'part' },
];

function holds(rows: readonly Numbers[], columns: readonly number[], operation: Operation): boolean {
  let [tried, right] = [0, 0];
  for (const row of rows) {
    const [one, other, result] = columns.map((col) => row.get(col));
    if (one === undefined || other === undefined || result === undefined || !tells(one, other)) continue;
    tried++;
    if (isSame(operation(one, other), result)) right++;
    else if (tried - right > (1 - SHARE_OF_ROWS) * rows.length) return false;
  }
  return right >= FEWEST_ROWS && right >= SHARE_OF_ROWS * tried;
}

/** A balance: each number is the one above it with what came in or went out. */
function carriesOn(rows: readonly Numbers[], result: number, change: number): boolean {
  let [tried, right] = [0, 0];
  for (const [index, row] of rows.entries()) {
    const [now, before, step] = [row.get(result), rows[index - 1]?.get(result), row.get(change)];
    if (now === undefined || before === undefined || !step || now === before) continue;
    tried++;
    if (isSame(Math.abs(now - before), Math.abs(step))) right++;
  }
  return right > FEWEST_ROWS && right >= SHARE_OF_ROWS * tried;
}

/** Several columns side by side that add up to another one: 一月 | 二月 | 三月 | 合计 */
function addsUp(rows: readonly Numbers[], parts: readonly number[], result: number): boolean {
  let [tried, right] = [0, 0];
  for (const row of rows) {
    const total = row.get(result);
    const numbers = parts.flatMap((col) => row.get(col) || []);
    if (total === undefined || numbers.length < 2) continue;
    tried++;
    if (
      isSame(
        numbers.reduce((sum, number) => sum + number, 0),
        total,
      )
    )
      right++;
  }
  return right >= FEWEST_ROWS && right >= SHARE_OF_ROWS * tried;
}

/** Of each column its roles, with the columns towards which it has them. */
export type Roles = ReadonlyMap<number, ReadonlyMap<Role, ReadonlySet<number>>>;

export function rolesIn(table: readonly Numbers[]): Roles {
  const roles = new Map<number, Map<Role, Set<number>>>();
  const add = (col: number, role: Role, others: readonly number[]) => {
    const own = roles.get(col) ?? new Map<Role, Set<number>>();
    roles.set(col, own);
    own.set(role, new Set([...(own.get(role) ?? []), ...others]));
  };
  const relate = (parts: readonly number[], result: number, part: Role, role: Role) => {
    add(result, role, parts);
    for (const col of parts) add(col, part, [result]);
  };
  const rows = table.filter(({ size }) => size > 1).slice(0, MOST_ROWS);
  const columns = [...new Set(rows.flatMap((row) => [...row.keys()]))]
    .sort((a, b) => a - b)
    .slice(0, MOST_COLUMNS);
  for (const [index, one] of columns.entries())
    for (const other of columns.slice(index + 1))
      for (const { operation, result: role, part } of RELATIONS)
        for (const result of columns)
          if (result !== one && result !== other && holds(rows, [one, other, result], operation))
            relate([one, other], result, part, role);
  for (const result of columns)
    for (const change of columns)
      if (result !== change && carriesOn(rows, result, change)) relate([change], result, 'part', 'total');
  for (const [from] of columns.entries())
    for (let to = from + 3; to <= columns.length; to++) {
      const parts = columns.slice(from, to);
      for (const result of [columns[from - 1], columns[to]])
        if (result !== undefined && addsUp(rows, parts, result)) relate(parts, result, 'part', 'total');
    }
  return roles;
}
