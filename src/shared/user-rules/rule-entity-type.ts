const TYPE_OF_VALUE: Readonly<Record<string, string>> = {
  name: 'name_cn',
  passport: 'id_card',
  mobile: 'phone',
  landline: 'phone',
  hotline_400_800: 'phone',
  bank_account: 'bank_card',
  url: 'website_url',
  uscc_old: 'uscc',
  ein: 'uscc',
  signature_seal: 'seal',
  portrait: 'face',
  qrcode: 'qr_code',
  qr: 'qr_code',
};
const TYPE_OF_PREFIX = [
  ['name_', 'name_cn'],
  ['org_', 'org_name'],
  ['id_card_', 'id_card'],
  ['address_', 'address'],
] as const;

/** Folds subtypes like the catalogue does, but leaves a type that it doesn't know as the user's rule has it. */
export function normalizeRuleEntityType(type: unknown): string {
  const value = String(type ?? '').trim();
  if (Object.hasOwn(TYPE_OF_VALUE, value)) return TYPE_OF_VALUE[value];
  return TYPE_OF_PREFIX.find(([prefix]) => value.startsWith(prefix))?.[1] ?? value;
}
