// The flattened page content as the PDF library gives it: one entry per drawing operator.

import { isObject } from '../unknown-values.ts';
import { IDENTITY_TRANSFORM, multiplyPdfMatrices, type PdfMatrix, readTransform6 } from './page-geometry.ts';

export interface PdfOperatorList {
  fnArray: ArrayLike<number>;
  argsArray: ArrayLike<unknown>;
}

/** The library's table of operator codes by name. */
export type PdfOperatorCodes = Readonly<Record<string, number>>;

/** The page viewport at scale 1. */
export interface PdfPageViewport {
  width: number;
  height: number;
  /** From PDF user space to the viewport, y growing downwards. */
  transform: ArrayLike<number>;
}

export interface PdfOperator {
  index: number;
  /** Empty for a code that the table does not name. */
  name: string;
  args: ArrayLike<unknown>;
}

const NO_ARGUMENTS: unknown[] = [];

export function* namedOperators(
  { fnArray, argsArray }: PdfOperatorList,
  codes: PdfOperatorCodes,
): Generator<PdfOperator> {
  const names = new Map(Object.entries(codes).map(([name, code]) => [code, name]));
  for (let index = 0; index < fnArray.length; index++) {
    yield { index, name: names.get(fnArray[index]) ?? '', args: argumentsAt(argsArray, index) };
  }
}

function argumentsAt(argsArray: ArrayLike<unknown>, index: number): ArrayLike<unknown> {
  const args = argsArray[index];
  return isArrayLike(args) ? args : NO_ARGUMENTS;
}

function isArrayLike(value: unknown): value is ArrayLike<unknown> {
  return isObject(value) && 'length' in value;
}

/** Matrix operators carry their six numbers either as the argument list or as its one member. */
export function matrixArgument(args: ArrayLike<unknown>): PdfMatrix | null {
  return readTransform6(args.length === 1 ? args[0] : args);
}

export interface PlacedOperator extends PdfOperator {
  matrix: Readonly<PdfMatrix>;
  /** The arguments that have set it, where shapes are filled with one. */
  fillPattern?: ArrayLike<unknown>;
}

/** The operators of some names, each with the matrix that places what it draws. */
export function* placedOperators(
  { fnArray, argsArray }: PdfOperatorList,
  codes: PdfOperatorCodes,
  wanted: readonly string[],
  base: Readonly<PdfMatrix> = IDENTITY_TRANSFORM,
): Generator<PlacedOperator> {
  const names = new Map(wanted.map((name) => [codes[name], name]));
  const { save, restore, transform, paintFormXObjectBegin, paintFormXObjectEnd } = codes;
  const { setFillColorN, setFillRGBColor, setFillTransparent } = codes;
  let matrix = base;
  let fillPattern: ArrayLike<unknown> | undefined;
  const saved: [matrix: Readonly<PdfMatrix>, fillPattern: ArrayLike<unknown> | undefined][] = [];
  const change = (by: PdfMatrix | null) => {
    if (by) matrix = multiplyPdfMatrices(matrix, by);
  };
  // Pages have tens of thousands of operators, most of them for text.
  for (let index = 0; index < fnArray.length; index++) {
    const code = fnArray[index];
    if (code === save || code === paintFormXObjectBegin) saved.push([matrix, fillPattern]);
    if (code === setFillColorN) fillPattern = argumentsAt(argsArray, index);
    else if (code === setFillRGBColor || code === setFillTransparent) fillPattern = undefined;
    if (code === restore || code === paintFormXObjectEnd)
      [matrix, fillPattern] = saved.pop() ?? [matrix, fillPattern];
    else if (code === transform) change(matrixArgument(argumentsAt(argsArray, index)));
    else if (code === paintFormXObjectBegin) change(readTransform6(argumentsAt(argsArray, index)[0]));
    else {
      const name = names.get(code);
      if (name !== undefined) yield { index, name, args: argumentsAt(argsArray, index), matrix, fillPattern };
    }
  }
}
