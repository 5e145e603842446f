import { normalizeEntityIdentityText } from './identity-text.ts';

/** An earlier round leaves 【联系001】 in a text, and whoever works on it may make it [联系 001]. */
const SQUARE = /[【⟦〔〖[［]([^【】⟦⟧〔〕〖〗[\]［］\n]{1,60})[】⟧〕〗\]］]/g;
/** Round ones hold all kinds of remarks, but few that end in a number. */
const ROUND = /[（(《<＜「『]([^（）()《》<>＜＞「」『』\n]{1,60}[\d０-９])\s*[）)》>＞」』]/g;

/** Which pseudonyms a text holds already: nobody new may be given one of them, since a restore couldn't tell the two apart. */
export function tokensInText(text: string): Set<string> {
  const found = [...text.matchAll(SQUARE), ...text.matchAll(ROUND)];
  return new Set(found.map(([, inner]) => `【${normalizeEntityIdentityText(inner)}】`));
}
