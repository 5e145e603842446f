// Divides the text of a Word file among the pages that the word processor laid out, if it is proved that both are the
// same text.
import type {
  CanonicalDocumentSidecar,
  CanonicalSidecarPage,
  CanonicalSidecarUnit,
} from '#shared/pdf/canonical-sidecar.ts';
import { isRunningPageNumber } from '../layout/page-number-noise.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { withCopiedUnits } from './copied-units.ts';
import { buildOfficeParagraphDocument } from './office-document.ts';
import { isBodyUnit, withOfficePlace } from './office-unit.ts';
import { compactForPageMatch, isIgnored, isVerifiablePageLabel, withoutIgnored } from './page-text.ts';

type OfficePages = NonNullable<MarkdownExportRequest['officeSourcePages']>;

/** Where any page is in doubt, the document keeps its units and gets no labels. */
export function projectDocxSourcePages(request: MarkdownExportRequest): MarkdownExportRequest {
  if (request.sourceKind !== 'docx') return request;
  // This comes before the pages are checked, so that the fallback, too, is without the removed
  // regions and the repeated units.
  const copied = withCopiedUnits(request);
  return projectPages(copied) ?? copied;
}

/**
 * Gives undefined as soon as one check fails, and never a partly divided document. On success the
 * body units are cut along the pages, and the others go to one more page behind them.
 */
function projectPages(request: MarkdownExportRequest): MarkdownExportRequest | undefined {
  const { preserveSourcePages, officeSourcePages: pages } = request;
  if (!preserveSourcePages || !pages?.length || !areSound(pages)) return undefined;
  const document = buildOfficeParagraphDocument(request);
  // Checked again although the builder compares texts too: without a source buffer it hands back
  // the units that came in, and those may not fit the pages.
  if (!document || !hasTextOf(document, pages)) return undefined;

  // With three pages this is 4. It always gets an entry without a label, but a page record only if
  // a unit lands on it.
  const unlocatedPage = pages.length + 1;
  // The divider remembers how far it has come, so it has to see each body unit once and in
  // document order.
  const divide = pageDivider(pages);
  const units = document.units
    // On a page of its own, a number that no copy shows would read like a page whose text got lost.
    .filter((unit) => !isRunningPageNumber(unit))
    .flatMap((unit) => (isBodyUnit(unit) ? divide(unit) : [onPage(unit, unlocatedPage)]))
    .map((unit, order) => ({ ...unit, order }));
  const hasUnlocated = units.some(({ pageNumber }) => pageNumber === unlocatedPage);
  return {
    ...request,
    canonicalDocument: {
      ...document,
      units,
      pages: [
        ...pages.map(({ pageNumber }) => officePage(`office-source-${pageNumber}`, pageNumber)),
        ...(hasUnlocated ? [officePage('office-unlocated', unlocatedPage)] : []),
      ],
    },
    sourcePageLabels: [
      ...pages.map(({ pageNumber, label }) => ({ pageNumber, label })),
      { pageNumber: unlocatedPage, label: null },
    ],
  };
}

/**
 * Numbers must run 1, 2, 3 without a gap, because later steps rely on index and number going
 * together. Single pages may lack a label, but not all of them.
 */
function areSound(pages: OfficePages): boolean {
  return (
    pages.some(({ label }) => label !== null) &&
    pages.every(
      ({ pageNumber, label, text }, index) =>
        pageNumber === index + 1 &&
        typeof text === 'string' &&
        (label === null || isVerifiablePageLabel(label)),
    )
  );
}

/**
 * Beside equal texts, each unit must keep its length when compacted. The divider takes one
 * compacted character for each one that isn't ignored, and would drift if one turned into two.
 */
function hasTextOf({ units }: CanonicalDocumentSidecar, pages: OfficePages): boolean {
  const texts = units.filter(isBodyUnit).map(({ text }) => text);
  const compact = texts.map(compactForPageMatch);
  const text = compact.join('');
  return (
    text !== '' &&
    text === pages.map((page) => compactForPageMatch(page.text)).join('') &&
    compact.every(({ length }, index) => length === withoutIgnored(texts[index]).length)
  );
}

function officePage(pageId: string, pageNumber: number): CanonicalSidecarPage {
  return { pageId, pageNumber, assetType: 'source_image', coordinateSpace: 'docx_text' };
}

function onPage(unit: CanonicalSidecarUnit, pageNumber: number): CanonicalSidecarUnit {
  return { ...unit, pageNumber, anchors: unit.anchors.map((anchor) => ({ ...anchor, pageNumber })) };
}

/** Takes the units in their order, and cuts those that go on over the end of a page. */
function pageDivider(pages: OfficePages): (unit: CanonicalSidecarUnit) => CanonicalSidecarUnit[] {
  let pageIndex = 0;
  let leftOnPage = compactForPageMatch(pages[0].text).length;
  const takeCharacter = () => {
    // Moves on only when a character is needed, and skips pages without text: with lengths 9, 0
    // and 5 the tenth character lands on page 3. A unit that just fills a page therefore stays
    // whole.
    while (leftOnPage === 0 && pageIndex + 1 < pages.length) {
      leftOnPage = compactForPageMatch(pages[++pageIndex].text).length;
    }
    leftOnPage--;
  };
  return (unit) => {
    const cuts: { pageNumber: number; start: number }[] = [];
    for (let at = 0; at < unit.text.length; at++) {
      if (isIgnored(unit.text[at])) continue;
      takeCharacter();
      const { pageNumber } = pages[pageIndex];
      // The first piece starts at 0 to keep ignored characters at the front. Later ones start at a
      // visible character, so blanks before a cut stay on the earlier page and no offset is lost.
      if (cuts.at(-1)?.pageNumber !== pageNumber) cuts.push({ pageNumber, start: cuts.length > 0 ? at : 0 });
    }
    // A unit with nothing but ignored characters has no cuts and takes the page reached so far.
    if (cuts.length < 2) return [fragment(unit, cuts[0]?.pageNumber ?? pages[pageIndex].pageNumber, 0)];
    // A paragraph of 14 characters from offset 6, with 5 left on page 1, gives the pieces 6 to 11
    // and 11 to 20.
    return cuts.map(({ pageNumber, start }, index) => {
      const end = cuts[index + 1]?.start ?? unit.text.length;
      const globalStart = unit.globalStart + start;
      const globalEnd = unit.globalStart + end;
      const part = {
        ...unit,
        unitId: `${unit.unitId}:source-page-${pageNumber}`,
        text: unit.text.slice(start, end),
        globalStart,
        globalEnd,
        anchors: unit.anchors.map((anchor) => ({ ...anchor, start: globalStart, end: globalEnd })),
      };
      // The pieces have ids of their own, but share the paragraph's id and count from 0, which
      // lets them be recognised as one paragraph.
      return fragment(part, pageNumber, index, unit.unitId);
    });
  };
}

function fragment(
  unit: CanonicalSidecarUnit,
  pageNumber: number,
  sourceFragmentIndex: number,
  sourceParagraphId = unit.unitId,
): CanonicalSidecarUnit {
  return withOfficePlace(onPage(unit, pageNumber), { sourceParagraphId, sourceFragmentIndex });
}
