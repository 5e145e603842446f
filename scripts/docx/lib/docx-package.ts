import { promisify } from 'node:util';
import { type Entry, fromBuffer, type ZipFile } from 'yauzl';
import { ZipFile as ZipWriter } from 'yazl';
import { isCompoundFile } from './compound-file.ts';
import { MaskingError } from './masking-error.ts';
import { parseXml, serializeXml, type XmlDocument } from './xml-tree.ts';

/** One entry of the package. An entry whose tree was changed is written from the tree, any other as it came. */
export interface PackagePart {
  name: string;
  data: Buffer;
  modified: Date;
  isCompressed: boolean;
  tree?: XmlDocument;
  isTreeChanged?: boolean;
}

/** The entries by name, in their order in the file. */
export type DocxPackage = Map<string, PackagePart>;

// What a package may unfold to: far more than any real document, and less than what fills the memory.
const MAX_TOTAL_BYTES = 1024 * 1024 * 1024;
const MAX_XML_BYTES = 160 * 1024 * 1024;
const MAX_ENTRIES = 20_000;

/** Encrypted documents and those of old word processors come as a compound file in place of a package. */
function refuseCompoundFile(data: Buffer): void {
  if (!isCompoundFile(data)) return;
  if (data.includes(Buffer.from('EncryptedPackage', 'utf16le'))) {
    throw new MaskingError('ENCRYPTED', '该 DOCX 文件已加密或受密码保护，请先在 Word 中解除密码后再导入');
  }
  throw new MaskingError('LEGACY_WORD', '文件实际为旧版 .doc 格式，请用 Word 另存为 .docx 后再导入。');
}

function checkSize(entries: readonly Entry[]): void {
  const total = entries.reduce((sum, entry) => sum + entry.uncompressedSize, 0);
  const isTooLarge =
    total > MAX_TOTAL_BYTES ||
    entries.some(
      ({ fileName, uncompressedSize }) => /\.(xml|rels)$/i.test(fileName) && uncompressedSize > MAX_XML_BYTES,
    );
  if (isTooLarge)
    throw new MaskingError('PACKAGE_TOO_LARGE', '该文件解压后体积异常，可能是恶意压缩包，已拒绝处理');
}

function listEntries(archive: ZipFile): Promise<Entry[]> {
  return new Promise((resolve, reject) => {
    const entries: Entry[] = [];
    archive.on('entry', (entry: Entry) => {
      entries.push(entry);
      if (entries.length > MAX_ENTRIES) {
        reject(new MaskingError('PACKAGE_TOO_LARGE', '该文件包含的部件过多，已拒绝处理'));
      } else archive.readEntry();
    });
    archive.on('end', () => resolve(entries));
    archive.on('error', reject);
    archive.readEntry();
  });
}

async function readEntry(archive: ZipFile, entry: Entry): Promise<Buffer> {
  if (entry.isEncrypted()) {
    throw new MaskingError('ENCRYPTED', '该 DOCX 文件已加密或受密码保护，请先在 Word 中解除密码后再导入');
  }
  const stream = await promisify<Entry, NodeJS.ReadableStream>(archive.openReadStream.bind(archive))(entry);
  const chunks: Buffer[] = [];
  // The reader itself stops a stream that gives more than the entry declares.
  for await (const chunk of stream) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks);
}

export async function openPackage(data: Buffer): Promise<DocxPackage> {
  refuseCompoundFile(data);
  try {
    const archive = await promisify<Buffer, { lazyEntries: true; autoClose: false }, ZipFile>(fromBuffer)(
      data,
      {
        lazyEntries: true,
        autoClose: false,
      },
    );
    const entries = await listEntries(archive);
    checkSize(entries);
    const parts: DocxPackage = new Map();
    for (const entry of entries) {
      const { fileName: name, compressionMethod } = entry;
      parts.set(name, {
        name,
        data: name.endsWith('/') ? Buffer.alloc(0) : await readEntry(archive, entry),
        modified: entry.getLastModDate({ forceDosFormat: true }),
        isCompressed: compressionMethod !== 0,
      });
    }
    return parts;
  } catch (error) {
    if (error instanceof MaskingError) throw error;
    const reason = error instanceof Error ? error.message : String(error);
    throw new MaskingError('INVALID_PACKAGE', `该文件不是有效的 DOCX 压缩包，可能已损坏或不完整: ${reason}`);
  }
}

/** The bytes of a part as they will be written. */
function partData(part: PackagePart): Buffer {
  return part.tree && part.isTreeChanged ? serializeXml(part.tree) : part.data;
}

export async function packPackage(parts: DocxPackage): Promise<Buffer> {
  const archive = new ZipWriter();
  for (const part of parts.values()) {
    const options = { mtime: part.modified, forceDosTimestamp: true };
    if (part.name.endsWith('/')) archive.addEmptyDirectory(part.name, options);
    else archive.addBuffer(partData(part), part.name, { ...options, compress: part.isCompressed });
  }
  archive.end();
  const chunks: Buffer[] = [];
  for await (const chunk of archive.outputStream) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks);
}

/** The tree of an XML part, read once. Whoever changes it sets `isTreeChanged`. */
export function treeOf(part: PackagePart): XmlDocument {
  part.tree ??= parseXml(part.data, part.name);
  return part.tree;
}
