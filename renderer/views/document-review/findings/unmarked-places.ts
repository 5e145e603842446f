// A Word file is masked by text, so a finding also reaches the places of its text that carry no mark. Here it is
// decided which of them the export spares, and which the preview has to show masked.
import { entityRegionOf, isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { foldAnchorText } from '#renderer/review/model/entities/text/blank-text.ts';
import { isValidTypedOccurrenceContext } from '#renderer/review/model/entities/text/occurrence-boundaries.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { MAIN_TEXT_REGIONS } from '#shared/docx/masking-run.ts';
import { isMaskedOverBreaks } from '#shared/docx/paragraph-breaks.ts';
import { isPictureSum } from '#shared/docx/pictures.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { isShortCode, joinsOtherWords, standsAlone } from '#shared/entities/occurrence-boundaries.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isOfTwoCells } from '#shared/entities/sought-texts.ts';
import { freeParts } from '#shared/free-parts.ts';
import { groupBy } from '#shared/group-by.ts';
import { withoutFullStop } from '#shared/narrow-marks.ts';
import { occurrenceFinder, regionAt } from '../text-surface/occurrences.ts';

export interface UnmarkedPlaces {
  /** They stay readable. */
  kept: TextSpan[];
  /** They are masked all the same; each is a copy of the finding that reaches it. */
  echoes: ReviewEntity[];
}

const HEADER_REGIONS: readonly string[] = ['header_footer', 'header', 'footer'];

/** Notes and pictures are missing: there a finding names its own place. */
function reaches(entity: ReviewEntity, region: string): boolean {
  if (region === 'body') return MAIN_TEXT_REGIONS.includes(entityRegionOf(entity));
  if (region === 'header_footer') return HEADER_REGIONS.includes(entityRegionOf(entity));
  return region === 'comment' || region === 'drawing';
}

/** Only within one line of the main text can the writer be told a place. */
export function canStayAlone(text: string, { start, end }: TextSpan): boolean {
  return regionAt(text, start) === 'body' && !text.slice(start, end).includes('\n');
}

/** `entities` holds the deleted findings too. */
export function unmarkedPlacesOf(
  masked: readonly ReviewEntity[],
  entities: readonly Pick<ReviewEntity, 'deleted' | 'startOffset' | 'endOffset'>[],
  text: string,
): UnmarkedPlaces {
  const inText = masked.filter((entity) => entity.meta.no_text_replace !== true && !isPictureSum(entity));
  const byText = groupBy(inText, (entity) => foldAnchorText(entity.text));
  const groups = [...byText];
  const find = occurrenceFinder(
    text,
    groups.map(([folded]) => folded),
  );
  const deleted = new Set(entities.flatMap((e) => (e.deleted ? `${e.startOffset}:${e.endOffset}` : [])));
  const taken = new Uint8Array(text.length);
  const places: UnmarkedPlaces = { kept: [], echoes: [] };

  // The longer text wins, as in the writer, which masks what it leaves of another.
  for (const [folded, group] of groups.sort(([a], [b]) => b.length - a.length)) {
    for (const entity of group)
      if (!isPictureEntity(entity)) taken.fill(1, entity.startOffset, entity.endOffset);
    const sought = group.map((entity) => entity.text);
    for (const found of find(folded)) {
      const place = withoutFullStop(text, found, sought);
      if (!place) continue;
      const { start, end } = place;
      if (freeParts(taken, { start, end }).length === 0) continue;
      if (isShortCode(folded) && !standsAlone(text, { start, end })) continue;
      const pieces = text.slice(start, end).split('\n\n');
      const isOverCells = pieces.length > 1;
      if (isOverCells && !group.some((entity) => isMaskedOverBreaks(pieces, entity.text))) continue;
      if (isOverCells && group.every((entity) => isOfTwoCells(text, { start, end }, entity))) continue;
      if (group.every((entity) => joinsOtherWords(text, { start, end }, entity.text))) continue;
      const region = regionAt(text, start);
      // Of Ltd。, found for Ltd., there is left Ltd, whose turn comes if it is a finding too.
      const left = end < found.end ? byText.get(foldAnchorText(text.slice(start, end))) : undefined;
      if (left?.some((entity) => reaches(entity, region))) continue;
      const source = group.find((entity) => reaches(entity, region));
      if (!source) continue;
      // The 100 of a column of amounts is not the 100 of 第100条.
      const isOtherFigure =
        normalizeEntityType(source.type) === 'contract_amount' &&
        !isValidTypedOccurrenceContext(text, start, end, source.type, source.text);
      if ((deleted.has(`${start}:${end}`) || isOtherFigure) && canStayAlone(text, { start, end })) {
        places.kept.push({ start, end });
      } else {
        const id = `${source.id}__echo_${start}`;
        const echo = { ...source, id, region, meta: { region }, startOffset: start, endOffset: end };
        // Restored with the point of the finding, it would have that and the full stop.
        if (end < found.end) echo.original = text.slice(start, end);
        places.echoes.push(echo);
        taken.fill(1, start, end);
      }
    }
  }
  return places;
}
