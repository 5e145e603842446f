// The colours of a chart come from the theme: without one, LibreOffice draws its bars in none.
const COLOURS = {
  ...{ dk1: '000000', lt1: 'FFFFFF', dk2: '44546A', lt2: 'E7E6E6' },
  ...{ accent1: '4472C4', accent2: 'ED7D31', accent3: 'A5A5A5', accent4: 'FFC000', accent5: '5B9BD5' },
  ...{ accent6: '70AD47', hlink: '0563C1', folHlink: '954F72' },
};

/**
 * The keys become element names, and their order matters: the schema of a theme lists the colours
 * in this fixed sequence.
 */
const colours = Object.entries(COLOURS).map(
  ([name, rgb]) => `<a:${name}><a:srgbClr val="${rgb}"/></a:${name}>`,
);
const fonts = '<a:latin typeface="Calibri"/><a:ea typeface=""/><a:cs typeface=""/>';
/**
 * `phClr` is a placeholder for the colour that the shape using the style brings along. The same
 * fill serves the fill, line and background lists below.
 */
const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
/** Each list of effects needs three entries. */
const three = (entry: string) => entry.repeat(3);

/**
 * A constant, built once when the module loads and written unchanged into each workbook.
 */
export const VALUE_THEME =
  '<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" name="Office"><a:themeElements>' +
  `<a:clrScheme name="Office">${colours.join('')}</a:clrScheme>` +
  `<a:fontScheme name="Office"><a:majorFont>${fonts}</a:majorFont><a:minorFont>${fonts}</a:minorFont></a:fontScheme>` +
  `<a:fmtScheme name="Office"><a:fillStyleLst>${three(fill)}</a:fillStyleLst><a:lnStyleLst>${three(`<a:ln w="6350">${fill}</a:ln>`)}</a:lnStyleLst>` +
  `<a:effectStyleLst>${three('<a:effectStyle><a:effectLst/></a:effectStyle>')}</a:effectStyleLst><a:bgFillStyleLst>${three(fill)}</a:bgFillStyleLst></a:fmtScheme>` +
  '</a:themeElements></a:theme>';
