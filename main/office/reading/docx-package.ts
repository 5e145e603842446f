import { decodeXml } from '#main/base/xml/xml-reader.ts';
import { type MemoryZip, openZip } from '#main/base/zip/memory-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { withFieldTexts } from '#shared/docx/field-texts.ts';
import { codeOf } from '#shared/errors.ts';
import { DocxCompatibilityError, UNREADABLE_TEXT } from './docx-error.ts';
import { usedEntries } from './part-roles.ts';

const MIB = 1024 * 1024;
/** A few kilobytes can unpack to gigabytes. The text of the longest documents stays far below this. */
const MAX_XML_BYTES = 128 * MIB;
const MAX_ENTRY_BYTES = 256 * MIB;

export const XML_PART = /\.(?:xml|rels)$/i;

export interface OfficeArchive extends MemoryZip {
  /** What other programs have put into the file, and nobody can read. */
  faults: ReadonlyMap<string, ZipError>;
}

/** The archive of an Office file, under the same limits for reading and for masking. Fails with a `ZipError`. */
export function openOfficeArchive(bytes: Uint8Array): OfficeArchive {
  const faults = new Map<string, ZipError>();
  const archive = openZip(bytes, { faults });
  let xmlBytes = 0;
  for (const { name, size } of archive.entries.values()) if (XML_PART.test(name)) xmlBytes += size;
  if (xmlBytes > MAX_XML_BYTES) throw new ZipError('ZIP_TOO_LARGE');
  if (faults.size > 0) {
    const isUsed = usedEntries({
      names: [...archive.entries.keys()],
      readXml(name) {
        const entry = archive.entries.get(name);
        return entry && decodeXml(archive.read(entry));
      },
    });
    for (const [name, fault] of faults) if (isUsed(name)) throw fault;
  }
  return { ...archive, faults };
}

/** The parts of one DOCX file, unpacked as they are asked for. */
export class DocxPackage {
  /** In archive order. */
  readonly entries: readonly ZipEntry[];
  readonly names: readonly string[];
  readonly #archive: MemoryZip;

  constructor(bytes: Uint8Array) {
    this.#archive = explained(() => openOfficeArchive(bytes));
    this.entries = [...this.#archive.entries.values()];
    this.names = [...this.#archive.entries.keys()];
  }

  /** The name as it stands in the archive; part names don't tell upper from lower case. */
  find(name: string): string | undefined {
    const wanted = name.toLowerCase();
    return this.entries.find((entry) => entry.name.toLowerCase() === wanted)?.name;
  }

  read(name: string): Uint8Array | undefined {
    const entry = this.#archive.entries.get(name);
    if (!entry || entry.size > MAX_ENTRY_BYTES) return undefined;
    return explained(() => this.#archive.read(entry));
  }

  readXml(name: string): string | undefined {
    const bytes = this.read(name);
    return bytes && withFieldTexts(decodeXml(bytes));
  }
}

function explained<Result>(unpack: () => Result): Result {
  try {
    return unpack();
  } catch (cause) {
    const message =
      codeOf(cause) === 'ZIP_TOO_LARGE'
        ? '该 DOCX 文件解压后的内容异常庞大，可能是恶意压缩包，已停止读取。请确认文件来源，或用 Word 另存后再导入。'
        : UNREADABLE_TEXT;
    throw new DocxCompatibilityError('INVALID_PACKAGE', message, { cause });
  }
}
