// Xy123456, Lin@2031!, 246810: whoever reads a password gets in.

/** A full-width mark may be typed among the others. */
const CHARACTERS = '[A-Za-z\\d!#$%&*+.=?@^_~！＠＃-]';
export const PASSWORD = `(?!(?:19|20)\\d\\d[-.]\\d{1,2}(?:[-.]|(?!\\d)))${CHARACTERS}{3,39}(?:[A-Za-z\\d!#$%&*@^~！＠＃])`;

const IS_PASSWORD = new RegExp(`^${PASSWORD}$`);
/** What a field of a system says in place of one */
const NO_PASSWORD = /^(?:none|null|true|false|n\.a|https?|string|varchar|char|\*+|\.+)$/i;

export const isPassword = (text: string): boolean => IS_PASSWORD.test(text) && !NO_PASSWORD.test(text);

const LONGEST_LIST = 80;
/** Under their own heading also 一标段：abc2233;二标段:246810 */
export const holdsPasswords = (text: string): boolean =>
  isPassword(text) || (text.length <= LONGEST_LIST && /[A-Za-z\d]{4}/.test(text) && !NO_PASSWORD.test(text));
