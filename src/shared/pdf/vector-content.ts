// Text can be drawn as outlines. Frames and table rules are straight and upright; anything else may be
// writing and has to be looked at.
import { namedOperators, type PdfOperatorCodes, type PdfOperatorList } from './operator-list.ts';
import { isNumberList } from './page-geometry.ts';

// Codes of the library's path data; curves are 2 and 3.
const MOVE = 0;
const LINE = 1;
const CLOSE = 4;
const TOLERANCE = 0.01;
// A filled rectangle: move, three lines, close.
const MAX_FILLED_COMMANDS = 5;

export function hasFreeFormVectors(operatorList: PdfOperatorList, ops: PdfOperatorCodes): boolean {
  for (const { name, args } of namedOperators(operatorList, ops)) {
    if (name !== 'constructPath') continue;
    const data = (args[1] as ArrayLike<unknown> | undefined)?.[0];
    if (!isNumberList(data) || !isRectilinear(data, args[0] === ops.stroke)) return true;
  }
  return false;
}

function isRectilinear(data: ArrayLike<number>, stroked: boolean): boolean {
  let [x, y, startX, startY] = [0, 0, 0, 0];
  let commands = 0;
  for (let index = 0; index < data.length; commands++) {
    const command = data[index++];
    if (command === MOVE || command === LINE) {
      const nextX = data[index++];
      const nextY = data[index++];
      if (!Number.isFinite(nextX) || !Number.isFinite(nextY)) return false;
      if (command === MOVE) [startX, startY] = [nextX, nextY];
      else if (isSlanted(x, y, nextX, nextY)) return false;
      [x, y] = [nextX, nextY];
    } else if (command === CLOSE) {
      if (isSlanted(x, y, startX, startY)) return false;
      [x, y] = [startX, startY];
    } else {
      return false;
    }
  }
  return stroked || commands <= MAX_FILLED_COMMANDS;
}

function isSlanted(fromX: number, fromY: number, toX: number, toY: number): boolean {
  return Math.abs(toX - fromX) > TOLERANCE && Math.abs(toY - fromY) > TOLERANCE;
}
