// The form in which a document's text is compared with the text of its pages.
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { UNSEEN } from '#shared/unseen.ts';

/** What a word processor and the file itself may hold in different numbers. */
const IGNORED = new RegExp(`[\\s\\u0000-\\u001f${UNSEEN}]`);
const ALL_IGNORED = new RegExp(IGNORED, 'g');
/** "12", "xiv", "A" */
const PAGE_LABEL = /^(?:\d{1,6}|[ivxlcdm]{1,16}|[a-z]{1,3})$/i;

export const isIgnored = (character: string): boolean => IGNORED.test(character);

export const withoutIgnored = (text: string): string => text.replace(ALL_IGNORED, '');

export const compactForPageMatch = (text: string): string => withoutIgnored(normalizeForMatch(text));

export const isVerifiablePageLabel = (label: string | null | undefined): label is string =>
  PAGE_LABEL.test(label ?? '');
