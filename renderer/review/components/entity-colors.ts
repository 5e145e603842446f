import { type EntityType, entityTypeRecord, normalizeEntityType } from '#shared/entities/entity-type.ts';

const ENTITY_HIGHLIGHT_FILL_OPACITY = 0.25;

/** Dark enough to be read on the highlight's own fill. */
const FOREGROUND_SHADE = 0.58;

export interface EntityHighlightPalette {
  type: EntityType;
  background: string;
  border: string;
  foreground: string;
}

export function entityTypeColor(type?: string | null): string {
  return `rgb(${entityTypeRecord(type).color.join(', ')})`;
}

export function entityTypeColorAlpha(type: string | null | undefined, opacity: number): string {
  return `rgba(${entityTypeRecord(type).color.join(', ')}, ${opacity})`;
}

export function entityHighlightPalette(type?: string | null): EntityHighlightPalette {
  const shade = entityTypeRecord(type).color.map((part) => Math.round(part * FOREGROUND_SHADE));
  return {
    type: normalizeEntityType(type),
    background: entityTypeColorAlpha(type, ENTITY_HIGHLIGHT_FILL_OPACITY),
    border: entityTypeColor(type),
    foreground: `rgb(${shade.join(', ')})`,
  };
}
