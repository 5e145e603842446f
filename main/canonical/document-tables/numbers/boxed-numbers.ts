// Numbers that a form has a row of cells for.

import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import { hasIdCheckDigit, isIdNumberLayout } from '#main/entities/must-redact/characters.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

const BOXED = /^[\dXx０-９]{1,8}$/;
const FEWEST_BOXES = 7;
/** Any other groups may be figures, such as those of three years: 手机 | 1380 | 1350 | 1410 */
const IN_GROUPS =
  /[账帐卡]号码?[:：]? (?!20)\d{4}( \d{4}){2,}( \d{2,3})?$|(?:机号|号码|电话)[:：]? 1[3-9]\d \d{4} \d{4}$| \d{6} \d{8} \d{3}[\dXx]$/;
/** 身份证号, 联系电话, 账户: beside any other word, such as 洗衣机, figures in a row of cells are figures. */
const NUMBER_LABEL = /(?:[号码话证账帐户]|[手话座]机)[:：]?$/;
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
    const groups = boxes.map(({ start, end }) => body.slice(start, end));
    const number = groups.join('');
    const isWhole =
      lengthOf(boxes[0]) === 1 ? boxes.length >= FEWEST_BOXES : IN_GROUPS.test([label, ...groups].join(' '));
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
