/*
 * Gives partAtCells a single match over a table row and checks which stretches are left once the
 * borders of the cells count. Each row string becomes plain text with the offsets of its cells,
 * and a stub reader reports those entries of a fixed list that occur in the text it gets. Every
 * string that comes back must also be what its position cuts from the row's text.
 */
import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type CellText, partAtCells } from './part-at-cells.ts';

/**
 * The position is that of the first occurrence, so `original` has to occur in `text`; otherwise it
 * would start at -1.
 */
const matchOf = (text: string, type: string, original: string, meta = {}): PIIMatch => {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '', position, confidence: 1, meta };
};

/** What the cells hold when they are read again. */
const HELD: readonly [type: string, text: string, score?: number][] = [
  ['bank_card', '6222027368193036427'],
  ['mobile', '138 0013 8000'],
  ['landline', '0571-88123456'],
  ['name_cn', 'Remote', 0.7],
  ['name_cn', 'Grace Okafor', 0.9],
];

/** | begins the next cell, / another line of the same one. */
test.each<[name: string, row: string, type: string, found: string[], meta?: object]>([
  [
    'an account with a sum beside it',
    '工商银行/6222027368193036427|125000',
    'bank_card',
    ['6222027368193036427'],
  ],
  ['a telephone in groups', '138 0013 8000', 'mobile', ['138 0013 8000']],
  ['an account that wraps', '622202736819/3036427', 'bank_card', ['622202736819 3036427']],
  ['a place of work beside a name', 'Remote|Grace Okafor', 'name_cn', ['Grace Okafor'], { ner: {} }],
  ['an address that no cell shows to be one', 'Yes|14 Kingsmead Lane', 'address', ['14 Kingsmead Lane']],
  ['a university beside what was studied there', '四川大学|计算机科学与技术', 'org_name', ['四川大学']],
  ['a code beside a telephone', 'C-1311|138 0013 8000', 'mobile', ['138 0013 8000', 'C-1311']],
  ['a telephone beside its extension', '分机|0571-88123456|801', 'landline', ['0571-88123456 801']],
  ['a first and a last name', 'Tom|Becker', 'name_cn', ['Tom Becker']],
  ['a name beside a city of one word', 'Peter|Halden|York', 'name_cn', ['Peter Halden York']],
  ['a surname in a cell of its own', '王|小明', 'name_cn', ['王 小明']],
  ['a card in groups', '6217|0092|1051|5111', 'bank_card', ['6217 0092 1051 5111']],
  ['a text of the user', '甲组|乙组', 'other', ['甲组 乙组'], { forceDetected: true }],
])('%s', async (_name, row, type, expected, meta) => {
  // Each mark becomes one blank, so offsets in `row` and in `text` agree.
  const text = row.replace(/[|/]/g, ' ');
  // With -1 the first piece begins at 0, and later ones skip the one blank before them: Tom|Becker
  // gives 0 to 3 and 4 to 10.
  let end = -1;
  const cells = row.split('|').flatMap((lines, column) =>
    lines.split('/').map((line): CellText => {
      const start = end + 1;
      end = start + line.length;
      // Pieces parted by / share `cell`, by which partAtCells joins them again.
      return { cell: String(column), column, start, end };
    }),
  );
  // A leading 工商银行 or 分机 stays outside the match, which in the first case therefore starts at 5.
  const whole = matchOf(text, type, text.replace(/^(?:工商银行|分机) /, ''), meta);
  const found = await partAtCells(text, cells, [whole], async (inCells) =>
    HELD.filter(([, held]) => inCells.includes(held)).map(([type, held, score]) =>
      matchOf(inCells, type, held, score && { ner: { type, score } }),
    ),
  );
  expect(found.map(({ original }) => original)).toEqual(expected);
  for (const { original, position } of found) expect(text.slice(position.start, position.end)).toBe(original);
});
