// Writes masks into the units of a document, and into the text that the units are taken from.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { groupBy } from '#shared/group-by.ts';
import type {
  CanonicalDocumentSidecar,
  CanonicalSidecarUnit,
  CanonicalUnitStructure,
} from '#shared/pdf/canonical-sidecar.ts';
import type { ReplacedSpans, SanitizationLedgerEntry } from '../records/sanitization.ts';
import { compactCompareText } from '../text-forms.ts';
import { orderUnits } from './resolution-context.ts';
import { locateCanonicalUnits } from './source-ranges.ts';

/**
 * Offsets count in the unit's own text before any edit of this round, with the end exclusive.
 */
interface UnitEdit extends TextSpan {
  replacement: string;
}

/** By unit id. */
export type UnitEdits = ReadonlyMap<string, readonly UnitEdit[]>;

/**
 * The spans in `replaced` are offsets into the edited text of each unit, so they only fit together
 * with this `document`.
 */
export interface EditedDocument {
  document: CanonicalDocumentSidecar;
  replaced: ReplacedSpans;
}

/** A text that runs over several units has its mask in the first and leaves the others. */
export function replacementEdits(
  entries: readonly Pick<SanitizationLedgerEntry, 'anchors' | 'replacementText'>[],
): UnitEdits {
  // An entry without a replacement text deletes its stretch, since the empty string is written in
  // the first unit too.
  const edits = entries.flatMap(({ anchors, replacementText = '' }) =>
    anchors.map(({ unitId, unitStart: start, unitEnd: end }, index) => ({
      unitId,
      edit: { start, end, replacement: index === 0 ? replacementText : '' },
    })),
  );
  const byUnit = groupBy(edits, ({ unitId }) => unitId);
  return new Map([...byUnit].map(([unitId, own]) => [unitId, own.map(({ edit }) => edit)]));
}

/** The edits of a unit must not overlap. */
export function applyUnitEdits(
  document: CanonicalDocumentSidecar,
  edits: UnitEdits,
  earlier: ReplacedSpans = new Map(),
): EditedDocument {
  // A copy, so the caller's map stays as it was and units without edits in this round keep their
  // earlier spans.
  const replaced = new Map(earlier);
  const texts = new Map<CanonicalSidecarUnit, string>();
  for (const unit of document.units) {
    const ownEdits = edits.get(unit.unitId);
    if (!ownEdits?.length) continue;
    const { text, spans, moved } = editText(unit.text, ownEdits);
    texts.set(unit, text);
    // Earlier spans were measured in the text before this round, so they are moved first. The new
    // ones follow them, which means the list isn't sorted by position.
    replaced.set(unit.unitId, [...(earlier.get(unit.unitId) ?? []).map(moved), ...spans]);
  }
  // This needs the edited texts of all units, because a longer or shorter mask shifts every unit
  // behind it.
  const { text, places } = documentText(document, texts);
  const { normalizedText: _normalized, offsetMap: _offsets, ...rest } = document;
  return {
    document: {
      ...rest,
      text,
      units: document.units.map((unit) => withText(unit, texts.get(unit) ?? unit.text, places.get(unit))),
    },
    replaced,
  };
}

interface PlacedEdit extends UnitEdit {
  newStart: number;
  newEnd: number;
}

/**
 * Builds the new text from left to right and notes where each replacement lands. "Eva met Bob"
 * with 0–3 as "[P1]" and 8–11 as "[P2]" becomes "[P1] met [P2]", with spans 0–4 and 9–13. An
 * earlier span 4–7 over "met" moves to 5–8.
 */
function editText(text: string, edits: readonly UnitEdit[]) {
  let edited = '';
  let next = 0;
  const placed = [...edits]
    .sort((a, b) => a.start - b.start)
    .map((edit): PlacedEdit => {
      edited += text.slice(next, edit.start);
      const newStart = edited.length;
      edited += edit.replacement;
      next = edit.end;
      return { ...edit, newStart, newEnd: edited.length };
    });
  edited += text.slice(next);
  return {
    text: edited,
    spans: placed.map(({ newStart, newEnd }) => ({ start: newStart, end: newEnd })),
    moved: ({ start, end }: TextSpan): TextSpan => ({
      start: movedOffset(placed, start, 'newStart'),
      end: movedOffset(placed, end, 'newEnd'),
    }),
  };
}

/** @param side Where an offset goes that lies inside an edit: a span grows over what it reaches into. */
function movedOffset(edits: readonly PlacedEdit[], offset: number, side: 'newStart' | 'newEnd'): number {
  // The first edit that ends behind the offset. An edit that ends right at it counts as passed,
  // and as edits are sorted and don't overlap, their ends rise too.
  const next = firstPassing(edits.length, (at) => edits[at].end > offset);
  // Behind the last edit, the offset shifts by the whole change in length. This needs at least one
  // edit, which holds because units without edits are skipped earlier.
  if (next === edits.length) return offset + edits[next - 1].newEnd - edits[next - 1].end;
  const edit = edits[next];
  // With 8–11 replaced at 9–13, offset 9 goes to 9 as a start and to 13 as an end. An offset at
  // the edit's start or before it only shifts.
  return offset > edit.start ? edit[side] : offset + edit.newStart - edit.start;
}

