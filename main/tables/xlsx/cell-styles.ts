/*
 * Resolves a parsed style sheet into a lookup from a cell format's index to its number format and
 * CSS. Every format is worked out once, when the lookup is made; a call then only picks from the
 * finished list. A format refers to its font and fill by position, so those lists must keep the
 * file's order.
 */
import type { XmlElement } from '#main/base/xml/xml-tree.ts';
import { clamp } from '#shared/numbers.ts';
import type { CellCss } from '#shared/tables/workbook.ts';
import { child, children, isTrue } from './package-parts.ts';

/** Those that a file names by number alone. From 27 on they are those of a Chinese installation, such as 2024年3月5日. */
const BUILT_IN_FORMATS = Object.fromEntries(
  Object.entries({
    0: [1],
    '0.00': [2],
    '#,##0': [3, 37, 38],
    '#,##0.00': [4, 39, 40],
    '0%': [9],
    '0.00%': [10],
    'yyyy-mm-dd': [14, 15, 16, 17, 27, 28, 29, 30, 31, 36, 50, 51, 52, 53, 54, 57, 58],
    'yyyy-mm-dd hh:mm': [22],
    'hh:mm': [18, 20, 32, 34, 55],
    'hh:mm:ss': [19, 21, 33, 35, 45, 47, 56],
    '[h]:mm:ss': [46],
  }).flatMap(([format, ids]) => ids.map((id) => [id, format])),
);
/** FF1F4E79, 1f4e79 */
const RGB = /^[0-9a-f]{6,8}$/i;

export interface CellStyle {
  numberFormat: string;
  css: CellCss;
}

/** By the index of a cell format. What the style sheet lacks takes the default. */
export function cellStyles(styleSheet: XmlElement | undefined): (styleId: number) => CellStyle {
  // The keys are strings, as the attributes are, so ids are compared without conversion. What the
  // file defines is set afterwards and wins over a built-in format of the same id.
  const formats = new Map(Object.entries(BUILT_IN_FORMATS));
  for (const { attributes } of children(child(styleSheet, 'numFmts'), 'numFmt')) {
    formats.set(attributes.numFmtId, attributes.formatCode);
  }
  const fonts = children(child(styleSheet, 'fonts'), 'font');
  const fills = children(child(styleSheet, 'fills'), 'fill');
  const styleOf = (format?: XmlElement): CellStyle => {
    const { numFmtId = '0', fontId = '0', fillId = '0' } = format?.attributes ?? {};
    return {
      numberFormat: formats.get(numFmtId) ?? 'General',
      css: cssOf(
        fonts[Number(fontId)],
        child(fills[Number(fillId)], 'patternFill'),
        child(format, 'alignment'),
      ),
    };
  };
  const styles = children(child(styleSheet, 'cellXfs'), 'xf').map(styleOf);
  // Without a format all ids are 0, so an unknown index still gets the file's first font and fill.
  const fallback = styleOf();
  // Cells of one format share one object: changing it would change them all.
  return (styleId) => styles[styleId] ?? fallback;
}

function cssOf(font?: XmlElement, pattern?: XmlElement, alignment?: XmlElement): CellCss {
  // A size that is missing, unreadable or 0 counts as 11.
  const css: CellCss = {
    color: colorOf(child(font, 'color')) ?? '#222222',
    fontSize: `${clamp(Number(child(font, 'sz')?.attributes.val) || 11, 9, 32)}pt`,
    whiteSpace: 'pre-wrap',
  };
  if (isOn(child(font, 'b'))) css.fontWeight = '700';
  if (isOn(child(font, 'i'))) css.fontStyle = 'italic';
  if (pattern?.attributes.patternType === 'solid')
    css.backgroundColor = colorOf(child(pattern, 'fgColor')) ?? '#ffffff';
  if (alignment?.attributes.horizontal) css.textAlign = alignment.attributes.horizontal;
  return css;
}

/**
 * Drops leading alpha digits: FF1F4E79 gives #1F4E79. A colour without a fitting rgb gives
 * undefined, and the caller chooses the default.
 */
function colorOf(color: XmlElement | undefined): string | undefined {
  const rgb = color?.attributes.rgb ?? '';
  return RGB.test(rgb) ? `#${rgb.slice(-6)}` : undefined;
}

/**
 * The bare element, without a val, means on; a missing element means off.
 */
function isOn(flag: XmlElement | undefined): boolean {
  return flag !== undefined && isTrue(flag.attributes.val ?? '1');
}
