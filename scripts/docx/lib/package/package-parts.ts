import { decodeXml } from '#main/base/xml/xml-reader.ts';
import { parseXml, serializeXml, type XmlDocument } from '#main/base/xml/xml-tree.ts';
import { packZip } from '#main/base/zip/zip-writer.ts';
import { isCompoundFile } from '#main/office/reading/compound-file.ts';
import { openOfficeArchive } from '#main/office/reading/docx-package.ts';
import { type PartSource, usedEntries } from '#main/office/reading/part-roles.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { MaskingError } from '../masking-error.ts';

const ENCRYPTED_TEXT = '该 DOCX 文件已加密或受密码保护，请先在 Word 中解除密码后再导入';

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
export type PackageParts = Map<string, PackagePart>;

/** Encrypted documents and those of old word processors come as a compound file in place of a package. */
function refuseCompoundFile(data: Buffer): void {
  if (!isCompoundFile(data)) return;
  if (data.includes(Buffer.from('EncryptedPackage', 'utf16le'))) {
    throw new MaskingError('ENCRYPTED', ENCRYPTED_TEXT);
  }
  throw new MaskingError('LEGACY_WORD', '文件实际为旧版 .doc 格式，请用 Word 另存为 .docx 后再导入。');
}

/**
 * Of a file that is written anew in any case. What another program has put into it, and nobody can read, is left out;
 * without this it makes the file unreadable.
 */
interface OpeningOptions {
  leavesOutUnused?: boolean;
}

export function openPackage(data: Buffer, { leavesOutUnused = false }: OpeningOptions = {}): PackageParts {
  refuseCompoundFile(data);
  try {
    const archive = openOfficeArchive(data);
    const parts: PackageParts = new Map();
    const faults = new Map<string, unknown>(archive.faults);
    for (const entry of archive.entries.values()) {
      const { name, modified, isCompressed } = entry;
      try {
        const data = name.endsWith('/') ? Buffer.alloc(0) : archive.read(entry);
        const part: PackagePart = { name, data, modified, isCompressed };
        // Every pass follows the relationships, also those of parts that nothing leads to.
        if (leavesOutUnused && /\.rels$/i.test(name)) treeOf(part);
        parts.set(name, part);
      } catch (error) {
        faults.set(name, error);
      }
    }
    if (faults.size > 0) refuseFaults(parts, faults, leavesOutUnused);
    return parts;
  } catch (error) {
    throw error instanceof MaskingError ? error : explainZipError(error);
  }
}

function refuseFaults(
  parts: PackageParts,
  faults: ReadonlyMap<string, unknown>,
  leavesOutUnused: boolean,
): void {
  const isUsed = leavesOutUnused ? usedEntries(partSourceOf(parts)) : () => true;
  for (const [name, fault] of faults) if (isUsed(name)) throw fault;
}

export function partSourceOf(parts: PackageParts): PartSource {
  const readXml = (name: string) => {
    const part = parts.get(name);
    return part && decodeXml(part.data);
  };
  return { names: [...parts.keys()], readXml };
}

function explainZipError(error: unknown): MaskingError {
  switch (codeOf(error)) {
    case 'ZIP_TOO_LARGE':
      return new MaskingError('PACKAGE_TOO_LARGE', '该文件解压后体积异常，可能是恶意压缩包，已拒绝处理');
    case 'ZIP_TOO_MANY_ENTRIES':
      return new MaskingError('PACKAGE_TOO_LARGE', '该文件包含的部件过多，已拒绝处理');
    case 'ZIP_ENCRYPTED':
      return new MaskingError('ENCRYPTED', ENCRYPTED_TEXT);
    default:
      return new MaskingError(
        'INVALID_PACKAGE',
        `该文件不是有效的 DOCX 压缩包，可能已损坏或不完整: ${messageOf(error)}`,
      );
  }
}

/** The bytes of a part as they will be written. */
function partData(part: PackagePart): Buffer {
  return part.tree && part.isTreeChanged ? serializeXml(part.tree) : part.data;
}

export function packPackage(parts: PackageParts): Promise<Buffer> {
  return packZip([...parts.values()].map((part) => ({ ...part, data: partData(part) })));
}

/** The tree of an XML part, read once. Whoever changes it sets `isTreeChanged`. */
export function treeOf(part: PackagePart): XmlDocument {
  try {
    part.tree ??= parseXml(decodeXml(part.data));
    return part.tree;
  } catch (error) {
    throw explainXmlError(error, part.name);
  }
}

function explainXmlError(error: unknown, partName: string): MaskingError {
  switch (codeOf(error)) {
    case 'XML_DOCTYPE':
      return new MaskingError('XML_UNSAFE', `文档包含不安全的外部实体或类型声明，已拒绝处理: ${partName}`);
    case 'XML_TOO_DEEP':
      return new MaskingError('XML_UNSAFE', `文档结构嵌套过深: ${partName}`);
    default:
      return new MaskingError('XML_DAMAGED', `文档内容已损坏，无法读取 ${partName}: ${messageOf(error)}`);
  }
}
