// Spreads the findings of a Word file over every place of their text, so that each place is one entity.
import { SELECTION_CONTEXT_LENGTH } from '#renderer/review/model/entities/docx-entities.ts';
import {
  entityRegionOf,
  isPictureEntity,
  normalizeEntityFocusText,
} from '#renderer/review/model/entities/entity-identity.ts';
import {
  buildCompactTextIndex,
  foldAnchorText,
  foldPunctuation,
} from '#renderer/review/model/entities/text/blank-text.ts';
import { docxRegionAt } from '#renderer/review/model/entities/text/docx-line-region.ts';
import { isValidTypedOccurrenceContext } from '#renderer/review/model/entities/text/occurrence-boundaries.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { MAIN_TEXT_REGIONS } from '#shared/docx/masking-run.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { isRejectedEntity, isUserOriginEntity } from '#shared/workspace/finding-origin.ts';

const PICTURE_TEXT_MARK = '\n[图片OCR]';
const NOT_FOUND = '正文中未找到对应 occurrence';
const TOO_MANY = '记录数多于正文实际 occurrence';
const REGION_OF_MARKER: Readonly<Record<string, string>> = {
  '[批注]': 'comment',
  '[图表]': 'drawing',
  '[编号]': 'drawing',
};

export interface TextOccurrence extends TextSpan {
  contextBefore: string;
  contextAfter: string;
}

/**
 * Blanks and the width of punctuation don't count. The text is read once for all needles: where the first two characters
 * of any of them stand, their lengths tell which texts may begin there. Hundreds of telephones begin alike.
 */
export function occurrenceFinder(
  text: string,
  needles: readonly string[],
): (needle: string) => TextOccurrence[] {
  const { normalized, normalizedToSource } = buildCompactTextIndex(text);
  const folded = foldPunctuation(normalized);
  const keyAt = (within: string, at: number) => (within.charCodeAt(at) << 15) ^ within.charCodeAt(at + 1);
  const startsOf = new Map<string, number[]>(needles.map((needle) => [foldAnchorText(needle), []]));
  const lengthsOfKey = new Map<number, Set<number>>();
  for (const wanted of startsOf.keys()) {
    const key = keyAt(wanted, 0);
    lengthsOfKey.set(key, (lengthsOfKey.get(key) ?? new Set<number>()).add(wanted.length));
  }
  const note = (key: number, at: number) => {
    const lengths = lengthsOfKey.get(key);
    if (lengths) for (const length of lengths) startsOf.get(folded.slice(at, at + length))?.push(at);
  };
  for (let at = 0; at < folded.length; at++) {
    note(keyAt(folded, at), at);
    if (at + 1 < folded.length) note(folded.charCodeAt(at) << 15, at);
  }
  return (needle) => {
    const wanted = foldAnchorText(needle);
    if (!wanted) return [];
    const found: TextOccurrence[] = [];
    let free = 0;
    for (const at of startsOf.get(wanted) ?? []) {
      if (at < free) continue;
      free = at + wanted.length;
      const start = normalizedToSource[at];
      const end = normalizedToSource[free - 1] + 1;
      const contextBefore = text.slice(Math.max(0, start - SELECTION_CONTEXT_LENGTH), start);
      found.push({
        start,
        end,
        contextBefore,
        contextAfter: text.slice(end, end + SELECTION_CONTEXT_LENGTH),
      });
    }
    return found;
  };
}

/** Tables and text boxes count as "body": their lines don't tell. */
export function regionAt(text: string, offset: number): string {
  const lineStart = text.lastIndexOf('\n', offset) + 1;
  return REGION_OF_MARKER[text.slice(lineStart, lineStart + 4)] ?? docxRegionAt(text, offset).region;
}

const groupKeyOf = (entity: ReviewEntity) =>
  [entityRegionOf(entity), normalizeEntityType(entity.type), normalizeEntityFocusText(entity.text)].join(
    '||',
  );
const placeKey = (start: number, end: number) => `${start}:${end}`;
const placeKeyOf = ({ startOffset, endOffset }: ReviewEntity) => placeKey(startOffset, endOffset);

