/** 4.40304199001011E+017, 8.6971432E7, 101.0 */
const FLOATING = /^(-?)(\d{1,20})(?:\.(\d{0,20}))?(?:E\+?0*(\d{1,2}))?$/i;
const LARGEST_EXPONENT = 19;

/**
 * Long numbers are saved with an exponent, and many programs write every number so, or with a fraction of zero. No rule
 * would know a phone or an account in that, and a spreadsheet program shows the plain digits.
 */
export function withAllDigits(text: string): string {
  // Most numbers are plain, and a sheet has millions of them.
  const found = /[.E]/i.test(text) && /E|\.0*$/i.test(text) && FLOATING.exec(text);
  if (!found) return text;
  const [, sign, whole, fraction = '', exponent = '0'] = found;
  const decimals = fraction.replace(/0+$/, '');
  if (decimals.length > Number(exponent) || Number(exponent) > LARGEST_EXPONENT) return text;
  const digits = (whole + decimals.padEnd(Number(exponent), '0')).replace(/^0+(?=\d)/, '');
  return digits === '0' ? digits : sign + digits;
}
