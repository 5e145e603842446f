// How a text is sought, added and corrected in a document of one kind, whether or not the document is on screen:
// everything goes by the draft and by the functions that the views themselves use.
import type { PageMetrics } from '#renderer/review/pages/surface-contract.ts';
import type { Occurrence } from '#renderer/review/pages/tools/text/occurrences.ts';
import type { OcrTextCorrectionRequest, TypedText } from '#renderer/review/screen/view-contract.ts';
import type { EntityTextAuditMatch } from '#renderer/views/document-review/findings/text-audit.ts';
import type { BatchItem, ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import type { FoundText } from '#shared/entities/sought-texts.ts';
import type { ExcelAuditHit } from '#shared/tables/cell-audit.ts';

interface PlaceCoverage {
  /** "same": as this text and type. */
  kind: 'same' | 'other';
  entityId: string;
  entityText: string;
  entityType: string;
}

interface Place<Source extends string> {
  /** Unique within the document. */
  id: string;
  source: Source;
  /** Without it nothing masks the place. */
  covering?: PlaceCoverage;
}

export interface TextAuditPlace extends Place<'docx_text' | 'docx_image_ocr' | 'markdown_text'> {
  match: EntityTextAuditMatch;
}

export interface PageAuditPlace extends Place<'pdf_text' | 'pdf_ocr' | 'image_ocr'> {
  /** Its boxes are in page units. */
  occurrence: Occurrence;
  page: PageMetrics;
}

export interface SheetAuditPlace extends Place<'excel_value' | 'excel_formula'> {
  excelMatch: ExcelAuditHit;
}

/** One occurrence of a text in a document. */
export type AuditedPlace = TextAuditPlace | PageAuditPlace | SheetAuditPlace;

/** One of the places at which a search in the text of a document has found something. */
export interface OpenPlace<Place extends AuditedPlace = AuditedPlace> {
  found: FoundText;
  place: Place;
  /** No mark lies there, but the writer masks it along with the marked places of its text. */
  isReached?: true;
}

export interface OpenPlaces<Place extends AuditedPlace = AuditedPlace> {
  places: OpenPlace<Place>[];
  /** Why parts of the document could not be searched, for the user. */
  gaps: string[];
}

/** A document as it is searched for many texts at once. */
export interface ReadDocument<Place extends AuditedPlace = AuditedPlace> {
  /** All that is known of its text. A cell has a line of its own. */
  text: string;
  /** A text is masked wherever it stands, and mere words have to be spared. */
  masksByText: boolean;
  /** Those that no mark covers. */
  openPlaces(found: readonly FoundText[]): Promise<OpenPlaces<Place>>;
}

interface FoundPlaces<Place extends AuditedPlace = AuditedPlace> {
  places: Place[];
  /** Why parts of the document could not be searched, for the user. */
  gaps: string[];
}

export interface PlacesToAdd<Place extends AuditedPlace = AuditedPlace> extends TypedText {
  places: readonly Place[];
  /** "add": the user named the text; "audit": a check has found it missing. */
  origin: 'add' | 'audit';
  /** Given when the text is the user's correction of what was read there. */
  correction?: OcrTextCorrectionRequest;
}

/** What a correction of a misread text reaches. */
interface CorrectionPlan<Place extends AuditedPlace = AuditedPlace> {
  /** Findings that were read in the same wrong way. */
  entityIds: ReadonlySet<string>;
  /** Places with the same wrong reading that no finding holds yet. */
  misread: Place[];
  /** Places with the right text that no finding holds yet. */
  missed: Place[];
  /** Places at which another text or type is masked. */
  conflictCount: number;
  gaps: string[];
}

export interface Addition<Draft extends ReviewDraft = ReviewDraft> {
  /** The same draft when every place is held by now. */
  addTo(draft: Draft): Draft;
}

type PrepareAddition<Draft extends ReviewDraft, Place extends AuditedPlace> = (
  item: BatchItem,
  request: PlacesToAdd<Place>,
) => Promise<Addition<Draft>>;

/** Where a change costs no more than what it adds. */
export const oneByOne =
  <Draft extends ReviewDraft, Place extends AuditedPlace>(
    prepare: PrepareAddition<Draft, Place>,
  ): DocumentAudit<Draft, Place>['prepareAdditions'] =>
  async (item, requests) => {
    const prepared = await Promise.all(requests.map((request) => prepare(item, request)));
    return { addTo: (draft) => prepared.reduce((next, one) => one.addTo(next), draft) };
  };

export interface DocumentAudit<
  Draft extends ReviewDraft = ReviewDraft,
  Place extends AuditedPlace = AuditedPlace,
> {
  find(item: BatchItem, draft: Draft, wanted: TypedText, signal?: AbortSignal): Promise<FoundPlaces<Place>>;
  /** Of a table that is too large for the memory only the cells that leave one of the texts readable. */
  read(item: BatchItem, draft: Draft, texts: readonly KnownName[]): Promise<ReadDocument<Place>>;
  /** Fetches what it needs; the draft is changed by what it answers. */
  prepareAdditions(item: BatchItem, requests: readonly PlacesToAdd<Place>[]): Promise<Addition<Draft>>;
  /** As what the user has deleted in all documents. */
  reject(draft: Draft, ids: ReadonlySet<string>, item: BatchItem): Draft;
  /**
   * null: nothing is ever read from a picture.
   * @param isSource The correction was made in this document.
   */
  planCorrection(
    item: BatchItem,
    draft: Draft,
    request: OcrTextCorrectionRequest,
    isSource: boolean,
  ): Promise<CorrectionPlan<Place> | null>;
}