export function expandDocxEntitiesToOccurrences(
  entities: readonly ReviewEntity[],
  documentText: string,
): ReviewEntity[] {
  if (!documentText || entities.length === 0) return [...entities];
  const body = documentText.slice(0, bodyEndOf(documentText, entities));
  const staysPut = (entity: ReviewEntity) => isPictureEntity(entity) || isUserOriginEntity(entity);
  const groups = groupBy(
    entities.filter((entity) => !staysPut(entity)),
    groupKeyOf,
  );
  const find = occurrenceFinder(
    body,
    [...groups.values()].map(([{ text }]) => text),
  );
  const entitiesAt = groupBy(entities, placeKeyOf);
  const copiedPlaces = new Set<string>();
  const result = entities.filter(staysPut);

  for (const [key, group] of groups) {
    const [{ type, text }] = group;
    const members = group.toSorted((a, b) => a.startOffset - b.startOffset);
    // What detection found at a place stays: it saw more than the context here does, such as the head of a column.
    const detected = new Set(members.map(placeKeyOf));
    const places = find(text).filter(
      ({ start, end }) =>
        detected.has(placeKey(start, end)) || isValidTypedOccurrenceContext(body, start, end, type, text),
    );
    const free = placeMembers(members, places, result);

    const model = members.find(({ deleted }) => !deleted) ?? members[0];
    if (normalizeEntityType(model.type) === 'contract_amount' || model.meta.documentOccurrenceReconciled)
      continue;
    const forbidsCopy = (other: ReviewEntity) =>
      entityRegionOf(other) !== entityRegionOf(model) ||
      (isRejectedEntity(other) && groupKeyOf(other) === key);
    free.forEach((place, index) => {
      const at = placeKey(place.start, place.end);
      // The same name in the body and in a table makes two groups, which see the same free places.
      const copyKey = `${at}:${normalizeEntityType(type)}`;
      if (entitiesAt.get(at)?.some(forbidsCopy) || copiedPlaces.has(copyKey)) return;
      copiedPlaces.add(copyKey);
      result.push(syntheticCopy(model, place, index, documentText));
    });
  }
  return result.sort((a, b) => a.startOffset - b.startOffset || a.id.localeCompare(b.id));
}

function bodyEndOf(text: string, entities: readonly ReviewEntity[]): number {
  const mark = text.indexOf(PICTURE_TEXT_MARK);
  if (mark >= 0) return mark;
  // A face or a QR code stands at offset 0, which says nothing about where the body ends.
  return entities.reduce(
    (end, entity) =>
      isPictureEntity(entity) && entity.startOffset > 0 ? Math.min(end, entity.startOffset) : end,
    text.length,
  );
}

/** Adds the members to `result`, each at its place, and answers the places that none took. */
function placeMembers(
  members: readonly ReviewEntity[],
  places: readonly TextOccurrence[],
  result: ReviewEntity[],
): TextOccurrence[] {
  const free = new Map(places.map((place) => [placeKey(place.start, place.end), place]));
  const take = (entity: ReviewEntity, place: TextOccurrence) => {
    free.delete(placeKey(place.start, place.end));
    result.push(placedAt(entity, place));
  };
  // Those that stand right go first, or a stray one would push them all on by one place.
  const strays: ReviewEntity[] = [];
  for (const entity of members) {
    const place = free.get(placeKeyOf(entity));
    if (place) take(entity, place);
    else strays.push(entity);
  }
  for (const entity of strays) {
    const distanceTo = ({ start, end }: TextSpan) =>
      Math.abs(start - entity.startOffset) + Math.abs(end - entity.endOffset);
    let nearest: TextOccurrence | undefined;
    for (const place of free.values())
      if (!nearest || distanceTo(place) < distanceTo(nearest)) nearest = place;
    if (nearest) take(entity, nearest);
    else {
      const invalidReason = places.length === 0 ? NOT_FOUND : TOO_MANY;
      result.push({ ...entity, meta: { ...entity.meta, invalidOccurrence: true, invalidReason } });
    }
  }
  return [...free.values()];
}

function placedAt(entity: ReviewEntity, place: TextOccurrence): ReviewEntity {
  const { invalidOccurrence: _invalid, invalidReason: _reason, ...meta } = entity.meta;
  return {
    ...entity,
    meta,
    startOffset: place.start,
    endOffset: place.end,
    selectionContextBefore: entity.selectionContextBefore || place.contextBefore,
    selectionContextAfter: entity.selectionContextAfter || place.contextAfter,
  };
}

function syntheticCopy(
  model: ReviewEntity,
  place: TextOccurrence,
  index: number,
  text: string,
): ReviewEntity {
  const copy = placedAt({ ...model, selectionContextBefore: '', selectionContextAfter: '' }, place);
  // The export looks for a finding in the story that it names, which need not be the model's.
  const { noteId: _id, noteOccurrenceIndex: _index, ...meta } = copy.meta;
  const story = docxRegionAt(text, place.start, model.text);
  const modelRegion = entityRegionOf(model);
  const ofLine = regionAt(text, place.start);
  const region = ofLine === 'body' && MAIN_TEXT_REGIONS.includes(modelRegion) ? modelRegion : ofLine;
  return {
    ...copy,
    id: `${model.id}__occ_${place.start}_${index}`,
    deleted: model.deleted === true,
    confirmed: !model.deleted && model.confirmed === true,
    region,
    meta: { ...meta, ...story, region, syntheticOccurrence: true },
  };
}
