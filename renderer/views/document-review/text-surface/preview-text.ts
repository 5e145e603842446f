// What stands for a finding in the masked preview.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { maskBesideOthers } from '#shared/entities/masked-text.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import { starsFor } from '#shared/entities/type-masks.ts';
import type { MaskedPreview, PreviewText } from '../surface-contract.ts';

export interface PreviewSettings {
  documentText: string;
  /** A Word file is masked by text, not by place: one text has one replacement. */
  replacesByText: boolean;
  enablePseudonymization: boolean;
  pseudonymStyle: 'custom' | 'selective';
  exportMaskingMode: 'partial' | 'full';
  isNamePart: NamePartTest;
  lookupPseudonym(finding: ReviewEntity): string;
  resolveReviewAmountDisplayText(entity: ReviewEntity, text: string): string;
}

export function previewTextOf(entity: ReviewEntity, settings: PreviewSettings): PreviewText {
  const { type, startOffset, endOffset } = entity;
  const text = entity.text || settings.documentText.slice(startOffset, endOffset);
  const isAmount = normalizeEntityType(type) === 'contract_amount';
  const takesPseudonym = settings.enablePseudonymization;
  const answer = takesPseudonym ? settings.lookupPseudonym({ ...entity, text }) : '';
  if (isAmount) {
    return answer && answer !== text
      ? { text: answer, pseudonym: true }
      : { text: settings.resolveReviewAmountDisplayText(entity, text), pseudonym: false };
  }
  if (answer) return { text: answer, pseudonym: true };
  const isAllStars =
    settings.exportMaskingMode === 'full' || (takesPseudonym && settings.pseudonymStyle === 'selective');
  if (isAllStars) return { text: starsFor(text), pseudonym: false };
  return { text: maskBesideOthers({ type, text }, settings.isNamePart), pseudonym: false };
}

/** For each finding the one whose replacement it gets: where the file is masked by text, the first with its text. */
export function replacementSources(
  entities: readonly ReviewEntity[],
  replacesByText: boolean,
): ReviewEntity[] {
  const first = new Map<string, ReviewEntity>();
  return entities.map((entity) => {
    if (!replacesByText || !entity.text) return entity;
    if (!first.has(entity.text)) first.set(entity.text, entity);
    return first.get(entity.text) ?? entity;
  });
}

export function maskedPreviewOf(
  entities: readonly ReviewEntity[],
  settings: PreviewSettings,
  echoes: readonly ReviewEntity[] = [],
): MaskedPreview {
  const all = [...entities, ...echoes];
  const sources = replacementSources(all, settings.replacesByText);
  return {
    echoes,
    replacements: new Map(all.map(({ id }, at) => [id, previewTextOf(sources[at], settings)])),
    fullStars: !settings.enablePseudonymization && settings.exportMaskingMode === 'full',
  };
}
