// What the project hears of a document, and how its tokens get into the document's draft.

import type { DocumentContext } from '#renderer/project/pseudonyms/document-keys.ts';
import type { AmountDisplay } from '#renderer/review/model/amounts/render-amount.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { subjectKeyOf } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { entryActionOf } from '#renderer/review/model/pseudonyms/recompute-entries.ts';
import { innerTextOf } from '#renderer/review/model/pseudonyms/token-forms.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { isPicture, pseudonymKeyOf } from '#renderer/views/sheet-review/draft/marks.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { tokensInText } from '#shared/entities/tokens-in-text.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import {
  type BatchItem,
  type FindingsDraft,
  findingsDraftOf,
  sheetDraftOf,
} from '../documents/batch-item.ts';
import { textOfTable } from '../kinds/audit/sheets.ts';
import { textKindOf } from '../kinds/document-kinds.ts';

/** As the project store takes it. */
export interface ProjectDocument {
  entities: readonly IncomingEntity[];
  context: DocumentContext;
}

/** The project has no tokens for pictures in cells: each is a thing of its own. */
const textMarksOf = ({ entities }: ExcelReviewDraft) =>
  selectedExcelEntities(entities).filter((mark) => !isPicture(mark));

export function projectDocumentOf(item: BatchItem): ProjectDocument {
  const { selectedRouteKey: materialRoute, issuedPseudonyms: issued } = item;
  const book = item.excelDocument?.book;
  const sheet = sheetDraftOf(item);
  if (sheet) {
    return {
      entities: textMarksOf(sheet).map(({ type, text }) => ({ type, text })),
      context: {
        materialRoute,
        issued,
        tokensInText: () => book?.tokensInText ?? (book ? tokensInText(textOfTable(book).text) : []),
      },
    };
  }
  const draft = findingsDraftOf(item);
  const kind = textKindOf(item).export;
  const documentText = kind.reviewedText(item).text;
  return {
    entities: draft ? kind.findings(draft) : [],
    context: { materialRoute, issued, documentText, tokensInText: () => tokensInText(documentText) },
  };
}

const showsSame = (a: StoredPseudonymEntry | undefined, b: StoredPseudonymEntry): boolean =>
  a !== undefined &&
  a.currentValue === b.currentValue &&
  a.autoValue === b.autoValue &&
  !!a.locked === !!b.locked &&
  a.action === b.action &&
  (a.legacyChoices?.length ?? 0) === (b.legacyChoices?.length ?? 0) &&
  subjectKeyOf(a) === subjectKeyOf(b) &&
  a.subjectId === b.subjectId;

/**
 * The same draft when it shows these tokens already. The action of an entry is the document's own, and so is a choice
 * that an older review left open, until the user makes it for the project.
 */
export function withProjectTokens<Draft extends FindingsDraft>(
  draft: Draft,
  tokens: readonly PseudonymEntry[],
  paintsMasks: boolean,
): Draft {
  const known = new Map(draft.pseudonymEntries.map((entry) => [entry.key, entry]));
  const entries = tokens.map((token) => {
    const { action, legacyChoices: open } = known.get(token.key) ?? {};
    const { legacyChoices = open } = token;
    const entry =
      action || legacyChoices !== token.legacyChoices ? { ...token, action, legacyChoices } : token;
    return draft.pseudonymStyle === 'selective'
      ? { ...entry, action: entryActionOf(entry, draft.pseudonymTypeActions, paintsMasks) }
      : entry;
  });
  return entries.every((entry) => showsSame(known.get(entry.key), entry))
    ? draft
    : { ...draft, pseudonymEntries: entries };
}

/** In the semantic tier an amount shows a figure, and how rough that is each document decides. */
const isFigure = ({ entityType, currentValue }: PseudonymEntry) =>
  entityType === 'contract_amount' && innerTextOf(currentValue) === null;

/** The same draft when it shows these tokens already. */
export function withProjectTokensInCells(
  draft: ExcelReviewDraft,
  tokens: readonly PseudonymEntry[],
  amounts: AmountDisplay,
): ExcelReviewDraft {
  const tokenOf = new Map(tokens.filter((token) => !isFigure(token)).map((token) => [token.key, token]));
  const entries = new Map(draft.pseudonymEntries.map((entry) => [entry.key, entry]));
  let isChanged = false;
  for (const mark of textMarksOf(draft)) {
    const key = pseudonymKeyOf(mark);
    const token = tokenOf.get(entityPseudonymKey(mark));
    if (!token) continue;
    const earlier = entries.get(key);
    const { autoValue, currentValue, locked, canonicalKey, subjectId, identityPolicy } = token;
    const legacyChoices = token.legacyChoices ?? earlier?.legacyChoices;
    const entry = {
      ...{ key, originalValue: mark.text, ...earlier },
      ...{ autoValue, currentValue, locked, canonicalKey, subjectId, identityPolicy, legacyChoices },
    };
    if (showsSame(earlier, entry)) continue;
    entries.set(key, entry);
    isChanged = true;
  }
  if (!isChanged) return draft;
  // The entry of a full name outlives its marks, and would hand its own subject on to the short names.
  const subjectIds = new Map(tokens.map((token) => [subjectKeyOf(token), token.subjectId]));
  const pseudonymEntries = [...entries.values()].map((entry) => ({
    ...entry,
    subjectId: subjectIds.get(subjectKeyOf(entry)) ?? entry.subjectId,
  }));
  return syncExcelPseudonymEntries({ ...draft, pseudonymEntries }, amounts);
}
