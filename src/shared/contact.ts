// Addresses that belong to nobody, until the maker's own are settled.
export const SUPPORT_MAIL = 'support@tavrin.example';

export const CONTACT = [
  ['官\u2003网', 'https://tavrin.example'],
  ['公众号', 'MorvekTavrin'],
  ['邮\u2003箱', SUPPORT_MAIL],
] as const;
