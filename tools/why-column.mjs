// @ts-check
// Says why the column of a cell is taken for what it is, for `why.mjs`.
import { readFileSync, rmSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildBackEnd } from './build.mjs';
import { makeBuildFolder } from './build-folder.mjs';

const PROGRAMS = ['main/tables/table-package', 'main/tables/recognition/columns/explain-columns'];
const MOST_SIGNS = 20;

/** @param {string} path @param {string} cell "C5" @param {string} [sheetName] the first sheet without one
 * @returns {Promise<string>} */
export async function whyColumn(path, cell, sheetName) {
  const built = makeBuildFolder('why');
  try {
    await buildBackEnd(
      built,
      PROGRAMS.map((program) => `${program}.ts`),
    );
    const [{ openTablePackage }, { explainColumn }] = await Promise.all(
      PROGRAMS.map((program) => import(pathToFileURL(resolve(built, `${program}.js`)).href)),
    );
    const { book } = await openTablePackage(basename(path), readFileSync(path));
    const sheet = book.sheets.find(
      (/** @type {{ name: string }} */ { name }) => !sheetName || name === sheetName,
    );
    const place = sheet?.cells.find((/** @type {{ ref: string }} */ { ref }) => ref === cell.toUpperCase());
    const found = place && explainColumn(sheet, place);
    if (!found) return `${cell} stands in no column.`;
    const { headings, kind, other, evidence } = found;
    const lines = evidence
      .slice(0, MOST_SIGNS)
      .map(
        (/** @type {{ sign: string, weight: number }} */ { sign, weight }) =>
          `${weight.toFixed(2).padStart(7)}  ${sign}`,
      );
    return [`${headings.join(' / ') || 'No heading'}: ${kind}, rather than ${other}`, ...lines].join('\n');
  } finally {
    rmSync(built, { recursive: true, force: true });
  }
}
