// The entities of the project as its panel lists them.

import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import { typePriorityOf } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { groupBy } from '#shared/group-by.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';
import {
  type FileOccurrence,
  fileOccurrencesOf,
  groupOf,
  type ProjectPseudonyms,
  typeOfKey,
} from './project-pseudonyms.ts';

export interface ProjectEntityRow {
  /** Of a split row: the key of its entity, "::split::" and the token. */
  key: string;
  baseType: string;
  normalized: string;
  displayText: string;
  token: string;
  totalOccurrences: number;
  /** Without the documents that have another row. */
  fileOccurrences: FileOccurrence[];
  mergedKeys: string[];
  /** The documents with a token of their own. */
  splits: { fileId: string; fileName: string; token: string }[];
  isSplitEntry?: true;
  splitFromKey?: string;
  splitToken?: string;
}

/** When more than one row in so many has changed, sorting anew is cheaper. */
const FEW = 16;

/** None for a key that no document holds, or that another stands for. */
function entityRowsOf(project: ProjectPseudonyms, key: string): ProjectEntityRow[] {
  const files = project.mergedInto.has(key) ? [] : fileOccurrencesOf(project, key);
  if (files.length === 0) return [];
  const overrides = project.fileOverrides.get(key);
  const group = groupOf(project, key);
  const rowWith = (token: string, fileOccurrences: FileOccurrence[]): ProjectEntityRow => ({
    key,
    baseType: typeOfKey(key),
    normalized: textOfKey(key),
    displayText: group.map(textOfKey).join(' / '),
    token,
    totalOccurrences: fileOccurrences.reduce((sum, { occurrences }) => sum + occurrences, 0),
    fileOccurrences,
    mergedKeys: [],
    splits: [],
  });
  const main = rowWith(
    project.sharedMapping.get(key) ?? '',
    files.filter(({ fileId }) => !overrides?.has(fileId)),
  );
  main.mergedKeys = group.slice(1);
  if (!overrides) return [main];

  const fileIds = new Set([...files.map(({ fileId }) => fileId), ...overrides.keys()]);
  for (const fileId of fileIds) {
    const token = overrides.get(fileId);
    const fileName = files.find((file) => file.fileId === fileId)?.fileName ?? fileId;
    if (token) main.splits.push({ fileId, fileName, token });
  }
  const splitRows = [...groupBy(main.splits, ({ token }) => token).keys()].map(
    (token): ProjectEntityRow => ({
      ...rowWith(
        token,
        files.filter(({ fileId }) => overrides.get(fileId) === token),
      ),
      key: `${key}::split::${token}`,
      isSplitEntry: true,
      splitFromKey: key,
      splitToken: token,
    }),
  );
  return [main, ...splitRows];
}

/** No two rows are equal, so that a row can be found again. */
function compareRows(a: ProjectEntityRow, b: ProjectEntityRow): number {
  return (
    typePriorityOf(a.baseType) - typePriorityOf(b.baseType) ||
    b.totalOccurrences - a.totalOccurrences ||
    comparePinyin(a.normalized, b.normalized) ||
    (a.key < b.key ? -1 : Number(a.key > b.key))
  );
}

function placeOf(rows: readonly ProjectEntityRow[], row: ProjectEntityRow): number {
  let [start, end] = [0, rows.length];
  while (start < end) {
    const middle = (start + end) >> 1;
    if (compareRows(rows[middle], row) < 0) start = middle + 1;
    else end = middle;
  }
  return start;
}

/** Works out only the rows of changed entities. */
export class ProjectEntityRows {
  #rows: readonly ProjectEntityRow[] = [];
  readonly #byKey = new Map<string, ProjectEntityRow[]>();

  update(project: ProjectPseudonyms, changedKeys: Iterable<string>): readonly ProjectEntityRow[] {
    const outdated: ProjectEntityRow[] = [];
    const current: ProjectEntityRow[] = [];
    for (const key of changedKeys) {
      const rows = entityRowsOf(project, key);
      outdated.push(...(this.#byKey.get(key) ?? []));
      current.push(...rows);
      if (rows.length > 0) this.#byKey.set(key, rows);
      else this.#byKey.delete(key);
    }
    if (outdated.length + current.length === 0) return this.#rows;
    if ((outdated.length + current.length) * FEW > this.#rows.length) {
      this.#rows = [...this.#byKey.values()].flat().sort(compareRows);
    } else {
      const rows = [...this.#rows];
      for (const row of outdated) rows.splice(placeOf(rows, row), 1);
      for (const row of current) rows.splice(placeOf(rows, row), 0, row);
      this.#rows = rows;
    }
    return this.#rows;
  }
}
