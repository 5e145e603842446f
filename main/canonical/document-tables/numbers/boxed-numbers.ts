// Numbers that a form has a row of cells for.

import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import { hasIdCheckDigit, isIdNumberLayout } from '#main/entities/must-redact/characters.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

const BOXED = /^[\dXx０-９]{1,8}$/;
const FEWEST_BOXES = 7;
/** 6217 | 0033 | 4000, 138 | 0013 | 8000, 330106 | 19920715 | 261X */
const IN_GROUPS = /^(?:4 4(?: 4)+(?: [23])?|3 4 4|6 8 4)$/;
/** 身份证号, 联系电话, 账户: beside any other word, figures in a row of cells are figures. */
const NUMBER_LABEL = /[号码话机证账帐户][:：]?$/;
/** 现金账户 | 1200 | 1350 | 1410: its balances */
const ACCOUNT_NAME = /户[:：]?$/;
const LABEL_LENGTH = 20;

/** Needs no label: its form and its check digit tell. */
const isIdentity = (number: string): boolean => isIdNumberLayout(number) && hasIdCheckDigit(number);

const lengthOf = ({ start, end }: TextSpan): number => end - start;

/** Forms have a box for each digit, or for each group of them: every cell of a row holds one. */
export function findBoxedNumbers(body: string, cells: readonly TextSpan[]): PIIMatch[] {
  const rows: TextSpan[][] = [];
  let row: TextSpan[] = [];
  for (const cell of cells) {
    if (!BOXED.test(body.slice(cell.start, cell.end))) continue;
    const last = row.at(-1);
    const isNext = last && cell.start >= last.end && body.slice(last.end, cell.start).trim() === '';
    if (!isNext || (lengthOf(last) === 1) !== (lengthOf(cell) === 1)) rows.push((row = []));
    row.push(cell);
  }
  return rows.flatMap((boxes) => {
    const [{ start: first }] = boxes;
    const label = body
      .slice(Math.max(0, first - LABEL_LENGTH), first)
      .trimEnd()
      .split('\n')
      .at(-1)!;
    const number = boxes.map(({ start, end }) => body.slice(start, end)).join('');
    const isWhole =
      lengthOf(boxes[0]) === 1
        ? boxes.length >= FEWEST_BOXES
        : IN_GROUPS.test(boxes.map(lengthOf).join(' ')) && !ACCOUNT_NAME.test(label);
    if (!isWhole || !(NUMBER_LABEL.test(label) || isIdentity(number))) return [];
    const before = `${label}：`;
    const boxOf = boxes.flatMap((box) => Array<TextSpan>(lengthOf(box)).fill(box));
    return detectStructuredPiiMatches(before + number).flatMap((match) => {
      const [from, to] = [match.position.start, match.position.end].map((at) => at - before.length);
      if (from < 0) return [];
      const position = { start: boxOf[from].start, end: boxOf[to - 1].end };
      return [{ ...match, original: body.slice(position.start, position.end), position }];
    });
  });
}
