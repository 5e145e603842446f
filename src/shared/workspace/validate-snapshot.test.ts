/*
 * Feeds whole workspace snapshots to the normalizer and checks what it accepts, what it refuses
 * and with which words. A valid snapshot is built afresh for each case, one value in it is
 * replaced through a dotted path, and the result goes to the normalizer. Because only one value
 * differs from a snapshot that passes, the message shows which check spoke. The last test turns to
 * the progress normalizer alone and uses the same sample that the built snapshots carry.
 */
import { expect, test } from 'vitest';
import {
  markdownDocument,
  pictureDocument,
  sheetDocument,
  wordDocument,
} from '#tests/helpers/documents/review-documents.ts';
import { projectOf, scanDocument } from '#tests/helpers/review-files.ts';
import type { Fields } from '../unknown-values.ts';
import { normalizePdfOcrProgress } from './validate-progress.ts';
import { normalizeWorkspaceSnapshot } from './validate-snapshot.ts';

/**
 * It has no pageNumber, and the case that puts it among the boxes of a PDF entity depends on that.
 */
const BOX = { x: 0, y: 0, width: 10, height: 10 };
/**
 * The box fills the page exactly. With x set to 1 it would reach from 1 to 11 on a page 10 wide,
 * which is how a case below pushes it out of the page.
 */
const GROUP = {
  id: 'g',
  pageNumbers: [1, 3],
  representativePageNumber: 1,
  pageWidth: 10,
  pageHeight: 10,
  bbox: BOX,
};
/**
 * Page 2 stands here twice and is still accepted, unlike a page repeated within an image group,
 * which a case below refuses. With three pages in total, page 4 is the first that is out of range.
 */
const OCR = {
  schemaVersion: 1,
  status: 'incomplete',
  totalPages: 3,
  completedPageNumbers: [2, 2],
  repeatedImageGroups: [GROUP],
  updatedAt: '',
};

/** Documents: 0 PDF, 1 Word, 2 picture; in the second schema also 3 Markdown, 4 spreadsheet. */
function project(schemaVersion: number) {
  // The order of the documents is fixed, because the cases address them by their index.
  const scan = scanDocument('a', { pages: 1 });
  // A total of null is accepted, while the cases below refuse undefined and also 1, which is less
  // than the two pages already processed.
  const recognitionProgress = {
    schemaVersion: 1,
    status: 'complete',
    processedPages: 2,
    totalPages: null,
    updatedAt: '',
  };
  Object.assign(scan.detection, { pdfOcrProgress: OCR, recognitionProgress });
  // The same field is refused on document 0, since only a Word document may carry it.
  const word = { ...wordDocument('b'), legacyOffice: { extension: '.doc', engine: 'libreoffice' } };
  // For example, texts('id', 'createdAt') gives an object with both fields set to 'x', enough for
  // fields that need only be strings.
  const texts = (...keys: string[]) => Object.fromEntries(keys.map((key) => [key, 'x']));
  const common = texts('id', 'entityType', 'createdAt');
  // The event borrows the anchor of a PDF entity, so that the rules for PDF anchors apply to it.
  const { anchor } = scan.detection.entities[0];
  const documents = [
    scan,
    word,
    pictureDocument('c'),
    ...(schemaVersion === 2 ? [markdownDocument('d'), sheetDocument('e')] : []),
  ];
  // The trip through JSON separates the result from the constants above. Without it a case that
  // writes into pdfOcrProgress would change OCR itself, and every later case would start from
  // damaged data.
  return JSON.parse(
    JSON.stringify(
      projectOf(documents, {
        schemaVersion,
        laterField: { kept: true },
        inheritedPseudonymProfile: {
          schemaVersion: 1,
          entries: [{ key: 'a:1', canonicalKey: 'a:1', token: '甲' }],
        },
        reviewDecisionEvents: [
          {
            ...common,
            ...texts('workspaceId', 'documentId', 'text', 'normalizedText'),
            action: 'restoreEntity',
            occurrenceAnchor: anchor,
          },
        ],
        workspaceCorrections: [
          {
            ...common,
            ...texts('pattern', 'normalizedPattern', 'updatedAt'),
            kind: 'forceSkip',
            matchMode: 'exact',
            risk: 'high',
            enabled: true,
            sourceDecisionIds: [],
          },
        ],
      }),
    ),
  );
}

/**
 * A path that starts with a digit is short for a document: '1.id' becomes 'documents.1.id', while
 * 'activeDocumentId' stays as it is. Only the first digit is matched, which is enough for five
 * documents.
 */
function changed(schemaVersion: number, path: string, value: unknown) {
  const snapshot = project(schemaVersion);
  const keys = path.replace(/^\d/, 'documents.$&').split('.');
  const last = keys.pop()!;
  // Walks to the parent of the last key and writes there. List indexes work as keys too, so
  // 'entries.1' adds a second entry to a list of one. A parent that does not exist ends in a
  // TypeError, whose text would not match the expected message.
  keys.reduce((record: Fields, key) => record[key] as Fields, snapshot)[last] = value;
  return snapshot;
}

test('a snapshot of the first schema is copied whole, one of the second answered itself', () => {
  const [first, second] = [project(1), project(2)];
  const upgraded = normalizeWorkspaceSnapshot(first);
  // Compared with a new project and not with `first`, so that a change made to the input could not
  // hide. The unknown laterField has to survive as well.
  expect(upgraded).toStrictEqual({ ...project(1), schemaVersion: 2 });
  expect(upgraded.documents[0]).not.toBe(first.documents[0]);
  expect(first.schemaVersion).toBe(1);
  expect(normalizeWorkspaceSnapshot(second)).toBe(second);
  // Null has no schema version, so it falls through to the check of the second schema and gets
  // that message.
  expect(() => normalizeWorkspaceSnapshot(null)).toThrow('WorkspaceSnapshotV2.schemaVersion must be 2');
});

