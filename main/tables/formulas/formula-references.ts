// Which cells a formula reads. Whatever isn't understood is declared so, never guessed.
import { excelRange } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { MAX_SHEET_ROWS } from '#shared/tables/table-limits.ts';
import type { FormulaName } from '../table-source.ts';
import { NAME_CHARACTER, SHEET_PREFIX, STRING_LITERAL, unquote, withoutLiterals } from './formula-text.ts';
import { plainReferences } from './plain-references.ts';

/**
 * Counts the ranges of one formula together with those its names bring in. Going beyond it makes
 * the formula unsupported and throws nothing.
 */
const MAX_REFERENCES = 4096;
const MAX_NAME_DEPTH = 32;

/**
 * Global by default, since replace has to find every match. Patterns meant for test pass 'iu'
 * instead: a global one keeps lastIndex between calls and could begin the next text in its middle.
 */
const pattern = (source: string, flags = 'giu') => new RegExp(source, flags);
const WORD_START = `(?<!${NAME_CHARACTER})`;
const PREFIX = `(${SHEET_PREFIX})?`;
const CELL = String.raw`\$?[A-Z]{1,3}\$?[1-9]\d*`;
const COLUMN = String.raw`\$?[A-Z]{1,3}`;

/** INDIRECT("Sheet2!B3", TRUE), or a literal to be passed over. */
const LITERAL_INDIRECT = pattern(
  String.raw`${STRING_LITERAL}|${WORD_START}INDIRECT\s*\(\s*(${STRING_LITERAL})\s*(?:[,;]\s*(?:TRUE|1)\s*)?\)`,
);
const WHOLE_ADDRESS = pattern(`^${PREFIX}${CELL}(?::${CELL})?$`, 'iu');
/** 表1[姓名] of an unknown table, A1#, @A:A, OFFSET(…) */
const BEYOND_ANALYSIS = pattern(
  String.raw`[[\]#@]|${WORD_START}(?:_xlfn\.)?(?:INDIRECT|OFFSET|LET|LAMBDA)\s*\(`,
  'iu',
);
/** Sheet1!$A$1:B9 */
const CELL_REFERENCE = pattern(
  String.raw`${WORD_START}${PREFIX}(${CELL})(?::${PREFIX}(${CELL}))?(?!${NAME_CHARACTER}|\s*\()`,
);
/** Sheet1!A:$C */
const COLUMN_REFERENCE = pattern(`${WORD_START}${PREFIX}(${COLUMN}):(${COLUMN})(?!${NAME_CHARACTER}|[!(])`);
const FUNCTION_OR_TRUTH = pattern(
  String.raw`${WORD_START}(?:[\p{L}_]${NAME_CHARACTER}*\s*\(|(?:TRUE|FALSE)(?!${NAME_CHARACTER}|!))`,
);
/** 税率, Sheet1!my.name */
const NAME = pattern(String.raw`${WORD_START}${PREFIX}([\p{L}_\\][\p{L}\p{N}_.\\]*)`);
/** Numbers and operators. Not the colon: one that is left joins computed ends (A1:INDEX(…)), whose cells nobody collected. */
const HARMLESS = /(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?|[\s=+\-*/^&%,;(){}<>]/gi;
/** $A$1, $A */
const ABSOLUTE = /^\$[A-Z]+(?:\$\d+)?$/i;

interface FormulaReferences {
  refs: { sheet: string; range: CellRange }[];
  /**
   * True when the formula may read more than refs lists.
   */
  unsupported: boolean;
}

export type FormulaResolver = (formulaOrName: string, sheetName: string) => FormulaReferences;

/** What a defined name's references must have, since they would otherwise depend on the cell that uses it. */
interface Demands {
  absolute?: boolean;
  sheetPrefix?: boolean;
}

const UNKNOWN: FormulaReferences = { refs: [], unsupported: true };

/**
 * Each pass swaps what it understood for a blank, and whatever is left at the end makes the
 * formula unsupported. SUM(a1:$B$2)*1.5e3&"C3" loses its literal, then the range, then SUM( and at
 * last the number and signs, so nothing remains.
 */
function collectFormulaReferences(
  formula: string,
  currentSheet: string,
  resolveName: FormulaResolver,
  writeOut: (formula: string) => string,
  demands: Demands = {},
): FormulaReferences {
  // INDIRECT is folded first, as its address stands in a literal that the next step blanks out.
  // Within a defined name it isn't folded, and BEYOND_ANALYSIS then reports it.
  const text = writeOut(withoutLiterals(demands.absolute ? formula : foldIndirect(formula)));
  const refs: FormulaReferences['refs'] = [];
  let unsupported = BEYOND_ANALYSIS.test(text);
  const sheetOf = (prefix?: string) => {
    if (!prefix) return currentSheet;
    return prefix.startsWith("'") ? unquote(prefix.slice(0, -1)) : prefix.slice(0, -1);
  };
  const add = (found: FormulaReferences) => {
    // Taken whole or not at all: with 4000 ranges collected, a name that brings 100 adds none and
    // sets unsupported.
    const fits = refs.length + found.refs.length <= MAX_REFERENCES;
    if (fits) refs.push(...found.refs);
    unsupported ||= found.unsupported || !fits;
    return ' ';
  };
  const addRange = (prefix: string | undefined, ends: string[], address: string) => {
    const sheet = sheetOf(prefix);
    const range = rangeOrNothing(address);
    // Under a name's demands T!A1 is loose for want of $, and $A$1 for want of a sheet if the name
    // belongs to the whole workbook.
    const isLoose =
      (demands.sheetPrefix && !prefix) || (demands.absolute && !ends.every((end) => ABSOLUTE.test(end)));
    // A colon is left in the sheet when writeOut couldn't split a span such as 'S:X'!, because one
    // end is no known sheet.
    return add(
      !range || isLoose || sheet.includes(':') ? UNKNOWN : { refs: [{ sheet, range }], unsupported: false },
    );
  };
  // The order matters: NAME would also match A1 or SUM, so cells, columns and functions must be
  // gone before it runs. A lone cell becomes a range with two equal ends. Two ends on different
  // sheets are unknown.
  const rest = text
    .replace(CELL_REFERENCE, (_, prefix, first, secondPrefix, last = first) =>
      secondPrefix && sheetOf(secondPrefix).toLowerCase() !== sheetOf(prefix).toLowerCase()
        ? add(UNKNOWN)
        : addRange(prefix, [first, last], `${first}:${last}`),
    )
    .replace(COLUMN_REFERENCE, (_, prefix, first, last) =>
      addRange(prefix, [first, last], `${first}1:${last}${MAX_SHEET_ROWS}`),
    )
    .replace(FUNCTION_OR_TRUTH, ' ')
    .replace(NAME, (_, prefix, name) => add(resolveName(name, sheetOf(prefix))))
    .replace(HARMLESS, '');
  return { refs, unsupported: unsupported || rest !== '' };
}

/** `sheets` are the names of all sheets, in their order. */
export function createFormulaReferenceResolver(
  names: readonly FormulaName[],
  sheets: readonly string[],
): FormulaResolver {
  const writeOut = plainReferences(names, sheets);
  const keyOf = (name: string, sheet = '') => `${sheet}!${name}`.toLowerCase();
  /** Null where a name is defined twice. */
  const defined = new Map<string, FormulaName | null>();
  // A third definition finds the null and leaves it, so the name stays undecided.
  for (const entry of names) {
    const key = keyOf(entry.name, entry.sheetName);
    defined.set(key, defined.has(key) ? null : entry);
  }
  const known = new Map<string, FormulaReferences>();
  const expanding = new Set<FormulaName>();

  const expand: FormulaResolver = (name, sheet) => {
    // The sheet's own name hides the workbook's, even when it is null for being defined twice.
    const entry = defined.get(defined.has(keyOf(name, sheet)) ? keyOf(name, sheet) : keyOf(name));
    // The set holds only the names on the current path, so it shows a ring, as in ring+1, and its
    // size is the depth.
    if (!entry || expanding.has(entry) || expanding.size >= MAX_NAME_DEPTH) return UNKNOWN;
    expanding.add(entry);
    const demands = { absolute: true, sheetPrefix: entry.sheetName === undefined };
    const found = collectFormulaReferences(
      entry.formula,
      entry.sheetName ?? sheet,
      resolveName,
      writeOut,
      demands,
    );
    expanding.delete(entry);
    return found;
  };
  const resolveName: FormulaResolver = (name, sheet) => {
    // The sheet is part of the key, since the same name may mean something else on another sheet.
    const found = known.get(keyOf(name, sheet)) ?? expand(name, sheet);
    known.set(keyOf(name, sheet), found);
    return found;
  };
  return (formula, sheet) => collectFormulaReferences(formula, sheet, resolveName, writeOut);
}

export function rangeOrNothing(address: string): CellRange | undefined {
  try {
    return excelRange(address);
  } catch {
    return undefined;
  }
}

function foldIndirect(formula: string): string {
  // Only a literal that is a cell address as a whole is folded: INDIRECT("名单!B3") becomes (名单!B3),
  // while INDIRECT("A:A") stays and counts as unsupported.
  return formula.replace(LITERAL_INDIRECT, (whole, literal?: string) =>
    literal && WHOLE_ADDRESS.test(unquote(literal)) ? `(${unquote(literal)})` : whole,
  );
}
