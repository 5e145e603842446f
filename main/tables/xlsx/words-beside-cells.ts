// People write names beside the cells too: on the tabs of the sheets, among the choices for a cell and in what is said of
// them, in rules that colour cells, in comments, headers, text boxes and charts. What is masked in the cells is replaced
// there as well, and put back by a restore.
import { localName } from '#main/base/xml/xml-reader.ts';
import { isElement, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { NAME_CHARACTER, STRING_LITERAL, unquote } from '../formulas/formula-text.ts';
import { quotedSheet } from '../formulas/plain-references.ts';
import { FORMULA, FORMULA_ATTRIBUTE, REMOVED, removeWhole } from './live-content.ts';
import { children } from './package-parts.ts';

const LONGEST_SHEET_NAME = 31;
const NOT_IN_SHEET_NAMES = /[\\/*?[\]:]/g;
/** 名单!, '1月 名单'!, 一月:三月! */
const SHEETS_OF_REFERENCE = new RegExp(
  String.raw`(?:'((?:[^']|'')+)'|(?<!${NAME_CHARACTER})([\p{L}_]${NAME_CHARACTER}*(?::[\p{L}_]${NAME_CHARACTER}*)?))!`,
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
/** &C, &12, &"宋体,加粗", &KFF0000 in a header. */
export const HEADER_CODE = /(&"[^"]*"|&K[\dA-F]{2}(?:[\dA-F]{4}|[+-]\d{3})|&[A-Z]|&\d{1,2})/g;
const LONGEST_HEADER = 255;

/** http://a.example, \\\\server\\share */
const ADDRESS = /[\\/]{2}/;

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

/** The new names of the sheets that change theirs. No two may be alike. */
export function renamedSheets(names: readonly string[], replace: ReplaceWords): Map<string, string> {
  const taken = new Set(names.map((name) => name.toLowerCase()));
  const renamed = new Map<string, string>();
  for (const name of names) {
    const wanted = replace(name);
    if (wanted === name) continue;
    const allowed = wanted.replace(NOT_IN_SHEET_NAMES, ' ').replace(/^'+|'+$/g, '');
    let text = allowed.slice(0, LONGEST_SHEET_NAME);
    for (let number = 2; !text.trim() || taken.has(text.toLowerCase()); number++)
      text = `${allowed.slice(0, LONGEST_SHEET_NAME - `${number}`.length)}${number}`;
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
  /** For a restore: an address that came back with a document gets no original. */
  keepsAddresses: boolean;
  /** Takes what had to leave. */
  removed: Set<string>;
}

export function holdsWords(xml: string, { replace, renameSheets }: WordChanges): boolean {
  return replace(xml) !== xml || renameSheets(xml) !== xml;
}

/** `root` is what follows the rows of a sheet, or another part with formulas. */
export function replaceWordsIn(
  root: XmlElement,
  { replace: replaceAll, renameSheets, removed, keepsAddresses }: WordChanges,
): void {
  const replace = (text: string, element: XmlElement) =>
    keepsAddresses && ADDRESS.test(text) ? text : replaceAll(text, element);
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
      const pieces = element.children.join('').split(HEADER_CODE);
      // Every other one is a code.
      const changed = pieces.map((text, index) => (index % 2 ? text : replaceAll(text, element))).join('');
      if (changed.length <= LONGEST_HEADER) element.children = [changed];
    }
    if (TEXT.test(local)) gone.push(...replaceInRuns(element, replaceAll));
    if (!FORMULA.test(local)) return;
    element.children = element.children.map((child) => {
      if (isElement(child)) return child;
      return renameSheets(child).replace(LITERALS, (literal) => {
        const words = unquote(literal);
        const changed = replace(words, element);
        if (changed === words) return literal;
        const rule = ruleOf(element);
        if (rule && changed.length > LONGEST_LITERAL) tooLong.add(rule);
        return changed.length > LONGEST_LITERAL ? literal : `"${changed.replaceAll('"', '""')}"`;
      });
    });
  });
  if (tooLong.size > 0) removed.add(REMOVED.choices);
  tooLong.forEach(removeWhole);
  for (const element of gone) replaceElement(element);
}

/** A name may go on from one run to the next. Then the first one takes the whole text. Answers what has to leave. */
function replaceInRuns(element: XmlElement, replace: ReplaceWords): XmlElement[] {
  const runs: { parent: XmlElement; index: number; text: string }[] = [];
  visitElements(element, (parent) => {
    for (const [index, text] of parent.children.entries())
      if (!isElement(text) && (text.trim() || localName(parent.name) === 't'))
        runs.push({ parent, index, text });
  });
  const before = runs.map(({ text }) => text).join('');
  const after = replace(before, element);
  if (after === before) return [];
  const each = runs.map(({ text }) => replace(text, element));
  const texts = each.join('') === after ? each : [after];
  for (const [at, { parent, index }] of runs.entries()) parent.children[index] = texts[at] ?? '';
  const { parent } = element;
  // No text may stand among the numbers of a chart.
  if (parent && /^num/.test(localName(parent.parent?.name ?? ''))) return [parent];
  // They say at which letters a comment names somebody.
  return children(parent ?? undefined, 'mentions');
}

const cut = (changed: string, before: string, longest: number) =>
  changed === before ? before : changed.slice(0, longest);

/** The formula of a newer rule stands one level deeper. */
function ruleOf({ parent }: XmlElement): XmlElement | undefined {
  const isRule = (element?: XmlElement | null) =>
    /^(?:dataValidation|cfRule)$/.test(localName(element?.name ?? ''));
  return [parent, parent?.parent].find(isRule) ?? undefined;
}
