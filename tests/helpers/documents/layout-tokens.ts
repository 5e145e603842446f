// Short ways to write the positioned texts of a page, for tests.
import type { LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';

const SIZE = 10;

/** Ideographs are as wide as they are high, everything else takes half of that. */
function widthOf(text: string): number {
  return Array.from(text, (character) => (character > '\u2e80' ? SIZE : SIZE / 2)).reduce((a, b) => a + b, 0);
}

export function layoutToken(
  text: string,
  x: number,
  y: number,
  fields: Partial<LayoutToken> = {},
): LayoutToken {
  const { pageNumber = 1, source = 'pdf-native' } = fields;
  return {
    id: `${source}-${pageNumber}-${x}-${y}`,
    source,
    pageNumber,
    text,
    bbox: { x, y, width: widthOf(text), height: SIZE },
    confidence: 1,
    ...fields,
  };
}

export interface TableLayout extends Partial<LayoutToken> {
  top?: number;
  rowHeight?: number;
}

/** One token for each text that isn't empty. Figures end where the width of their column ends, 80 after its start. */
export function tableTokens(
  columns: readonly number[],
  rows: readonly (readonly string[])[],
  { top = 100, rowHeight = 20, ...fields }: TableLayout = {},
): LayoutToken[] {
  return rows.flatMap((row, rowIndex) =>
    row.flatMap((text, column) => {
      const isFigure = /^[\d,.%()-]+$/.test(text);
      const x = columns[column] + (isFigure ? 80 - widthOf(text) : 0);
      return text ? [layoutToken(text, x, top + rowIndex * rowHeight, fields)] : [];
    }),
  );
}

/** Gives the tokens their places in the text that they make together, one in each line. */
export function joinTokens(tokens: readonly LayoutToken[]): { tokens: LayoutToken[]; fullText: string } {
  let end = -1;
  const placed = tokens.map((token) => {
    const globalTextStart = end + 1;
    end = globalTextStart + token.text.length;
    return { ...token, globalTextStart, globalTextEnd: end };
  });
  return { tokens: placed, fullText: tokens.map(({ text }) => text).join('\n') };
}
