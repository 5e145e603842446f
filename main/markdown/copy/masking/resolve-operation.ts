// Finds the places of one reviewed text in the document: by what is surest first.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { compactCompareText } from '../text-forms.ts';
import { chooseProjectedOccurrence } from './projected-occurrence.ts';
import {
  coveredPlaces,
  resolveDrawnRegion,
  resolveRegionAmount,
  resolveUncertainPlace,
} from './region-places.ts';
import type { OperationOccurrence, Resolution, ResolutionContext } from './resolution-context.ts';
import { hasPlace, unitsUnderBoxes } from './unit-boxes.ts';
import { searchUnits } from './unit-search.ts';

/**
 * Undefined hands the operation on to the next resolver. A returned resolution ends the search,
 * even if it carries a reason instead of places.
 */
type Resolver = (operation: ReviewedOperation, context: ResolutionContext) => Resolution | undefined;

/** The first that decides is right. */
const RESOLVERS: readonly Resolver[] = [
  resolveUncertainPlace,
  resolveDrawnRegion,
  resolveRegionAmount,
  resolveUsersBoxes,
  resolveBySourceOffsets,
  resolveByBoxes,
  resolveByPageText,
];

/**
 * Runs the resolvers in order and falls back on the whole document. Wherever a text ends up
 * without a place, what its boxes cover gets a last chance before that result stands.
 */
export function resolveReviewedOperation(
  operation: ReviewedOperation,
  context: ResolutionContext,
): Resolution {
  for (const resolve of RESOLVERS) {
    const resolution = resolve(operation, context);
    // A reason means that a resolver knew the text but couldn't settle on a place, so places under
    // the boxes are better than the reason.
    if (resolution)
      return resolution.reason ? (resolveByCover(operation, context) ?? resolution) : resolution;
  }
  const resolution = resolveByDocumentText(operation, context);
  // Covers both a reason and notPresent. A text read wrongly from the page is in no unit, yet its
  // boxes may still lie over one.
  return resolution.occurrences ? resolution : (resolveByCover(operation, context) ?? resolution);
}

/** What was read otherwise than it stands in the document is masked all the same on the page, and so it is here. */
function resolveByCover(operation: ReviewedOperation, context: ResolutionContext): Resolution | undefined {
  // Undefined leaves the caller's own resolution standing, with its reason or notPresent.
  if (operation.physicalAnchorUnresolved || operation.manualGeometricAnchor) return undefined;
  const occurrences = coveredPlaces(operation, context);
  if (occurrences.length > 0) return { occurrences };
  // A box without a page number takes that of the operation, or 0 if there is none. The page
  // counts as known once one of its units has a place to compare with the box.
  const isOnKnownPage = operation.bboxes?.some(({ pageNumber = operation.pageNumber ?? 0 }) =>
    context.unitsByPage.get(pageNumber)?.some(hasPlace),
  );
  // "Covers no text" can be claimed where units with places were there to be covered. Otherwise
  // the operation must keep its reason and stay accounted for.
  return operation.coversBoxes && isOnKnownPage ? { visualOnly: true } : undefined;
}

/** Its text may stand there in another order, as a part only, or somewhere else by now. */
function resolveUsersBoxes(operation: ReviewedOperation, context: ResolutionContext): Resolution | undefined {
  if (!operation.coversBoxes) return undefined;
  const ofText = resolveBySourceOffsets(operation, context) ?? resolveByBoxes(operation, context);
  const covered = coveredPlaces(operation, context, !!ofText?.occurrences);
  // Without a place of the text itself, the covered places are the whole answer. If there are none
  // either, the page text is still tried.
  if (!ofText?.occurrences) return covered.length > 0 ? { occurrences: covered } : undefined;
  // The line may hold the text elsewhere too: 知礼 below the box, and in 宋知礼 before it.
  if (coversJustTheText(operation, covered, context)) return { occurrences: covered };
  // The covered places follow as further parts, so the mask is written for the text's own place
  // and not again for them.
  return {
    occurrences: [...ofText.occurrences, ...covered.map((place) => ({ ...place, isFurther: true as const }))],
  };
}

