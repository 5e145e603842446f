import type { XmlListener } from '#main/base/xml/xml-reader.ts';

type Hearing = Required<Pick<XmlListener, 'open' | 'text' | 'close'>>;

/** Runs for every element of every cell, so it cuts no prefix off. */
const isRowList = (name: string) => name.endsWith('sheetData');

/** Two listeners for one sheet: `outside` hears only what stands beside the rows. */
export function besideRows(parser: Hearing, outside: Hearing): Hearing {
  let isInRows = false;
  return {
    open(name, attributes) {
      parser.open(name, attributes);
      if (isInRows) return;
      outside.open(name, attributes);
      isInRows = isRowList(name);
    },
    text(text) {
      parser.text(text);
      if (!isInRows) outside.text(text);
    },
    close(name) {
      parser.close(name);
      if (isInRows && !isRowList(name)) return;
      isInRows = false;
      outside.close(name);
    },
  };
}
