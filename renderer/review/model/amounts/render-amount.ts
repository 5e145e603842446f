// An amount can keep its order of magnitude: as a range or as a rough figure. Neither can be restored.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { ParsedAmount } from '#shared/entities/plain-amount.ts';
import {
  AMOUNT_DISPLAY_DEFAULTS,
  type AmountDisplayOptions,
  normalizeAmountDisplayOptions,
} from '#shared/export-gate/amount-display.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import type { AmountMeta } from './amount-context.ts';
import { parseAmountText } from './parse-amount.ts';

export type AmountTier = 'full_star' | 'amount_range' | 'amount_fuzz';

export interface AmountDisplay extends AmountDisplayOptions {
  /** "code": an amount gets a token like any other finding. */
  tierMode: 'semantic' | 'code';
}

export interface RenderedAmount {
  text: string;
  /** Stars stand for an amount that could not be read reliably. */
  fallback: boolean;
  /** Rounding left the value as it was. */
  unchanged?: true;
}

const DEFAULT_AMOUNT_TIER: AmountTier = 'amount_range';
export const AMOUNT_TIER_MIXED_ACTION = {
  full_star: 'full_star',
  amount_range: 'amount_fuzz',
  amount_fuzz: 'amount_fuzz',
} as const;
export const AMOUNT_PREVIEW_SAMPLES = [
  '人民币468万元',
  '500万元',
  '8,600元',
  '0.58元',
  '0元',
  '-20000元',
  '按合同另行约定',
] as const;
export const AMOUNT_FUZZ_CONFIRM = {
  title: '确认进行金额保量级处理？',
  description:
    '金额将按大致数值模糊化，例如“468万元”变为“约500万元”。保量级后的金额不可逆，且不会写入本次导出的假名表；后续假名还原将保留约数。无法可靠处理的金额将降级为完全遮蔽，不会静默改为普通假名。',
  confirmText: '确认保量级',
  cancelText: '取消',
  variant: 'warning',
  icon: 'warning',
} as const;

const MOST_DIGITS = 60;
const UPPER_DIGITS = '零壹贰叁肆伍陆柒捌玖';
const UPPER_UNITS = ['', '拾', '佰', '仟'];
const UP_TO_FOUR_DIGITS = /^\d{1,4}$/;
const THOUSANDS_PLACE = /\B(?=(?:\d{3})+$)/g;

export function isAmountFuzzAction(action?: string | null): boolean {
  return action === 'amount_fuzz' || action === 'amount_fuzz_fine';
}

export function amountActionKind(action?: string | null): AmountTier {
  if (isAmountFuzzAction(action)) return 'amount_fuzz';
  const hides = action === 'mask' || action === 'partial_star' || action === 'full_star';
  return hides ? 'full_star' : DEFAULT_AMOUNT_TIER;
}

export function amountDisplayOf(profile?: Pick<DesensitizationProfileV1, 'pseudonym'> | null): AmountDisplay {
  return {
    ...normalizeAmountDisplayOptions(profile?.pseudonym?.amountDisplay),
    tierMode: profile?.pseudonym?.amountTier?.mode === 'semantic' ? 'semantic' : 'code',
  };
}

export function fullStarAmountText(display?: AmountDisplayOptions | null): string {
  const { starChar, starLength } = display ?? AMOUNT_DISPLAY_DEFAULTS;
  return starChar.repeat(starLength);
}

/** The digits without leading zeros, and how many of the last places are decimals. */
function significandOf(number: string): { digits: string; decimals: number } {
  const [whole, fraction = ''] = number.split('.');
  return { digits: String(BigInt(whole + fraction)), decimals: fraction.length };
}

function withPoint(digits: string, decimals: number): string {
  const padded = digits.padStart(decimals + 1, '0');
  const whole = padded.slice(0, padded.length - decimals);
  const fraction = padded.slice(whole.length).replace(/0+$/, '');
  return fraction ? `${whole}.${fraction}` : whole;
}

function roundedHalfUp(digits: string, significantDigits: number): string {
  const step = 10n ** BigInt(Math.max(0, digits.length - significantDigits));
  return String(((BigInt(digits) + step / 2n) / step) * step);
}

function grouped(number: string): string {
  return number.replace(/^\d+/, (whole) => whole.replace(THOUSANDS_PLACE, ','));
}

function inUpperNumerals(digits: string): string {
  const places = [...digits].map((digit, index) =>
    digit === '0' ? '零' : UPPER_DIGITS[Number(digit)] + UPPER_UNITS[digits.length - 1 - index],
  );
  return places.join('').replace(/零+/g, '零').replace(/零$/, '') || '零';
}

function formatFuzzyAmount(
  text: string,
  context?: AmountMeta | null,
  display?: AmountDisplayOptions | null,
): { text: string; unchanged: boolean } | null {
  const { significantDigits, thousandsGroup, approxPrefix } = display ?? AMOUNT_DISPLAY_DEFAULTS;
  const amount = parseAmountText(text, context);
  if (!amount) return null;
  const { digits, decimals } = significandOf(amount.number);
  if (digits.length > MOST_DIGITS) return null;
  const rounded = roundedHalfUp(digits, significantDigits);
  let value = withPoint(rounded, decimals);
  if (amount.chinese && UP_TO_FOUR_DIGITS.test(value)) value = inUpperNumerals(value);
  if (amount.thousands && thousandsGroup) value = grouped(value);
  return {
    text: approxPrefix + amount.prefix + amount.sign + value + amount.scaleWord + amount.unit,
    unchanged: rounded === digits,
  };
}

function decadeOf({ number, sign, scaleWord }: ParsedAmount, thousandsGroup: boolean): string[] | null {
  const { digits, decimals } = significandOf(number);
  if (digits === '0') return ['0', '1'];
  if (digits.length > MOST_DIGITS) return null;
  const bounds = [digits.length - 1, digits.length].map((zeros) => {
    const bound = withPoint(`1${'0'.repeat(zeros)}`, decimals);
    return !scaleWord && thousandsGroup ? grouped(bound) : bound + scaleWord;
  });
  return sign === '-' ? bounds.toReversed().map((bound) => `-${bound}`) : bounds;
}

function rangeText(amount: ParsedAmount | null, display: AmountDisplayOptions): string | null {
  if (!amount || amount.hasFractions) return null;
  const bounds = decadeOf(amount, display.thousandsGroup);
  return bounds && amount.prefix + bounds.join(display.rangeSeparator) + amount.unit + display.rangeMarker;
}

export function renderAmountByAction(
  text: string,
  action: AmountTier,
  context?: AmountMeta | null,
  display?: AmountDisplayOptions | null,
): RenderedAmount {
  const stars = { text: fullStarAmountText(display), fallback: action !== 'full_star' };
  if (action === 'full_star') return stars;
  if (action === 'amount_range') {
    const range = rangeText(parseAmountText(text, context), display ?? AMOUNT_DISPLAY_DEFAULTS);
    return range ? { text: range, fallback: false } : stars;
  }
  const fuzzy = formatFuzzyAmount(text, context, display);
  return fuzzy ? { text: fuzzy.text, fallback: false, ...(fuzzy.unchanged && { unchanged: true }) } : stars;
}

/** Null for what is no amount. */
export function semanticAmountText(
  type: string,
  text: string,
  tier: AmountTier = DEFAULT_AMOUNT_TIER,
  context?: AmountMeta | null,
  display?: AmountDisplayOptions | null,
): string | null {
  if (normalizeEntityType(type) !== 'contract_amount') return null;
  return renderAmountByAction(text, tier, context, display).text;
}