/**
 * True for exactly one anchor whose slice of the unit has the same compact form as the reviewed
 * text. Two anchors fail even if they spell it together.
 */
function coversJustTheText(
  { original }: ReviewedOperation,
  covered: readonly OperationOccurrence[],
  { unitsByPage }: ResolutionContext,
): boolean {
  const [anchor, ...others] = covered.flatMap(({ anchors }) => anchors);
  if (!anchor || others.length > 0) return false;
  const onPage = unitsByPage.get(anchor.pageNumber) ?? [];
  const text = onPage.find(({ unitId }) => unitId === anchor.unitId)?.text ?? '';
  return compactCompareText(text.slice(anchor.unitStart, anchor.unitEnd)) === compactCompareText(original);
}

/**
 * Trusts the offsets only after checking the text twice: in the source, and in the unit slices
 * they lead to.
 */
function resolveBySourceOffsets(
  operation: ReviewedOperation,
  context: ResolutionContext,
): Resolution | undefined {
  const { original, pageNumber, sourceStart: start = -1, sourceEnd: end = -1 } = operation;
  const { sourceText, unitsAt, unitsByPage } = context;
  if (start < 0) return undefined;
  const whole = compactCompareText(original);
  // A cut-off text may match by a part of itself. An empty form is refused first, as every text
  // includes it.
  const isOwn = (text: string) => {
    const form = compactCompareText(text);
    return form !== '' && (form === whole || (!!operation.isCutOff && whole.includes(form)));
  };
  let found = unitsAt({ start, end });
  if (!isOwn(sourceText.slice(start, end))) {
    // Between its halves stand the margins of two pages.
    const own = new Set(unitsUnderBoxes(operation, context));
    found = found.filter(({ unit }) => own.has(unit));
  }
  // This also refuses an empty list of units, so anchors[0] exists below.
  if (!isOwn(found.map(({ unit, inUnit }) => unit.text.slice(inUnit.start, inUnit.end)).join('')))
    return undefined;
  const anchors = found.map(({ unit, inSource, inUnit }) => ({
    unitId: unit.unitId,
    pageNumber: canonicalUnitPageNumber(unit),
    unitStart: inUnit.start,
    unitEnd: inUnit.end,
    sourceStart: inSource.start,
    sourceEnd: inSource.end,
    resolution: 'source-offset' as const,
  }));
  // A page that the document doesn't know can't speak against its text.
  const isOtherPage = pageNumber !== undefined && anchors[0].pageNumber !== pageNumber;
  if (isOtherPage && unitsByPage.has(pageNumber)) return undefined;
  return { occurrences: [{ operation, anchors, overRedacted: false }] };
}

/**
 * A result without places is dropped here, so that an unlucky box doesn't keep the page text from
 * being tried.
 */
function resolveByBoxes(operation: ReviewedOperation, context: ResolutionContext): Resolution | undefined {
  const units = unitsUnderBoxes(operation, context);
  if (units.length === 0) return undefined;
  const search = searchUnits(units, [compactCompareText(operation.original)], 'bbox', context.sourceRanges);
  const resolution = chooseProjectedOccurrence(search, operation, context);
  return resolution?.occurrences && resolution;
}

function resolveByPageText(operation: ReviewedOperation, context: ResolutionContext): Resolution | undefined {
  const search = context.searchPage(operation.pageNumber);
  const resolution = search && chooseProjectedOccurrence(search, operation, context);
  // In conservative mode a reason is held back, because the search of the whole document may then
  // take all equal places. Otherwise the reason ends the search at this page.
  return resolution?.occurrences || !context.isConservative ? resolution : undefined;
}

function resolveByDocumentText(operation: ReviewedOperation, context: ResolutionContext): Resolution {
  const resolution = chooseProjectedOccurrence(context.document, operation, context);
  if (resolution) return resolution;
  const form = compactCompareText(operation.original);
  // A text that the source has but the units lack is a gap and gets a reason. One that neither has
  // is merely not present.
  return form !== '' && context.foldedSource().includes(form)
    ? { reason: 'reviewed-source-missing-from-canonical' }
    : { notPresent: true };
}
