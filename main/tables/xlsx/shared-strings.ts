import { localName, readXmlStream, type XmlAttributes, type XmlListener } from '#main/base/xml/xml-reader.ts';
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import { inUserWords } from './package-parts.ts';
import { xmlEscape } from './xml-escape.ts';

export interface SharedString {
  value: string;
  /** Its length, and that of its XML. */
  weight: number;
}

export interface SharedStringRecord extends SharedString {
  /** Only of a formatted text: see `StoredCell.richXml`. */
  xml: string | undefined;
}

/** The n-th string that is added has index n. */
export interface SharedStringStore {
  add(record: SharedStringRecord): void;
  get(index: number): SharedString | undefined;
}

/** Gathers the content of one `si` or `is` element from what stands inside it. */
export class StringCollector {
  #value = '';
  #xml = '';
  #hasRuns = false;
  #inText = false;
  #inPhonetics = false;

  open(local: string, attributes: XmlAttributes): void {
    if (local === 't') this.#inText = true;
    else if (local === 'rPh') this.#inPhonetics = true;
    else if (local === 'r' && !this.#hasRuns) {
      // Most strings are plain, so the XML is only built from the first run on.
      this.#hasRuns = true;
      if (this.#value) this.#xml = `<t>${xmlEscape(this.#value)}</t>`;
    }
    if (!this.#hasRuns) return;
    this.#xml += `<${local}`;
    for (const name in attributes) {
      if (name !== 'xmlns' && !name.includes(':')) this.#xml += ` ${name}="${xmlEscape(attributes[name])}"`;
    }
    this.#xml += '>';
  }

  text(text: string): void {
    if (!this.#inText) return;
    if (!this.#inPhonetics) this.#value += text;
    if (this.#hasRuns) this.#xml += xmlEscape(text);
  }

  close(local: string): void {
    if (local === 't') this.#inText = false;
    else if (local === 'rPh') this.#inPhonetics = false;
    if (this.#hasRuns) this.#xml += `</${local}>`;
  }

  get record(): SharedStringRecord {
    return {
      value: this.#value,
      weight: this.#value.length + this.#xml.length,
      xml: this.#xml || undefined,
    };
  }
}

/**
 * Reads a part of any size. `countFinished` answers how much the listener has done with: a part that goes on without
 * finishing anything would fill the memory.
 */
export async function readLongPart(
  chunks: AsyncIterable<Uint8Array>,
  listener: XmlListener,
  countFinished: () => number,
): Promise<void> {
  async function* paced() {
    let unfinished = 0;
    for await (const chunk of chunks) {
      const before = countFinished();
      yield chunk;
      unfinished = countFinished() > before ? 0 : unfinished + chunk.length;
      if (unfinished > 2 * TABLE_STREAM_LIMITS.rowBytes) tableLimit('工作簿单行 XML 过大，请拆分后导入');
    }
  }
  try {
    await readXmlStream(paced(), listener, { maxLength: Number.POSITIVE_INFINITY });
  } catch (error) {
    throw inUserWords(error);
  }
}

export async function readSharedStrings(
  chunks: AsyncIterable<Uint8Array>,
  store: SharedStringStore,
): Promise<void> {
  let finished = 0;
  let current: StringCollector | undefined;
  const listener: XmlListener = {
    open(name, attributes) {
      if (current) current.open(localName(name), attributes);
      else if (localName(name) === 'si') current = new StringCollector();
    },
    text: (text) => current?.text(text),
    close(name) {
      if (!current) return;
      if (localName(name) !== 'si') return current.close(localName(name));
      const { record } = current;
      const { cellText } = TABLE_STREAM_LIMITS;
      if (record.value.length > cellText) tableLimit(`共享文本超过 Excel 单元格的 ${cellText} 字符上限`);
      store.add(record);
      finished += 1;
      current = undefined;
    },
  };
  await readLongPart(chunks, listener, () => finished);
}
