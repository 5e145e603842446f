// The flattened page content as the PDF library gives it: one entry per drawing operator.

import { isObject } from '../unknown-values.ts';
import { type PdfMatrix, readTransform6 } from './page-geometry.ts';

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
    const args = argsArray[index];
    yield {
      index,
      name: names.get(fnArray[index]) ?? '',
      args: isArrayLike(args) ? args : NO_ARGUMENTS,
    };
  }
}

function isArrayLike(value: unknown): value is ArrayLike<unknown> {
  return isObject(value) && 'length' in value;
}

/** Matrix operators carry their six numbers either as the argument list or as its one member. */
export function matrixArgument(args: ArrayLike<unknown>): PdfMatrix | null {
  return readTransform6(args.length === 1 ? args[0] : args);
}
