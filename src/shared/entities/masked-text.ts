import { ENTITY_TYPES } from './catalogue.ts';
import { knownEntityType } from './entity-type.ts';
import { hide, type Mask, maskLandline, maskPassport } from './type-masks.ts';

/** What has a form of its own within its type. */
const FINER_MASKS: ReadonlyMap<string, Mask> = new Map([
  ['landline', maskLandline],
  ['passport', maskPassport],
]);

/** The mask that stands in for a text on the screen. */
export function generateMaskedText(type: string, text: string): string {
  const known = knownEntityType(type);
  const mask = FINER_MASKS.get(type) ?? (known ? ENTITY_TYPES[known].mask : hide);
  return mask(text);
}

const NAMED_NUMBER = /^(?:律师执业证号|专利号|备案号|证号)：(\*+)$/; // 专利号：****
const NUMBER_LABEL = /号码?[\s：:为是第]{0,8}$/; // 专利号：, 备案号第
const LONGEST_LABEL_END = 10;

/** The mask of a number says what it was; where a label before the number says so already, the stars are enough. */
export function withoutRepeatedLabel(masked: string, text: string, start: number): string {
  const stars = NAMED_NUMBER.exec(masked)?.[1];
  if (!stars) return masked;
  return NUMBER_LABEL.test(text.slice(Math.max(0, start - LONGEST_LABEL_END), start)) ? stars : masked;
}