// Each row holds the schema, the path, the bad value and a part of the expected message.
test.each<[number, string, unknown, string]>([
  [1, 'entitySelection', 'phone', 'entitySelection must be a string array'],
  [1, 'contentRevision', Number.NaN, 'contentRevision must be a finite number'],
  [1, 'profileSnapshot', {}, 'DesensitizationProfileV1.schemaVersion must be 1'],
  [1, 'folderBatch', { schemaVersion: 1 }, 'sourceRootName must be a string'],
  [1, 'reviewDecisionEvents.0.occurrenceAnchor.bboxes', [], 'PDF anchors require at least one bbox'],
  [1, 'workspaceCorrections.0.matchMode', 'regex', 'must use exact matching'],
  [1, '0.legacyOffice', { extension: '.doc' }, 'only valid for DOCX'],
  [1, '0.detection.entities', undefined, 'detection snapshot is invalid'],
  [1, '0.detection.ocrCachePages.0.lines.0.bbox', null, 'bbox must be an object'],
  [1, '0.detection.ocrCachePages.0.pictures', [{ lines: [] }], 'picture must have a key'],
  [1, '0.detection.recognitionProgress.totalPages', undefined, 'totalPages must be a finite number'],
  [1, '0.detection.recognitionProgress.totalPages', 1, 'totalPages is invalid'],
  [1, '0.detection.recognitionProgress.stopReason', 'user-cancel', 'cannot be complete'],
  [1, '0.review.pseudonymTypeActions', { phone: 'amount_fuzz' }, 'only supported for amounts'],
  [1, '0.review.entities.0.bboxes', [BOX], 'pageNumber must be a finite number'],
  [1, '0.review.deletedPageNumbers', [0], 'deleted page number is invalid'],
  [1, '0.exportState.exportDocx', undefined, 'PDF exportDocx must be boolean'],
  [1, '1.review.entities.0.meta.noteId', 1.5, 'meta.noteId is invalid'],
  [1, '1.exportState.kind', 'pdf', 'must match'],
  [1, '2.review.deletedBBoxes', [{ ...BOX, bboxes: 1 }], 'deleted image bbox ranges'],
  [1, '2.exportState.exportDocx', false, 'PDF-only exportDocx'],
  [2, 'activeDocumentId', '', 'activeDocumentId is invalid'],
  [
    2,
    'inheritedPseudonymProfile.entries.1',
    { key: 'a:1', canonicalKey: 'a:2', token: '乙' },
    'keys must be unique',
  ],
  [2, '1.id', 'a', 'duplicate document id: a'],
  [2, '0.detection.entities.0.anchor', {}, 'ReviewOccurrenceAnchorV2.kind is invalid'],
  [2, '0.detection.pdfOcrProgress.completedPageNumbers', [4], 'completed page number is invalid'],
  [2, '0.detection.pdfOcrProgress.repeatedImageGroups.0.pageNumbers', [3, 3], 'image page number is invalid'],
  [2, '0.detection.pdfOcrProgress.repeatedImageGroups.0.bbox.x', 1, 'image bbox is invalid'],
  [2, '3.sourceEntry', 'documents/d/source.markdown', 'sourceEntry is not controlled'],
  [2, '3.detection.markdownSourceSidecar.sourceLength', 3, 'source map range is invalid'],
  [2, '3.review.blockerDecisions.0.blockerId', 'other', 'blocker decision is invalid'],
  [2, '3.review.entities.0.sourceEnd', 999, 'entity range is invalid'],
  [2, '3.exportState.mode', 'full_star', 'state is inconsistent'],
  [2, '4.fileName', 'e.csv', 'source or kind is invalid'],
  [2, '4.review.csvDelimiter', ',', 'settings are invalid'],
  [
    2,
    '4.review.recognitionProgress',
    { schemaVersion: 1, status: 'failed', processedCells: 0, totalCells: 0, ranges: [] },
    'must remain incomplete',
  ],
  [2, '4.review.entities.0.target', 'image', 'image locator is invalid'],
])('schema %i refuses %s = %j', (version, path, value, message) => {
  // A string given to toThrow needs only to occur in the message, so the rows can leave out its
  // beginning.
  expect(() => normalizeWorkspaceSnapshot(changed(version, path, value))).toThrow(message);
});

// Each of these lies next to a refused case: amount_fuzz is fine for an amount but not for a
// phone, no active document is written null and not '', and an empty list of boxes is refused in
// the first schema only.
test.each<[number, string, unknown]>([
  [1, '0.review.pseudonymTypeActions', { unknown: 'mask', contract_amount: 'amount_fuzz' }],
  [2, 'activeDocumentId', null],
  [2, 'reviewDecisionEvents.0.occurrenceAnchor.bboxes', []],
])('schema %i takes %s = %j', (version, path, value) => {
  // Snapshots of both schemas come out as the second.
  expect(normalizeWorkspaceSnapshot(changed(version, path, value)).schemaVersion).toBe(2);
});

test('the copy of a progress has only its own fields', () => {
  // The foreign text sits at three depths, in the progress, in a group and in its box, because a
  // copy that spreads any one of them would carry recognized text along.
  const padded = {
    ...OCR,
    text: '张三',
    repeatedImageGroups: [{ ...GROUP, text: '张三', bbox: { ...BOX, text: '张三' } }],
  };
  expect(normalizePdfOcrProgress(padded)).toStrictEqual(OCR);
});