interface DocumentText {
  text: string;
  places: Map<CanonicalSidecarUnit, TextSpan>;
}

function documentText(
  { text, units }: CanonicalDocumentSidecar,
  texts: ReadonlyMap<CanonicalSidecarUnit, string>,
): DocumentText {
  // Without places, each unit keeps the global offsets it has.
  if (texts.size === 0) return { text, places: new Map() };
  const ordered = orderUnits(units);
  return patchedText(text, ordered, texts) ?? joinedText(ordered, texts);
}

/**
 * Keeps the white space between the units. Nothing when the text holds more than its units: nobody has looked for
 * reviewed texts there.
 */
function patchedText(
  text: string,
  units: readonly CanonicalSidecarUnit[],
  texts: ReadonlyMap<CanonicalSidecarUnit, string>,
): DocumentText | undefined {
  // Sorted by where the units stand in the text, as the walk below copies it from front to back.
  const ranges = [...locateCanonicalUnits(units, text).values()].sort(
    (a, b) => a.start - b.start || a.end - b.end,
  );
  // A unit that wasn't found has no range, and its text could then stay in the result unmasked.
  if (text === '' || ranges.length < units.length) return undefined;
  const places = new Map<CanonicalSidecarUnit, TextSpan>();
  let patched = '';
  let next = 0;
  for (const { unit, start, end } of ranges) {
    const written = text.slice(start, end);
    const edited = texts.get(unit);
    const isStray = start < next || text.slice(next, start).trim() !== '';
    // An edited unit must stand in the text letter for letter. An untouched one may differ in its
    // compact form's terms, and then the document's own spelling is kept.
    const isOwn =
      written === unit.text ||
      (edited === undefined && compactCompareText(written) === compactCompareText(unit.text));
    if (isStray || !isOwn) return undefined;
    patched += text.slice(next, start);
    places.set(unit, { start: patched.length, end: patched.length + (edited ?? written).length });
    patched += edited ?? written;
    next = end;
  }
  const rest = text.slice(next);
  return rest.trim() === '' ? { text: patched + rest, places } : undefined;
}

/**
 * Puts one line break between units: "ab" and "cde" stand at 0–2 and 3–6.
 */
function joinedText(
  units: readonly CanonicalSidecarUnit[],
  texts: ReadonlyMap<CanonicalSidecarUnit, string>,
): DocumentText {
  const places = new Map<CanonicalSidecarUnit, TextSpan>();
  let next = 0;
  const parts = units.map((unit) => {
    const part = texts.get(unit) ?? unit.text;
    places.set(unit, { start: next, end: next + part.length });
    next += part.length + 1;
    return part;
  });
  return { text: parts.join('\n'), places };
}

function withText(
  unit: CanonicalSidecarUnit,
  text: string,
  place: TextSpan = { start: unit.globalStart, end: unit.globalEnd },
): CanonicalSidecarUnit {
  // The copy needs no other form of the text, and the old one would still spell what was masked.
  const { normalizedText: _normalized, offsetMap: _offsets, ...rest } = unit;
  // Structure goes only when the text really changed. Anchors get the unit's new place only where
  // they had offsets before.
  return {
    ...rest,
    text,
    ...(unit.structure && text !== unit.text && { structure: withoutSpelledText(unit.structure) }),
    globalStart: place.start,
    globalEnd: place.end,
    anchors: (unit.anchors ?? []).map((anchor) => ({
      ...anchor,
      ...(anchor.start !== undefined && { start: place.start }),
      ...(anchor.end !== undefined && { end: place.end }),
    })),
  };
}

/** The characters with their boxes, and the pieces of a line, would still spell what was masked. */
function withoutSpelledText({ ocr, pdf, ...rest }: CanonicalUnitStructure): CanonicalUnitStructure {
  const { charBoxes: _boxes, regionAmountSpans: _amounts, ...ownOcr } = ocr ?? {};
  // Old advances could even pass for those of a mask with as many characters, since they are
  // matched to a text by count alone.
  const {
    charBoxes: _pdfBoxes,
    regionAmountSpans: _pdfAmounts,
    assemblyMembers: _members,
    advanceRuns: _advances,
    ...ownPdf
  } = pdf ?? {};
  // Each part returns only if it was there, so a unit without OCR data doesn't gain an empty
  // `ocr`.
  return { ...rest, ...(ocr && { ocr: ownOcr }), ...(pdf && { pdf: ownPdf }) };
}
