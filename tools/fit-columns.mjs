// @ts-check
// Fits the weights with which the evidence for a column counts (column-weights.json) to tables that people have marked:
//   node tools/fit-columns.mjs FOLDER [--index INDEX.json] [--aside LIST.json] [--write]
// FOLDER holds the tables and marks.json: { file: [{ sheet, rows, marks: "B3:B14=P D9=Z" }] }. INDEX says from
// which repository each file is, [{ repository, object, kind }]. LIST names files that take no part; how they come out is printed. The tables never enter the project.
import { readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildBackEnd } from './build.mjs';
import { makeBuildFolder } from './build-folder.mjs';

const TARGET = 'main/tables/recognition/columns/column-weights.json';
const ANY_COLUMN = 'any column';
/** What the letters of the marks mean. */
/** @type {Record<string, string>} */
const KINDS_OF_MARKS = {
  ...{ M: 'sum', P: 'person', O: 'firm', A: 'place', B: 'account', T: 'phone', I: 'identity' },
  ...{ C: 'number', V: 'number', K: 'number', N: 'number', E: 'login', W: 'login' },
  ...{ G: 'goods', X: 'text', Z: 'nothing' },
};
const KINDS = [...new Set(Object.values(KINDS_OF_MARKS))];
/** To miss these is worse than to mask too much. */
/** @type {Record<string, number>} */
const WORTH = { sum: 2, person: 2 };

/** A sign that only one or two sources have says more of them than of columns. */
const FEWEST_SOURCES = 4;
const PENALTY = 1;
const STEPS = 400;
const RATE = 0.1;
const SMALLEST_WEIGHT = 0.05;

/** @typedef {{ file: string, source: string, kind: string, cells: number, signs: string[], isWhole: boolean }} Example */
/** @typedef {Record<string, Record<string, number>>} Weights */

/** Fits them by multinomial logistic regression, step by step down the slope. @param {Example[]} examples @returns {Weights} */
export function fitWeights(examples) {
  /** @type {Map<string, Set<string>>} */
  const sources = new Map([[ANY_COLUMN, new Set()]]);
  /** @type {Map<string, number>} */
  const sizes = new Map();
  for (const { signs, source } of examples) {
    sizes.set(source, (sizes.get(source) ?? 0) + 1);
    for (const sign of signs) sources.set(sign, (sources.get(sign) ?? new Set()).add(source));
  }
  const signs = [...sources]
    .filter(([sign, { size }]) => sign === ANY_COLUMN || size >= FEWEST_SOURCES)
    .map(([sign]) => sign);
  const placeOf = new Map(signs.map((sign, place) => [sign, place * KINDS.length]));
  const rows = examples.map((example) => ({
    places: [ANY_COLUMN, ...example.signs].flatMap((sign) => placeOf.get(sign) ?? []),
    kind: KINDS.indexOf(example.kind),
    // A source with hundreds of like tables tells little more than one with a few.
    weight:
      (Math.sqrt(Math.min(example.cells, 9)) / Math.sqrt(sizes.get(example.source) ?? 1)) *
      3 *
      (WORTH[example.kind] ?? 1),
  }));
  const total = rows.reduce((sum, { weight }) => sum + weight, 0);
  const weights = new Float64Array(signs.length * KINDS.length);
  const [mean, square] = [new Float64Array(weights.length), new Float64Array(weights.length)];
  for (let step = 1; step <= STEPS; step++) {
    const slope = new Float64Array(weights.length);
    for (const { places, kind, weight } of rows) {
      const shares = sharesOf(places, weights);
      for (const [index, share] of shares.entries()) {
        const miss = (share - (index === kind ? 1 : 0)) * weight;
        for (const place of places) slope[place + index] += miss;
      }
    }
    const rate = RATE * (1 - step / (STEPS + 1));
    for (let at = 0; at < weights.length; at++) {
      const down = (slope[at] + PENALTY * weights[at]) / total;
      mean[at] = 0.9 * mean[at] + 0.1 * down;
      square[at] = 0.999 * square[at] + 0.001 * down * down;
      weights[at] -=
        (rate * (mean[at] / (1 - 0.9 ** step))) / (Math.sqrt(square[at] / (1 - 0.999 ** step)) + 1e-9);
    }
  }
  /** @type {Weights} */
  const table = {};
  for (const sign of signs.toSorted()) {
    const from = placeOf.get(sign) ?? 0;
    const own = KINDS.map((kind, index) => [kind, Math.round(weights[from + index] * 100) / 100]).filter(
      ([, weight]) => Math.abs(Number(weight)) >= SMALLEST_WEIGHT,
    );
    if (own.length > 0) table[sign] = Object.fromEntries(own);
  }
  return table;
}

/** @param {number[]} places @param {Float64Array} weights */
function sharesOf(places, weights) {
  const sums = KINDS.map((_, index) => places.reduce((sum, place) => sum + weights[place + index], 0));
  const most = Math.max(...sums);
  const powers = sums.map((sum) => Math.exp(sum - most));
  const all = powers.reduce((sum, power) => sum + power, 0);
  return powers.map((power) => power / all);
}

/** @param {Weights} weights @param {string[]} signs */
export function kindBy(weights, signs) {
  const sumOf = (/** @type {string} */ kind) =>
    [ANY_COLUMN, ...signs].reduce((sum, sign) => sum + (weights[sign]?.[kind] ?? 0), 0);
  return KINDS.reduce((most, kind) => (sumOf(kind) > sumOf(most) ? kind : most));
}

