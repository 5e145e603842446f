// The forms in which the gate looks for reviewed texts in an output.
import { normalizeAnchoredSensitiveText } from '../text-forms.ts';

/** Soft hyphens, joiners, marks of direction: "张" and "三" with one in between are read as one name. */
const INVISIBLE = /\p{Default_Ignorable_Code_Point}+/gu;
/** What may stand between the characters of a text that lines or table cells tear apart. */
const BETWEEN_CHARACTERS = /[\s|]+/g;
const SHORTEST = 2;

const visible = (text: string) => text.replace(INVISIBLE, '');

/** As it is read: with its blanks, but whatever their number. */
export const readForm = (text: string): string => normalizeAnchoredSensitiveText(visible(text));

/** Its characters alone. */
export const residueForm = (text: string): string =>
  normalizeAnchoredSensitiveText(visible(text), { isEscaped: true }).replace(BETWEEN_CHARACTERS, '');

/** One character stands everywhere. */
export const isComparable = (form: string): boolean => form.length >= SHORTEST;
