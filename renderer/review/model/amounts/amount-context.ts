// The few characters around an amount decide whether it may be rounded: a limit or the end of a range may not.
import type { PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { textOf } from '#shared/unknown-values.ts';

const CONTEXT_LENGTH = 32;

export type AmountContext = {
  /** A unit that is written apart, as in the head of a column. */
  unit?: string;
  amountFuzzContextBefore: string;
  amountFuzzContextAfter: string;
};

/** An amount context, or the meta of a finding. */
export type AmountMeta = Readonly<
  Pick<
    PIIMatchMeta,
    'unit' | 'amountFuzzContextBefore' | 'amountFuzzContextAfter' | 'contextBefore' | 'contextAfter'
  >
>;

export function amountFuzzContext(meta?: AmountMeta | null): AmountContext {
  const unit = meta?.unit;
  return {
    ...(typeof unit === 'string' && unit.length <= CONTEXT_LENGTH && { unit }),
    amountFuzzContextBefore: textOf(meta?.amountFuzzContextBefore ?? meta?.contextBefore).slice(
      -CONTEXT_LENGTH,
    ),
    amountFuzzContextAfter: textOf(meta?.amountFuzzContextAfter ?? meta?.contextAfter).slice(
      0,
      CONTEXT_LENGTH,
    ),
  };
}

export function withAmountFuzzContext<Meta extends AmountMeta>(
  meta: Meta | null | undefined,
  documentText: string,
  start = -1,
  end = -1,
): Meta {
  const given = meta ?? ({} as Meta);
  if (!(Number.isInteger(start) && start >= 0 && end > start && end <= documentText.length)) return given;
  return {
    ...given,
    amountFuzzContextBefore: documentText.slice(Math.max(0, start - CONTEXT_LENGTH), start),
    amountFuzzContextAfter: documentText.slice(end, end + CONTEXT_LENGTH),
  };
}