/** Of each kind, how many cells are judged rightly, and as what the others. @param {Weights} weights @param {Example[]} examples */
export function report(weights, examples) {
  const lines = KINDS.map((kind) => {
    /** @type {Record<string, number>} */
    const judged = {};
    for (const { signs, cells } of examples.filter((example) => example.kind === kind && example.isWhole)) {
      const found = kindBy(weights, signs);
      judged[found] = (judged[found] ?? 0) + cells;
    }
    const all = Object.values(judged).reduce((sum, count) => sum + count, 0);
    const others = Object.entries(judged)
      .filter(([found]) => found !== kind)
      .sort((a, b) => b[1] - a[1])
      .map(([found, count]) => `${found} ${count}`);
    return `${kind.padEnd(9)} ${String(judged[kind] ?? 0).padStart(6)} of ${String(all).padStart(6)}   ${others.join(', ')}`;
  });
  return lines.join('\n');
}

/** "C" is 2. @param {string} letters */
const columnNumber = (letters) =>
  [...letters].reduce((sum, letter) => 26 * sum + letter.charCodeAt(0) - 64, 0) - 1;

/** The letters of the marked cells by "row:column", from 0. @param {string} marks */
function cellsMarked(marks) {
  /** @type {Map<string, string>} */
  const cells = new Map();
  for (const [, c1, r1, c2 = c1, r2 = r1, letter] of marks.matchAll(/([A-Z]+)(\d+)(?::([A-Z]+)(\d+))?=(\w)/g))
    for (let row = Number(r1) - 1; row < Number(r2); row++)
      for (let col = columnNumber(c1); col <= columnNumber(c2); col++) cells.set(`${row}:${col}`, letter);
  return cells;
}

const MARKED_COLUMNS = 16;

/** @param {string} folder @param {Map<string, string>} sources @returns {Promise<Example[]>} */
async function examplesIn(folder, sources) {
  const built = makeBuildFolder('bench');
  const program = 'bench/marked-columns';
  // The engine's names are read by a process of their own.
  await buildBackEnd(built, [`${program}.ts`, 'main/workers/ner-process.ts']);
  process.env.MORVEK_DIST = built;
  const { columnsOfTable, useFolder } = await import(pathToFileURL(resolve(built, `${program}.js`)).href);
  useFolder(join(built, 'user'));
  /** @type {Record<string, { sheet: number, rows: number[], marks: string }[]>} */
  const marked = JSON.parse(readFileSync(join(folder, 'marks.json'), 'utf8'));
  /** @type {Example[]} */
  const examples = [];
  for (const [file, sheets] of Object.entries(marked)) {
    const origin = { file, source: sources.get(file) ?? file };
    for (const { sheet, rows, marks } of sheets) {
      const columns = await columnsOfTable(file, readFileSync(join(folder, file)), sheet);
      examples.push(...examplesOf(columns, rows, cellsMarked(marks), origin));
    }
  }
  return examples;
}

/**
 * @param {{ region: any, col: number, column: any, signs: string[], signsOfFirst: string[], readings?: string[] }[]} columns
 * @param {number[]} rows
 * @param {Map<string, string>} marks
 * @param {{ file: string, source: string }} origin
 */
export function examplesOf(columns, rows, marks, origin) {
  return columns.flatMap(({ region: { range, headerRows }, col, column, signs, signsOfFirst, readings }) => {
    /** @type {Record<string, number>} */
    const kinds = {};
    const shown = rows
      .map((row) => row - 1)
      .filter((row) => range.r1 <= row && row <= range.r2 && !headerRows.includes(row));
    const filled = new Set(column.cells.map((/** @type {{ row: number }} */ { row }) => row));
    for (const row of shown.filter((row) => filled.has(row))) {
      const kind = KINDS_OF_MARKS[marks.get(`${row}:${col}`) ?? 'Z'];
      kinds[kind] = (kinds[kind] ?? 0) + 1;
    }
    const [most] = Object.entries(kinds).sort((a, b) => b[1] - a[1]);
    if (!most || col >= MARKED_COLUMNS) return [];
    const example = { ...origin, kind: most[0], cells: most[1], signs, isWhole: true };
    return [
      example,
      { ...example, signs: signsOfFirst, cells: 1, isWhole: false },
      ...(readings ? [{ ...example, signs: [...signs, ...readings], isWhole: false }] : []),
    ];
  });
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  const [folder, ...options] = process.argv.slice(2);
  if (!folder)
    throw new Error('usage: fit-columns.mjs FOLDER [--index INDEX.json] [--aside LIST.json] [--write]');
  const listIn = (/** @type {string} */ option) =>
    options.includes(option) ? JSON.parse(readFileSync(options[options.indexOf(option) + 1], 'utf8')) : [];
  const aside = new Set(listIn('--aside'));
  /** @type {{ repository: string, object: string, kind: string }[]} */
  const index = listIn('--index');
  const sources = new Map(
    index.map(({ repository, object, kind }) => [`${object.slice(0, 12)}.${kind}`, repository]),
  );
  const examples = await examplesIn(folder, sources);
  const weights = fitWeights(examples.filter(({ file }) => !aside.has(file)));
  if (options.includes('--write')) writeFileSync(TARGET, `${JSON.stringify(weights, null, 1)}\n`);
  console.log(`${examples.length} columns, ${Object.keys(weights).length} signs`);
  console.log(report(weights, aside.size > 0 ? examples.filter(({ file }) => aside.has(file)) : examples));
  process.exit(0);
}
