/*
 * Checks that Word, Markdown, PDF and picture documents come back from their stored form with the
 * same findings, decisions and export, and that older stored shapes still open. The builders
 * create an item, give it findings through its kind and then play the user's part on the draft.
 * From there savedAndOpened stores the item, validates the result and opens it into a new item,
 * and outcomeOf reduces an item to values that can be compared. The helpers change items in place,
 * so an item needs its texts before its findings, and its findings draft before it is reviewed or
 * saved.
 */
import { createPinia, setActivePinia } from 'pinia';
import { describe, expect, test } from 'vitest';
import { anchorMatchesToMarkdownSource } from '#main/markdown/detection-mapping.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { hideEntityByType } from '#renderer/review/model/decisions/type-visibility.ts';
import { emptyOrgExemptionOverrides } from '#renderer/review/model/org-exemption.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { isUnlocated } from '#renderer/review/pages/findings/page-entity.ts';
import { withAdjustedBox } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { asRejected, reviewStatusOf } from '#renderer/review/screen/review-state.ts';
import { manualPictureFinding } from '#renderer/views/document-review/docx-preview/manual-region.ts';
import { entitiesFrom } from '#renderer/views/document-review/findings/entity-list.ts';
import { serializeMarkdownEntity } from '#renderer/views/document-review/findings/markdown-entity.ts';
import {
  missedFinding,
  pictureSpotOf,
  spotAt,
} from '#renderer/views/document-review/findings/missed-findings.ts';
import {
  type BatchItem,
  createBatchItem,
  findingsDraftOf,
  type ReviewableKind,
} from '#renderer/workbench/documents/batch-item.ts';
import { modeSettingsOf } from '#renderer/workbench/documents/export-modes.ts';
import { buildExportPlan } from '#renderer/workbench/kinds/export/export-plan.ts';
import { leavesWithMarkdown, setMarkdownCopy } from '#renderer/workbench/kinds/export/markdown-copy.ts';
import { countSensitiveEntities, getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { buildRecognitionProgressRecord } from '#renderer/workbench/review-file/stored-progress.ts';
import { cloneJson } from '#shared/clone-json.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import { isHiddenByType, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { validateDocumentV2 } from '#shared/workspace/validate-document-v2.ts';
import { pictureDocument } from '#tests/helpers/documents/review-documents.ts';
import { projectOf, scanDocument } from '#tests/helpers/review-files.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { DOCUMENT_KINDS, textKindOf } from '../document-kinds.ts';

/**
 * Not among the TYPES, so detect does not find it. It gets into a review as a finding that the
 * user adds by hand.
 */
const COURT = '杭州市西湖区人民法院';
const COMPANY = '杭州云帆科技有限公司';
/**
 * The keys are the literal texts that detect searches for, and the values are the types it reports
 * for them.
 */
const TYPES: Record<string, string> = {
  张三: 'name_cn',
  [COMPANY]: 'org_name',
  '13800138000': 'phone',
  '128,000元': 'contract_amount',
  'zhang@example.com': 'email',
};
/**
 * Shared by the Word and the Markdown review, which put the name in front of it in their own ways.
 * It holds one text for each decision that detected makes, and the court at the end for the
 * finding added by hand.
 */
const REST = `向${COMPANY}借款128,000元，电话13800138000，邮箱 zhang@example.com 。此致${COURT}`;
/**
 * The picture record, the finding in its text and the drawn mask all have to name this same path
 * to belong together.
 */
const PICTURE = 'word/media/image1.png';

/**
 * Replaces a real detection with a search for fixed texts, so the results are the same on each
 * run. In the Word text the name stands first and is reported as name_cn from 0 to 2. The company
 * alone gets notes, which lets the tests carry a finding with notes through storage.
 */
function detect(text: string): PIIMatch[] {
  return [...findPatternMatches(text, Object.keys(TYPES)).values()].flat().map(({ pattern, start, end }) => ({
    type: TYPES[pattern],
    original: pattern,
    masked: generateMaskedText(TYPES[pattern], pattern),
    position: { start, end },
    confidence: 0.9,
    meta: pattern === COMPANY ? { fullName: COMPANY, definedInDocument: true } : {},
  }));
}

/**
 * The kind decides which text is reviewed, so offsets have to be looked up in this one and not in
 * documentText.
 */
const reviewedTextOf = (item: BatchItem) => textKindOf(item).export.reviewedText(item);

/** What a view does with a draft: takes it in, lets the user work, and hands it out again. */
function review(item: BatchItem, work = (entities: ReviewEntity[]) => entities): ReviewEntity[] {
  // Throws further down if the item has no draft yet, so findings have to be set before this is
  // called.
  const draft = findingsDraftOf(item)!;
  const entities = work(entitiesFrom(draft.entities, reviewedTextOf(item)));
  // Only a Markdown draft holds serialized findings, so this is a function that runs for that kind
  // alone. The caller gets the live entities back in either case.
  const serialized = () => entities.map((entity) => serializeMarkdownEntity(entity, draft, new Map()));
  // Runs even when no work is given: a plain call still takes the draft through the view's form
  // and back, which is part of what outcomeOf puts to the test.
  item.reviewDraft = { ...draft, entities: item.fileKind === 'markdown' ? serialized() : entities };
  return entities;
}

/**
 * Makes an item with findings on which the user has already worked. The kind is given as a name
 * and everything specific to it comes from DOCUMENT_KINDS, so Word and Markdown share the steps.
 */
function detected(kind: ReviewableKind, fields: Partial<BatchItem>, findings: PIIMatch[]): BatchItem {
  const [type] = DOCUMENT_KINDS[kind].extensions;
  const item = createBatchItem({ name: `借条${type}`, size: 1, type }, kind);
  // The texts have to be on the item before the next lines, because the empty draft, the findings
  // and the reviewed text are all made from the item.
  Object.assign(item, fields, { detectStatus: 'ready' });
  const empty = textKindOf(item).emptyDraft(item, { profile: null, mode: 'default_star' });
  item.reviewDraft = textKindOf(item).withFindings(item, empty, findings, true);

  const document = reviewedTextOf(item);
  // The court is looked up in the reviewed text, and its length gives the end, so the place is
  // right for either kind.
  const start = document.text.indexOf(COURT);
  const court = missedFinding(
    'entity-manual-1',
    spotAt(document, { start, end: start + COURT.length })!,
    'org_name',
  );
  // Leaves a mix of decisions to be carried through storage: the phone number is rejected for this
  // occurrence, the email is hidden by its type, the court is added by hand and the others stay as
  // detected.
  review(item, (entities) => [
    ...entities.map((entity) => {
      if (entity.type === 'phone') return asRejected(entity, '误报', 'occurrence');
      return entity.type === 'email' ? hideEntityByType(entity, false) : entity;
    }),
    court,
  ]);
  return item;
}

/**
 * Adds to the detected text two findings within a picture, one in its recognized text and one
 * drawn as a region, because these are placed by picture and line or by box and not by the
 * document text alone.
 */
function wordReview(): BatchItem {
  const documentText = `张三${REST}`;
  const line = { text: '王五代王五签收', bbox: [], confidence: 1 };
  const ocrImageInfos = [{ path: PICTURE, width: 100, height: 100, lines: [line] }];
  const item = detected('docx', { documentText, ocrImageInfos }, detect(documentText));
  const inPicture = { source: 'image_ocr', imagePath: PICTURE, imageIndex: 0, lineIndex: 0 } as const;
  // The line has the name twice, at 0 and at 3. Offset 3 with occurrence 1 means the second one,
  // so a restored finding that lost its occurrence would not compare as equal. The start of 200
  // lies beyond the end of documentText, apart from the places of the findings there.
  const second = {
    ...inPicture,
    offset: 3,
    text: '王五',
    occurrence: 1,
    lineText: line.text,
    start: 200,
    end: 202,
  };
  // The two boxes describe one area: 10 and 20 of a picture 100 wide are the ratios 0.1 and 0.2.
  // Whoever changes the size or one box has to change the other as well.
  const drawn = {
    ...{ imagePath: PICTURE, imageDomId: 'docx-img-0', imageDomIndex: 0, imageWidth: 100, imageHeight: 100 },
    bbox: { x: 10, y: 10, width: 20, height: 20 },
    displayRatioBbox: { x: 0.1, y: 0.1, width: 0.2, height: 0.2 },
  };
  // The test for documents that hold only pictures expects this very text after saving.
  const marker = { id: 'region-1', text: '手动遮盖区域001' };
  // The drawn finding is made with the entities from before this step, so the finding in the
  // picture's text is not among those it gets.
  review(item, (entities) => [
    ...entities,
    missedFinding('entity-batch-img-1', pictureSpotOf(second), 'name_cn'),
    manualPictureFinding(drawn, { kind: 'region', marker }, entities, documentText)!,
  ]);
  return item;
}

/**
 * Uses a source in which marks and text differ: Windows line ends, a picture and a name split by
 * bold marks. The name is still expected in the export.
 */
function markdownReview(): BatchItem {
  const markdownSource = `# 借条\r\n\r\n![照片](a.png)张**三**${REST}\r\n`;
  const parsed = new MarkdownInputAdapter().parse('借条.md', Buffer.from(markdownSource));
  const fields = { markdownSource, markdownSourceSidecar: parsed.sidecar, documentText: parsed.scanText };
  // Detection runs on the scan text, whose positions are not those of the source. The findings
  // therefore go through anchorMatchesToMarkdownSource before they reach the item.
  return detected('markdown', fields, anchorMatchesToMarkdownSource(parsed, detect(parsed.scanText)));
}

/**
 * One full round of saving and opening. Tests call it twice where a loss might show only when an
 * item that was itself restored is stored again.
 */
async function savedAndOpened(item: BatchItem): Promise<BatchItem> {
  startPage();
  const kind = textKindOf(item);
  // A fixed time keeps the stored form from depending on when the test runs.
  const progress = buildRecognitionProgressRecord(item, '2026-01-01T08:00:00.000Z');
  // The clone is what gets validated and opened, so the new item is built from it and not from the
  // objects in the old draft.
  const stored = cloneJson(kind.toStored(item, findingsDraftOf(item)!, progress)!);
  validateDocumentV2(stored, new Set());
  // The new item takes just the file and the kind from the old one. Findings, settings and
  // progress have to come through the stored form, or the comparison fails.
  const opened = createBatchItem(item.file, item.fileKind);
  // The source text is not expected from the stored form; it is handed over separately, as bytes.
  const readSource = async () => Buffer.from(item.markdownSource);
  // The same new item goes into fromStored and receives its result, so what is set on the item
  // directly and what is returned end up together.
  return Object.assign(opened, await kind.fromStored(stored, readSource, opened));
}

/**
 * Reduces an item to its decisions and its export request, so one comparison covers what the user
 * sees and what leaves. The review comes first and rewrites the draft from which the export plan
 * is then made.
 */
function outcomeOf(item: BatchItem) {
  const decisions = review(item).map((entity) => {
    const { reviewState, reviewDecisionScope, ocrLineIndex, ocrOccurrenceIndex, manualRegionOnly } =
      entity.meta;
    // Covers both sorts of place, offsets in the text and line and occurrence in a picture, so a
    // finding that moved counts as a difference even if its text is unchanged.
    const place = [entity.startOffset, entity.endOffset, ocrLineIndex, ocrOccurrenceIndex, manualRegionOnly];
    return [entity.id, entity.text, reviewState?.status, reviewDecisionScope, isHiddenByType(entity), place];
  });
  // Courts stay readable, unless the user has marked one.
  const orgOverrides = { ...emptyOrgExemptionOverrides(), categoryOverrides: { judicial: true } };
  const { request } = buildExportPlan(item, textKindOf(item).export, {
    profile: null,
    orgOverrides,
    isUnified: false,
    isNamePart: () => false,
  });
  // The request is spread, so tests can read its matches directly from the outcome.
  return { decisions, ...request };
}

test.each(['docx', 'markdown'] as const)(
  'a person in the name of a shop is no mark of its own (%s)',
  (fileKind) => {
    setActivePinia(createPinia());
    const text = '张三餐厅已停业。';
    // Both texts are the same plain line, so the offsets below hold for either kind and no
    // Markdown parsing is needed.
    const item = Object.assign(createBatchItem({ name: '通知', size: 1, type: '' }, fileKind), {
      documentText: text,
      markdownSource: text,
    });
    const kind = textKindOf(item);
    const empty = kind.emptyDraft(item, { profile: null, mode: 'default_star' });
    const found = { confidence: 0.9, masked: '***', meta: {} };
    // The person at 0 to 2 lies within the shop name at 0 to 4, and both start at the same place.
    const findings = [
      { ...found, type: 'org_name', original: '张三餐厅', position: { start: 0, end: 4 } },
      { ...found, type: 'name_cn', original: '张三', position: { start: 0, end: 2 } },
    ];
    item.reviewDraft = kind.withFindings(item, empty, findings, true);
    // Both findings stay in the list, but the one inside the other adds nothing to the count: 2
    // entities, 1 sensitive.
    expect([getItemEntities(item).length, countSensitiveEntities(item)]).toEqual([2, 1]);
  },
);

// The source has the name twice in a folded value of the front matter, and the address once bare
// and once in angle brackets. These are places where positions in the scan text and in the source
// can easily drift apart.
test('Markdown marks stand on their findings, and an address counts once, also after saving', async () => {
  const markdownSource =
    '---\n摘要: >\n  张三借款，\n  由张三归还\n---\n\nzhang@example.com 或 <zhang@example.com>\n';
  const parsed = new MarkdownInputAdapter().parse('借条.md', Buffer.from(markdownSource));
  const item = Object.assign(createBatchItem({ name: '借条.md', size: 1, type: '.md' }, 'markdown'), {
    markdownSource,
    markdownSourceSidecar: parsed.sidecar,
    documentText: parsed.scanText,
    detectStatus: 'ready',
  });
  const kind = textKindOf(item);
  const findings = anchorMatchesToMarkdownSource(parsed, detect(parsed.scanText));
  const empty = kind.emptyDraft(item, { profile: null, mode: 'default_star' });
  item.reviewDraft = kind.withFindings(item, empty, findings, true);
  // The array is built before the loop starts, so the copy is saved from the draft as detected and
  // not from one that review has already rewritten.
  for (const shown of [item, await savedAndOpened(item)]) {
    const entities = review(shown);
    // Cutting the source at the offsets has to give the text of the finding, which proves that the
    // offsets count in the source.
    expect(entities.map((e) => markdownSource.slice(e.startOffset, e.endOffset))).toEqual(
      entities.map(({ text }) => text),
    );
    // Four different starts mean that neither address was found twice. The four findings lead to
    // six matches in the export, and that number has to be the same after opening.
    expect(new Set(entities.map(({ startOffset }) => startOffset)).size).toBe(4);
    expect(countSensitiveEntities(shown)).toBe(4);
    expect(outcomeOf(shown).matches).toHaveLength(6);
  }
});

describe('a stored document', () => {
  // The null case makes sure that a document without such content does not come back with an empty
  // record instead.
  test.each([{ embeddedFiles: 2, chartsWithNumbers: 1 }, null])(
    'still tells what was not examined: %j',
    async (unexaminedContent) => {
      const opened = await savedAndOpened(Object.assign(wordReview(), { unexaminedContent }));
      expect(opened.unexaminedContent).toEqual(unexaminedContent);
    },
  );

  // The cases cover a list without seal progress, a list beside a finished search and an empty
  // list beside a deferred one. In the last, the empty list must not be filled up from the warning
  // on opening.
  test.each([
    ['pdf', ['face', 'qr'], undefined],
    ['pdf', ['face'], { status: 'complete', completedPageNumbers: [1] }],
    ['pdf', [], { status: 'deferred', completedPageNumbers: [] }],
    ['image', ['seal'], undefined],
  ] as const)(
    'still tells which marks of a %s were not looked for: %j',
    async (kind, types, sealProgress) => {
      startPage();
      const item = createBatchItem({ name: `a.${kind}`, size: 1, type: `.${kind}` }, kind);
      const pages = { ...item.pages, uncheckedVisualTypes: types, sealProgress } as BatchItem['pages'];
      Object.assign(item, { pages, detectStatus: 'ready' });
      item.reviewDraft = textKindOf(item).emptyDraft(item, { profile: null, mode: 'default_star' });
      // The second save starts from a restored item, so a value that opening changed or dropped
      // would show here.
      const opened = await savedAndOpened(await savedAndOpened(item));
      expect([opened.pages.uncheckedVisualTypes, opened.pages.sealProgress]).toEqual([types, sealProgress]);
    },
  );

  // The mask is moved from x 20 to x 90, and the export is asked for the place it left.
  test.each(['pdf', 'image'] as const)('still knows where a mask of a %s was moved from', async (kind) => {
    startPage();
    const item = createBatchItem({ name: `a.${kind}`, size: 1, type: `.${kind}` }, kind);
    const { export: plan, emptyDraft } = textKindOf(item);
    const bbox = { x: 20, y: 100, width: 30, height: 10, pageNumber: 1 };
    const found = { id: 'a', type: 'name_cn', text: '张三', startOffset: 0, endOffset: 2, pageNumber: 1 };
    const meta = { bbox, bboxCoordinateSpace: 'pdf-page-top' };
    const moved = withAdjustedBox(
      { ...found, meta },
      0,
      { ...bbox, x: 90 },
      { 1: { width: 600, height: 800 } },
    );
    const draft = { ...emptyDraft(item, { profile: null, mode: 'default_star' }), entities: [moved!] };
    Object.assign(item, { detectStatus: 'ready', reviewDraft: draft });
    // Gives no matches of its own to keptMatches, so what comes back stems from the entities
    // alone.
    const leftBy = (shown: BatchItem) => plan.keptMatches([], findingsDraftOf(shown)!.entities);
    // Checks first that the old box is there at all. Otherwise the next line could pass by
    // comparing two empty lists.
    expect(leftBy(item)).toMatchObject([{ meta: { bboxes: [bbox] } }]);
    expect(leftBy(await savedAndOpened(item))).toEqual(leftBy(item));
  });

  // Gives the boxes the older shape, with the amount's context and the user's mark beside the box
  // and not in its notes. Opening has to move both into the notes, for active and deleted boxes
  // alike.
  test('from an older file keeps what a picture said of its boxes, however often it is saved', async () => {
    startPage();
    const stored = pictureDocument('收据');
    const [box] = stored.review.activeBBoxes;
    const context = { unit: '万元', amountFuzzContextBefore: '不超过', amountFuzzContextAfter: '。' };
    const drawn = { ...box, userAdded: true, amountFuzzMeta: context };
    const review = { ...stored.review, activeBBoxes: [drawn], deletedBBoxes: [{ ...drawn, id: 'c' }] };
    let item = createBatchItem({ name: '收据.png', size: 1, type: '.png' }, 'image');
    const older = { ...stored, review } as unknown as WorkspaceDocument;
    Object.assign(item, await textKindOf(item).fromStored(older, async () => Buffer.of(), item));
    // Round 0 looks at the older file as it was opened, and round 1 at what one save and one
    // opening made of it.
    for (let round = 0; round < 2; round++) {
      const { entities } = findingsDraftOf(item)!;
      expect(entities).toMatchObject([{ meta: context }, { meta: context, deleted: true }]);
      expect(entities.map(isUserAddedEntity)).toEqual([true, true]);
      expect(reviewStatusOf(entities[0])).toBe('user-added');
      item = await savedAndOpened(item);
    }
  });

  // Opens two older documents with gaps: a deleted picture box with a numeric id and neither text
  // nor type, and a PDF finding whose boxes are all pending.
  test('from an older file has the ids, texts and boxes that the review asks for', async () => {
    startPage();
    const {
      id: _id,
      text: _text,
      entityType: _type,
      ...bare
    } = pictureDocument('收据').review.activeBBoxes[0];
    const picture = pictureDocument('收据');
    Object.assign(picture.review, { deletedBBoxes: [{ ...bare, id: 7 }] });
    const box = { x: 10, y: 20, width: 30, height: 10, pageNumber: 2 };
    // The second box has no height and must not come back. The userAdjusted note is true on
    // purpose, since it has to give way for the finding to count as not fully placed.
    const meta = { pendingMaskBboxes: [box, { ...box, y: 40, height: 0 }], userAdjusted: true };
    const [pdf] = projectOf([scanDocument('a')]).documents;
    // An id of 0 is a falsy value; it has to become the text 0 and not be taken for an absent one.
    // The empty list of boxes makes the restore fall back to the pending ones.
    Object.assign(pdf.review, {
      entities: [{ id: 0, type: 'name_cn', text: '张三', pageNumber: 2, bboxes: [], meta }],
    });
    // Promise.all keeps the order of its input, so the picture comes first whichever opens sooner.
    const [inPicture, inPdf] = await Promise.all(
      [picture as unknown as WorkspaceDocument, pdf].map(async (older) => {
        const item = createBatchItem({ name: older.fileName, size: 1, type: '' }, older.fileKind);
        const opened = await textKindOf(item).fromStored(older, async () => Buffer.of(), item);
        return findingsDraftOf(Object.assign(item, opened))!.entities;
      }),
    );
    // The empty object accepts the active box as it is; it is there because the lists have to be
    // of equal length.
    expect(inPicture).toMatchObject([{}, { id: '7', type: 'other', text: '', deleted: true }]);
    expect(inPdf).toMatchObject([{ id: '0', meta: { bboxes: [box] } }]);
    // A part of it has no place, which the user has to hear of.
    expect(inPdf.map(isUnlocated)).toEqual([true]);
  });

  test('keeps the masks that were drawn into it when it holds only pictures', async () => {
    const item = wordReview();
    const drawn = review(item).filter(({ meta }) => meta.manualRegionOnly);
    expect(drawn).toHaveLength(1);
    // Leaves the drawn mask as the sole finding in a document without text, so nothing but its
    // picture place can carry it through both saves.
    Object.assign(item, { documentText: '', reviewDraft: { ...findingsDraftOf(item), entities: drawn } });
    const opened = await savedAndOpened(await savedAndOpened(item));
    expect(review(opened).map(({ text }) => text)).toEqual(['手动遮盖区域001']);
  });

  // The longer text runs from 0 to 5 and holds the two names at 0 to 2 and 3 to 5. All three
  // findings have to survive two saves, while the count sees one.
  test('keeps the names within a longer text that a rule pack masks', async () => {
    startPage();
    const documentText = '张三与李四到庭。';
    const item = Object.assign(createBatchItem({ name: '笔录.docx', size: 1, type: '.docx' }, 'docx'), {
      documentText,
      detectStatus: 'ready',
    });
    const findings = ['张三与李四', '张三', '李四'].map((original, at) => {
      const start = documentText.indexOf(original);
      const position = { start, end: start + original.length };
      // Only the longer text is marked as forced; the two names within it are ordinary findings.
      const meta = at === 0 ? { forceDetected: true } : {};
      return { type: 'name_cn', original, masked: '***', position, confidence: 0.9, meta };
    });
    const kind = textKindOf(item);
    const empty = kind.emptyDraft(item, { profile: null, mode: 'default_star' });
    item.reviewDraft = kind.withFindings(item, empty, findings, true);
    const opened = await savedAndOpened(await savedAndOpened(item));
    expect(review(opened).map(({ text }) => text)).toEqual(['张三与李四', '张三', '李四']);
    expect(countSensitiveEntities(opened)).toBe(1);
  });

  test.each([
    ['docx', wordReview],
    ['markdown', markdownReview],
  ] as const)('of the kind %s says in its export state how it leaves', (kind, make) => {
    startPage();
    // Each mode gets an item of its own, so no setting carries over from the mode before. The
    // expected states below stand in the same order as the modes here.
    const flags = (['custom_pseudonym', 'full_star', 'default_star'] as const).map((mode) => {
      const item = make();
      const draft = { ...findingsDraftOf(item)!, ...modeSettingsOf(mode) };
      const progress = buildRecognitionProgressRecord(item, '2026-01-01T08:00:00.000Z');
      return textKindOf(item).toStored(item, draft, progress)?.exportState;
    });
    expect(flags).toMatchObject([
      { kind, pseudonym: true, fullMask: false },
      { kind, pseudonym: false, fullMask: true },
      { kind, pseudonym: false, fullMask: false },
    ]);
  });

  test('still leaves with the Markdown copy that was chosen for it', async () => {
    startPage();
    const item = wordReview();
    // Set on the first item and asked of the one that was opened from its stored form.
    setMarkdownCopy(item, true);
    expect(leavesWithMarkdown(await savedAndOpened(item))).toBe(true);
  });

  // Compares the whole outcome, decisions and request, for both kinds of text document.
  test.each([
    ['Word', wordReview],
    ['Markdown', markdownReview],
  ])('of %s has the same decisions and the same export, however often it is saved', async (_, make) => {
    let item = make();
    const first = outcomeOf(item);
    // Makes sure that the name and the court marked by hand are in the export at all, so the
    // comparisons below are not between two outcomes that lack them.
    expect(first.matches?.map(({ original }) => original)).toEqual(expect.arrayContaining(['张三', COURT]));
    for (let round = 0; round < 2; round++) {
      item = await savedAndOpened(item);
      // Compared with the first outcome and not with the round before, so small changes cannot add
      // up unseen.
      expect(outcomeOf(item)).toEqual(first);
    }
  });
});
