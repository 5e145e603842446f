import { localName, type XmlListener } from '#main/base/xml/xml-reader.ts';

type Hearing = Required<Pick<XmlListener, 'open' | 'text' | 'close'>>;

/** Two listeners for one sheet: `outside` hears only what stands beside the rows. */
export function besideRows(parser: Hearing, outside: Hearing): Hearing {
  /** The name of the element that holds the rows, as long as it is open. */
  let rowList: string | undefined;
  return {
    open(name, attributes) {
      parser.open(name, attributes);
      if (rowList !== undefined) return;
      outside.open(name, attributes);
      if (localName(name) === 'sheetData') rowList = name;
    },
    text(text) {
      parser.text(text);
      if (rowList === undefined) outside.text(text);
    },
    close(name) {
      parser.close(name);
      if (rowList !== undefined && name !== rowList) return;
      rowList = undefined;
      outside.close(name);
    },
  };
}
