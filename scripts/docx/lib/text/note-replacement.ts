import { attribute, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { DocxMaskEntity, LinePlace, ReplacementOccurrence } from '#shared/docx/masking-run.ts';
import { createLookup, type HitFilter, type LiteralLookup } from '../literals/literal-lookup.ts';
import { orgPropagationContextPasses } from '../literals/org-context-guard.ts';
import { markedSpansIn } from './kept-places.ts';
import { type PartChanges, unwrapHyperlink } from './run-replacement.ts';
import { keepSpaces } from './story-text.ts';
import { replaceInTextNodes } from './text-nodes.ts';

const SEPARATORS = new Set(['separator', 'continuationseparator']);

/** The number of a note that holds text, null for the lines that separate notes from the page. */
function noteNumber(note: XmlElement): number | null {
  if (SEPARATORS.has((attribute(note, 'type') ?? '').toLowerCase())) return null;
  const id = Number(attribute(note, 'id') ?? Number.NaN);
  if (!Number.isInteger(id)) return 1;
  return id < 0 ? null : id;
}

function wholeNumber(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isInteger(number) ? number : null;
}

/** An entity that was found in a note belongs to that note, and there to one of its occurrences. */
function belongsTo(entity: DocxMaskEntity, note: number, nth: number): boolean {
  const { noteId, noteOccurrenceIndex } = entity.meta ?? {};
  if (noteId !== undefined && noteId !== null && wholeNumber(noteId) !== note) return false;
  if (noteOccurrenceIndex === undefined || noteOccurrenceIndex === null) return true;
  return wholeNumber(noteOccurrenceIndex) === nth;
}

/** Replaces the entities in the footnotes or endnotes of a part. Answers what was replaced, in reading order. */
export function redactNotes(
  root: XmlElement,
  entities: readonly DocxMaskEntity[],
  marked: readonly LinePlace[],
  changes: PartChanges,
): ReplacementOccurrence[] {
  const lookup = createLookup(entities);
  const occurrences: ReplacementOccurrence[] = [];
  visitElements(root, (element) => {
    if (element.tag !== 'w:footnote' && element.tag !== 'w:endnote') return;
    const number = noteNumber(element);
    if (number !== null) occurrences.push(...redactNote(element, number, lookup, marked, changes));
  });
  return occurrences;
}

function redactNote(
  note: XmlElement,
  number: number,
  lookup: LiteralLookup,
  places: readonly LinePlace[],
  { stats, droppedLinks }: PartChanges,
): ReplacementOccurrence[] {
  const nodes: XmlElement[] = [];
  visitElements(note, (element) => {
    if (element.tag === 'w:t' || element.tag === 'm:t') nodes.push(element);
  });
  const text = nodes.map((node) => node.children.join('')).join('');
  const accepts: HitFilter = (literal, start, end, nth) =>
    belongsTo(literal.entity, number, nth) &&
    (!literal.isGuarded || orgPropagationContextPasses(text, start, end));

  const marked = markedSpansIn(text, places);
  return replaceInTextNodes(nodes, lookup, { accepts, marked }).map(
    ({ nodes: touched, replacement, original, isExact }) => {
      for (const node of touched) {
        keepSpaces(node);
        unwrapHyperlink(hyperlinkAround(node), droppedLinks);
      }
      stats.total_replacements += 1;
      stats.note_replacements += 1;
      if (!isExact) stats.normalized_replacements += 1;
      return { token: replacement, original };
    },
  );
}

function hyperlinkAround(element: XmlElement): XmlElement | null {
  let around = element.parent;
  while (around && around.tag !== 'w:hyperlink') around = around.parent;
  return around;
}
