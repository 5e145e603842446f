// People write names beside the cells too: on the tabs of the sheets, among the choices for a cell and in what is said of
// them, in rules that colour cells, in comments, headers, text boxes and charts. What is masked in the cells is replaced
// there as well, and put back by a restore.
import { decodeXML } from 'entities/decode';
import { localName } from '#main/base/xml/xml-reader.ts';
import { isElement, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { TableBook } from '#shared/tables/workbook.ts';
import { NAME_CHARACTER, STRING_LITERAL, unquote } from '../formulas/formula-text.ts';
import { quotedSheet } from '../formulas/plain-references.ts';
import { FORMULA, FORMULA_ATTRIBUTE, REMOVED, removeWhole } from './live-content.ts';
import { children } from './package-parts.ts';

const LONGEST_SHEET_NAME = 31;
const NOT_IN_SHEET_NAMES = /[\\/*?[\]:]/g;
/** 名单!, 1月份!, '1月 名单'!, 一月:三月! */
const SHEETS_OF_REFERENCE = new RegExp(
  `(?:'((?:[^']|'')+)'|(?<!${NAME_CHARACTER})(${NAME_CHARACTER}+(?::${NAME_CHARACTER}+)?))!`,
  'gu',
);
const LITERALS = new RegExp(STRING_LITERAL, 'g');
/** A spreadsheet program takes longer ones for damage. */
const LONGEST_LITERAL = 255;
const LONGEST_WORDS: Readonly<Record<string, number>> = {
  'item val': 255,
  'textpath string': 255,
  'dataValidation prompt': 255,
  'dataValidation error': 225,
  'dataValidation promptTitle': 32,
  'dataValidation errorTitle': 32,
  'cfRule text': LONGEST_LITERAL,
  'filter val': LONGEST_LITERAL,
  'customFilter val': LONGEST_LITERAL,
};

/** A comment, a paragraph of a text box or of a title, an old text box, a label or a value that a chart keeps. */
const TEXT = /^(?:text|p|textbox|v)$/;
const HEADER = /^(?:odd|even|first)(?:Header|Footer)$/;
/** &C, &12, &"宋体,加粗", &KFF0000 in a header, but not the &&M of H&&M. */
const HEADER_CODE = /((?<=(?<!&)(?:&&)*)&(?:"[^"]*"|K[\dA-F]{2}(?:[\dA-F]{4}|[+-]\d{3})|[A-Z]|\d{1,2}))/g;
const LONGEST_HEADER = 255;
/** What begins a new line in a paragraph or in an old text box. */
const LINE_BREAK = /^(?:br|div|p)$/;

const TAG = /<[^>]*>/g;

/** http://a.example, \\\\server\\share */
const ADDRESS = /[\\/]{2}/;

/** For a restore: an address that came back with a document gets no original. */
export const holdsAddress = (text: string): boolean => ADDRESS.test(text);

/** Is given each text whole, with the element that has it. */
export type ReplaceWords = (text: string, element?: XmlElement) => string;

/** xl/comments1.xml, xl/comments/comment1.xml, xl/threadedComments/threadedComment1.xml */
export const COMMENTS = /^xl\/.*comments?\d*\.xml$/i;
/** Parts with formulas of their own. */
export const WITH_FORMULAS =
  /^xl\/(?:workbook|(?:drawings|charts|ctrlProps|tables|chartsheets|dialogsheets)\/[^/]+)\.(?:xml|vml)$/i;
const DIAGRAMS = /^xl\/diagrams\/(?:data|drawing)\d*\.xml$/i;

/** Of a part beside the sheets. */
export const holdsWordsToReview = (name: string): boolean =>
  [WITH_FORMULAS, COMMENTS, DIAGRAMS].some((pattern) => pattern.test(name));

/** Nothing leads half a pseudonym back. */
const HALF_PSEUDONYM = /【[^】]*$/;

function cutTo(longest: number, text: string): string {
  if (text.length <= longest) return text;
  const cut = text.slice(0, longest);
  return cut.replace(HALF_PSEUDONYM, '') || cut;
}

/** Those with a chart alone have one too. */
export const tabsOf = ({ sheets, otherSheets = [] }: Pick<TableBook, 'sheets' | 'otherSheets'>): string[] => [
  ...sheets.map(({ name }) => name),
  ...otherSheets,
];

/** The new names of the sheets that change theirs. No two may be alike. `removed` takes what had to leave. */
export function renamedSheets(
  names: readonly string[],
  replace: ReplaceWords,
  removed?: Set<string>,
): Map<string, string> {
  const taken = new Set(names.map((name) => name.toLowerCase()));
  const renamed = new Map<string, string>();
  for (const name of names) {
    const wanted = replace(name);
    if (wanted === name) continue;
    const allowed = wanted.replace(NOT_IN_SHEET_NAMES, ' ').replace(/^'+|'+$/g, '');
    if (allowed.length > LONGEST_SHEET_NAME) removed?.add(REMOVED.endOfTab);
    let text = cutTo(LONGEST_SHEET_NAME, allowed);
    for (let number = 2; !text.trim() || taken.has(text.toLowerCase()); number++)
      text = cutTo(LONGEST_SHEET_NAME - `${number}`.length, allowed) + number;
    taken.add(text.toLowerCase());
    renamed.set(name, text);
  }
  return renamed;
}

/** For formulas, also within their texts: INDIRECT("名单!A1"). */
export function sheetRenamer(renamed: ReadonlyMap<string, string>): (formula: string) => string {
  const byName = new Map([...renamed].map(([name, text]) => [name.toLowerCase(), text]));
  return (formula) =>
    formula.replace(SHEETS_OF_REFERENCE, (whole, quoted?: string, plain = '') => {
      const names: string[] = (quoted ? unquote(`'${quoted}'`) : plain).split(':');
      const isRenamed = names.some((name) => byName.has(name.toLowerCase()));
      return isRenamed
        ? quotedSheet(names.map((name) => byName.get(name.toLowerCase()) ?? name).join(':'))
        : whole;
    });
}

export interface WordChanges {
  replace: ReplaceWords;
  renameSheets(formula: string): string;
  /** For a restore. */
  keepsAddresses: boolean;
  /** Takes what had to leave. */
  removed: Set<string>;
}

/** A program that saves a comment begins a new run at each change of script, in the midst of a pseudonym. */
export function holdsWords(xml: string, { replace, renameSheets }: WordChanges): boolean {
  const readings = [xml, xml.replace(TAG, '')].map((text) => decodeXML(text));
  return readings.some((text) => replace(text) !== text || renameSheets(text) !== text);
}

/** `tooLong` takes each text that stays, since it would become too long. */
export function replaceLiterals(
  formula: string,
  replace: (words: string) => string,
  tooLong?: (words: string) => void,
): string {
  return formula.replace(LITERALS, (literal) => {
    const words = unquote(literal);
    const changed = replace(words);
    if (changed === words) return literal;
    if (changed.length <= LONGEST_LITERAL) return `"${changed.replaceAll('"', '""')}"`;
    tooLong?.(words);
    return literal;
  });
}

/** `root` is what follows the rows of a sheet, or another part with formulas. */
export function replaceWordsIn(
  root: XmlElement,
  { replace: replaceAll, renameSheets, removed, keepsAddresses }: WordChanges,
): void {
  const replace = (text: string, element: XmlElement) =>
    keepsAddresses && holdsAddress(text) ? text : replaceAll(text, element);
  const cut = (changed: string, before: string, longest: number) => {
    if (changed === before || changed.length <= longest) return changed;
    removed.add(REMOVED.endOfWords);
    return cutTo(longest, changed);
  };
  const tooLong = new Set<XmlElement>();
  const gone: XmlElement[] = [];
  visitElements(root, (element) => {
    const local = localName(element.name);
    const { attributes } = element;
    for (const [name, value] of Object.entries(attributes)) {
      const own = localName(name);
      const longest = LONGEST_WORDS[`${local} ${own}`];
      if (longest) attributes[name] = cut(replace(value, element), value, longest);
      else if (FORMULA_ATTRIBUTE.test(own) || (local === 'hyperlink' && own === 'location'))
        attributes[name] = renameSheets(value);
    }
    if (HEADER.test(local)) {
      const header = element.children.join('');
      element.children = [replaceInHeader(header, (text) => replaceAll(text, element), removed)];
    }
    if (TEXT.test(local)) gone.push(...replaceInRuns(element, replaceAll));
    if (!FORMULA.test(local)) return;
    element.children = element.children.map((child) => {
      if (isElement(child)) return child;
      return replaceLiterals(
        renameSheets(child),
        (words) => replace(words, element),
        () => {
          const rule = ruleOf(element);
          if (rule) tooLong.add(rule);
        },
      );
    });
  });
  if (tooLong.size > 0) removed.add(REMOVED.choices);
  tooLong.forEach(removeWhole);
  for (const element of gone) replaceElement(element);
}

const headerText = (written: string) => written.replaceAll('&&', '&');

/** As people read it. */
export const withoutHeaderCodes = (header: string): string => headerText(header.replace(HEADER_CODE, ''));

/** A header that becomes too long loses the end of its texts: no name may stay for that. */
function replaceInHeader(header: string, replace: ReplaceWords, removed: Set<string>): string {
  // Every other one is a code.
  const pieces = header.split(HEADER_CODE);
  const changed = pieces.map((piece, index) => {
    const text = headerText(piece);
    const replaced = index % 2 ? text : replace(text);
    return replaced === text ? piece : replaced.replaceAll('&', '&&');
  });
  if (changed.join('') === header) return header;
  let excess = changed.join('').length - LONGEST_HEADER;
  if (excess > 0) removed.add(REMOVED.endOfHeader);
  for (let index = changed.length - 1; index >= 0 && excess > 0; index -= 2) {
    const { length } = changed[index];
    changed[index] = changed[index]
      .slice(0, Math.max(0, length - excess))
      .replace(HALF_PSEUDONYM, '')
      .replace(/&+$/, '');
    excess -= length - changed[index].length;
  }
  return changed.join('');
}

interface TextRun {
  parent: XmlElement;
  index: number;
  text: string;
}

const textOf = (runs: readonly TextRun[]) => runs.map(({ text }) => text).join('');

function linesOf(element: XmlElement): TextRun[][] {
  const lines: TextRun[][] = [[]];
  const read = (parent: XmlElement): void => {
    for (const [index, child] of parent.children.entries()) {
      if (isElement(child)) {
        const local = localName(child.name);
        if (LINE_BREAK.test(local) && lines.some(({ length }) => length > 0)) lines.push([]);
        if (local === 't' && child.children.length === 0)
          lines[lines.length - 1].push({ parent: child, index: 0, text: '' });
        read(child);
      } else if (child.trim() || localName(parent.name) === 't')
        lines[lines.length - 1].push({ parent, index, text: child });
    }
  };
  read(element);
  return lines;
}

/** A name may go on from one run to the next. Then the first one takes the whole text. Answers what has to leave. */
function replaceInRuns(element: XmlElement, replace: ReplaceWords): XmlElement[] {
  const lines = linesOf(element);
  const before = lines.map(textOf).join('\n');
  const after = replace(before, element);
  if (after === before) return [];
  const pieces = after.split('\n');
  // A mark over several lines leaves fewer, and its restore has to find room for all of them again.
  const isAligned = pieces.length === before.split('\n').length;
  const wanted = isAligned ? lines : lines.filter((runs) => runs.length > 0);
  for (const [at, runs] of wanted.entries()) {
    const isRest = !isAligned && at === wanted.length - 1;
    const count = isAligned ? textOf(runs).split('\n').length : 1;
    const own = pieces.splice(0, isRest ? pieces.length : count).join('\n');
    const text = isRest && at > 0 ? own.replace(/\n+$/, '') : own;
    const each = runs.map((run) => replace(run.text, element));
    const texts = each.join('') === text ? each : [text];
    for (const [index, run] of runs.entries()) run.parent.children[run.index] = texts[index] ?? '';
  }
  const { parent } = element;
  // No text may stand among the numbers of a chart.
  if (parent && /^num/.test(localName(parent.parent?.name ?? ''))) return [parent];
  // They say at which letters a comment names somebody.
  return children(parent ?? undefined, 'mentions');
}

/** The formula of a newer rule stands one level deeper. */
function ruleOf({ parent }: XmlElement): XmlElement | undefined {
  const isRule = (element?: XmlElement | null) =>
    /^(?:dataValidation|cfRule)$/.test(localName(element?.name ?? ''));
  return [parent, parent?.parent].find(isRule) ?? undefined;
}
