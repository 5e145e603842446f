import { type UnzipFileInfo, unzipSync } from 'fflate';
import { DocxCompatibilityError } from './docx-error.ts';

export interface DocxEntry {
  name: string;
  /** Unpacked, in bytes. */
  size: number;
}

const MIB = 1024 * 1024;
/** A few kilobytes can unpack to gigabytes. The text of the longest documents stays far below this. */
const MAX_XML_BYTES = 128 * MIB;
const MAX_ENTRY_BYTES = 256 * MIB;

/** The parts of one DOCX file, unpacked as they are asked for. */
export class DocxPackage {
  /** In archive order. */
  readonly entries: readonly DocxEntry[];
  readonly #bytes: Uint8Array;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
    const entries: DocxEntry[] = [];
    this.#unpack(({ name, originalSize }) => {
      entries.push({ name, size: originalSize });
      return false;
    });
    const xmlBytes = entries.reduce(
      (sum, { name, size }) => sum + (/\.(?:xml|rels)$/i.test(name) ? size : 0),
      0,
    );
    if (xmlBytes > MAX_XML_BYTES) {
      throw new DocxCompatibilityError(
        'INVALID_PACKAGE',
        '该 DOCX 文件解压后的内容异常庞大，可能是恶意压缩包，已停止读取。请确认文件来源，或用 Word 另存后再导入。',
      );
    }
    this.entries = entries;
  }

  /** The name as it stands in the archive; part names don't tell upper from lower case. */
  find(name: string): string | undefined {
    const wanted = name.toLowerCase();
    return this.entries.find((entry) => entry.name.toLowerCase() === wanted)?.name;
  }

  read(name: string): Uint8Array | undefined {
    return this.#unpack((entry) => entry.name === name && entry.originalSize <= MAX_ENTRY_BYTES)[name];
  }

  readXml(name: string): string | undefined {
    const bytes = this.read(name);
    return bytes && decodeXml(bytes);
  }

  #unpack(filter: (entry: UnzipFileInfo) => boolean): Record<string, Uint8Array> {
    try {
      return unzipSync(this.#bytes, { filter });
    } catch {
      throw new DocxCompatibilityError(
        'INVALID_PACKAGE',
        '该文件不是有效的 DOCX 压缩包，可能已损坏或扩展名不正确。',
      );
    }
  }
}

function decodeXml(bytes: Uint8Array): string {
  const mark = (bytes[0] << 8) | bytes[1];
  const encoding = mark === 0xfffe ? 'utf-16le' : mark === 0xfeff ? 'utf-16be' : 'utf-8';
  return new TextDecoder(encoding).decode(bytes);
}
