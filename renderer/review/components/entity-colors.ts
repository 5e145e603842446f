import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';

type Rgb = readonly [red: number, green: number, blue: number];

const ENTITY_TYPE_FALLBACK_COLOR: Rgb = [100, 116, 139];

const ENTITY_TYPE_COLORS: Readonly<Record<EntityType, Rgb>> = {
  name_cn: [217, 119, 6],
  org_name: [37, 99, 235],
  id_card: [234, 88, 12],
  phone: [22, 163, 74],
  bank_card: [8, 145, 178],
  address: [147, 51, 234],
  email: [219, 39, 119],
  website_url: [71, 85, 105],
  uscc: [79, 70, 229],
  wechat_id: [5, 150, 105],
  plate_cn: [13, 148, 136],
  securities_account: [124, 58, 237],
  case_number: [161, 98, 7],
  cert_no: [202, 160, 12],
  patent_no: [0, 200, 83],
  filing_no: [120, 53, 15],
  contract_amount: [220, 38, 38],
  seal: [190, 18, 60],
  signature: [0, 150, 136],
  face: [2, 132, 199],
  qr_code: [192, 38, 211],
  other: ENTITY_TYPE_FALLBACK_COLOR,
};

const ENTITY_HIGHLIGHT_FILL_OPACITY = 0.25;

/** Dark enough to be read on the highlight's own fill. */
const FOREGROUND_SHADE = 0.58;

export interface EntityHighlightPalette {
  type: EntityType;
  background: string;
  border: string;
  foreground: string;
}

function entityTypeRgb(type?: string | null): Rgb {
  return ENTITY_TYPE_COLORS[normalizeEntityType(type)];
}

export function entityTypeColor(type?: string | null): string {
  return `rgb(${entityTypeRgb(type).join(', ')})`;
}

export function entityTypeColorAlpha(type: string | null | undefined, opacity: number): string {
  return `rgba(${entityTypeRgb(type).join(', ')}, ${opacity})`;
}

export function entityHighlightPalette(type?: string | null): EntityHighlightPalette {
  const shade = entityTypeRgb(type).map((part) => Math.round(part * FOREGROUND_SHADE));
  return {
    type: normalizeEntityType(type),
    background: entityTypeColorAlpha(type, ENTITY_HIGHLIGHT_FILL_OPACITY),
    border: entityTypeColor(type),
    foreground: `rgb(${shade.join(', ')})`,
  };
}
