import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { isPictureSum } from '#shared/docx/pictures.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { isUserSource } from '#shared/workspace/finding-origin.ts';

/** Where text stands that a reader sees; the names are those that findings carry as their region. */
export type Story = 'body' | 'table' | 'header_footer' | 'textbox' | 'footnote' | 'endnote';

const REGIONS_OF_STORY: Record<Story, readonly string[]> = {
  body: ['body', 'main'],
  table: ['table', 'main'],
  header_footer: ['header_footer', 'header', 'footer'],
  textbox: ['textbox', 'main'],
  footnote: ['footnote'],
  endnote: ['endnote'],
};

const WEB_TYPES = new Set(['website_url', 'url']);
const LINKED_TYPES = new Set(['email', ...WEB_TYPES]);

export function searchText(entity: DocxMaskEntity): string {
  return entity.text || entity.original || '';
}

/** The review lists every occurrence; those that are found and replaced in the same way count once here. */
export function distinctEntities(entities: readonly DocxMaskEntity[]): DocxMaskEntity[] {
  const distinct = new Map<string, DocxMaskEntity>();
  for (const entity of entities) {
    const { type, region, meta } = entity;
    const place = [region || meta?.region, meta?.noteId, meta?.noteOccurrenceIndex];
    const manner = [
      getReplacement(entity),
      pseudonymToken(entity),
      type,
      usesOrgPropagationContextGuard(entity),
    ];
    const key = JSON.stringify([searchText(entity), ...place, ...manner]);
    if (!distinct.has(key)) distinct.set(key, entity);
  }
  return [...distinct.values()];
}

/** Longest first, so that 小米汽车 is replaced before the 小米 in it. */
export function sortEntities(entities: readonly DocxMaskEntity[]): DocxMaskEntity[] {
  return [...entities].sort((a, b) => searchText(b).length - searchText(a).length);
}

export function entitiesOfStory(entities: readonly DocxMaskEntity[], story: Story): DocxMaskEntity[] {
  return entities.filter((entity) => {
    const region = entity.region || entity.meta?.region;
    return !region || REGIONS_OF_STORY[story].includes(String(region));
  });
}

/** The findings that are text. Faces, seals and codes come with a word that only names them. */
export function textEntities(entities: readonly DocxMaskEntity[]): DocxMaskEntity[] {
  return entities.filter((entity) => entity.meta?.no_text_replace !== true && !isPictureSum(entity));
}

export function isWebAddress({ type }: DocxMaskEntity): boolean {
  return WEB_TYPES.has((type ?? '').toLowerCase());
}

/** A web or mail address takes the link around it along: the link would still give the address away. */
export function unwrapsHyperlinks({ type }: DocxMaskEntity): boolean {
  return LINKED_TYPES.has((type ?? '').toLowerCase());
}

/** Organisation names that were spread over the document automatically are held to their context. */
export function usesOrgPropagationContextGuard({ meta }: DocxMaskEntity): boolean {
  return (
    meta?.orgPropagationContextGuard === true &&
    !isUserSource(meta.operationSource) &&
    !meta.userAdjusted &&
    !meta.rangeAdjusted &&
    !meta.manual
  );
}

/** The token that stands for the entity, when it has one; a token is never changed after it was written. */
export function pseudonymToken(entity: DocxMaskEntity): string {
  if (entity.pseudonym) return entity.pseudonym;
  const token = entity.meta?.pseudonym;
  return !entity.masked && typeof token === 'string' ? token : '';
}

export function getReplacement(entity: DocxMaskEntity): string {
  return pseudonymToken(entity) || entity.masked || generateMaskedText(entity.type ?? '', searchText(entity));
}
