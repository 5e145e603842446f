const SMALLEST = 0.000001;
/** From here on a number is written with an exponent, which a PDF doesn't know. */
const EXPONENT_FROM = 1e21;

/** The number as it may be written into a PDF content stream. */
export function pdfSafeNumber(value: number, label = 'pdf-number'): number {
  if (!Number.isFinite(value)) {
    throw new Error(`[pdfSafeNumber] ${label}: 拒绝写入非有限数值（NaN/Infinity）到 PDF 内容流: ${value}`);
  }
  if (Math.abs(value) < SMALLEST) return 0;
  const rounded = Math.round(value * 10_000) / 10_000;
  if (Math.abs(value) >= EXPONENT_FROM) {
    throw new Error(`[pdfSafeNumber] ${label}: 量化后仍含指数记法（PDF 规范不允许）: ${value} -> ${rounded}`);
  }
  return rounded;
}
