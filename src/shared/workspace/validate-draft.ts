import {
  demand,
  demandBox,
  demandNumber,
  demandNumbers,
  demandPageBox,
  demandText,
  isAbsentOr,
  isAbsentOrOneOf,
  isBoolean,
  isIntegerIn,
  isList,
  isText,
} from '../demand.ts';
import { AMOUNT_ACTIONS, MASK_STYLES, PSEUDONYM_TYPE_ACTIONS } from '../profiles/desensitization-profile.ts';
import { type Fields, isFiniteNumber, isOneOf, isRecord } from '../unknown-values.ts';
import { DOCX_REGIONS, type ReviewDocumentDraftV1 } from './drafts.ts';

const FLAGS = ['isPreviewMode', 'hasVisitedPreview', 'enablePseudonymization'];
const META_TEXTS = ['imagePath', 'imageAnnotationSource', 'imageDomId', 'shape'];
const META_COUNTS = ['noteId', 'noteOccurrenceIndex'];
const META_NUMBERS = ['imageDomIndex', 'imageWidth', 'imageHeight', ...META_COUNTS];
const META_BOXES = ['imageBbox', 'bboxOriginal', 'imageDisplayRatioBbox'];

const isPageNumber = (value: unknown) => isIntegerIn(value, 1);

export function validateReviewDocumentDraftV1(draft: unknown): asserts draft is ReviewDocumentDraftV1 {
  demand(isRecord(draft), 'ReviewDocumentDraftV1 must be an object');
  checkCommonFields(draft);
  if (draft.kind === 'docx') checkDocxDraft(draft);
  else if (draft.kind === 'pdf') checkPdfDraft(draft);
  else if (draft.kind === 'image') checkImageDraft(draft);
  else throw new Error('ReviewDocumentDraftV1.kind is invalid');
}

function checkCommonFields(draft: Fields): void {
  demand(draft.schemaVersion === 1, 'Review draft schemaVersion must be 1');
  for (const key of FLAGS) demand(isBoolean(draft[key]), `Review draft ${key} must be boolean`);
  demand(isList(draft.pseudonymEntries), 'Review draft pseudonymEntries must be an array');
  const { pseudonymTypeActions = {} } = draft;
  demand(isRecord(pseudonymTypeActions), 'Review draft pseudonymTypeActions must be an object');
  for (const [type, action] of Object.entries(pseudonymTypeActions)) {
    demand(
      isOneOf(action, PSEUDONYM_TYPE_ACTIONS),
      'Review draft pseudonymTypeActions contains an invalid action',
    );
    demand(
      type === 'contract_amount' || !isOneOf(action, AMOUNT_ACTIONS),
      'Amount actions are only supported for amounts',
    );
  }
  demand(isOneOf(draft.maskStyle, MASK_STYLES), 'Review draft maskStyle is invalid');
}

function checkDocxDraft({ entities, viewport }: Fields): void {
  demand(isList(entities) && isRecord(viewport), 'DOCX draft entities and viewport are required');
  for (const entity of entities) {
    demand(isRecord(entity), 'DOCX review entity must be an object');
    demandNumbers(entity, 'startOffset', 'endOffset');
    demand(isAbsentOrOneOf(entity.region, DOCX_REGIONS), 'DOCX review entity region is invalid');
    if (entity.meta !== undefined) checkDocxMeta(entity.meta);
  }
  demandNumbers(viewport, 'scrollTop', 'scrollLeft', 'zoom');
  demandText(viewport, 'searchText');
}

function checkDocxMeta(meta: unknown): void {
  demand(isRecord(meta), 'DOCX review entity meta must be an object');
  const check = (keys: string[], test: (value: unknown) => boolean, fault: string) => {
    for (const key of keys) demand(isAbsentOr(meta[key], test), `DOCX review entity meta.${key} ${fault}`);
  };
  check(META_TEXTS, isText, 'must be a string');
  check(META_NUMBERS, isFiniteNumber, 'must be a finite number');
  check(META_COUNTS, (value) => isIntegerIn(value, 0), 'is invalid');
  for (const key of META_BOXES) if (meta[key] !== undefined) demandBox(meta[key]);
}

function checkPdfDraft(draft: Fields): void {
  const { entities, viewport, deletedPageNumbers = [] } = draft;
  demand(
    isList(entities) &&
      isRecord(draft.pageRotations) &&
      isList(draft.manualOnlyRotationPages) &&
      isRecord(viewport),
    'PDF draft entities, rotations and viewport are required',
  );
  demand(isAbsentOr(draft.sealProgress, isSealProgress), 'PDF draft sealProgress is invalid');
  for (const entity of entities) {
    demand(isRecord(entity), 'PDF review entity must be an object');
    demandNumber(entity, 'pageNumber');
    const { bbox, bboxes = [] } = entity;
    if (bbox !== undefined) demandPageBox(bbox);
    demand(isList(bboxes), 'PDF entity bboxes must be an array');
    bboxes.forEach(demandPageBox);
  }
  demand(isList(deletedPageNumbers), 'PDF draft deletedPageNumbers must be an array');
  demand(deletedPageNumbers.every(isPageNumber), 'PDF draft deleted page number is invalid');
  demandNumbers(viewport, 'pageNumber', 'scale');
}

const isPageList = (value: unknown): boolean => isList(value) && value.every(isPageNumber);

function isSealProgress(progress: unknown): boolean {
  return (
    isRecord(progress) &&
    isOneOf(progress.status, ['deferred', 'complete']) &&
    isPageList(progress.completedPageNumbers) &&
    isAbsentOr(progress.oversizePageNumbers, isPageList)
  );
}

function checkImageDraft({ activeBBoxes, deletedBBoxes, viewport }: Fields): void {
  demand(
    isList(activeBBoxes) && isList(deletedBBoxes) && isRecord(viewport),
    'Image draft bbox collections and viewport are required',
  );
  checkImageBoxes(activeBBoxes, 'image bbox ranges must be an array');
  checkImageBoxes(deletedBBoxes, 'deleted image bbox ranges must be an array');
  demandNumber(viewport, 'scale');
}

function checkImageBoxes(boxes: unknown[], fault: string): void {
  for (const box of boxes) {
    demandBox(box);
    const { bboxes = [] } = box;
    demand(isList(bboxes), fault);
    for (const part of bboxes) demandBox(part);
  }
}
