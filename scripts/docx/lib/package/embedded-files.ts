import { gunzipSync, gzipSync } from 'node:zlib';
import {
  type CompoundStream,
  isCompoundFile,
  readCompoundStreams,
} from '#main/office/reading/compound-file.ts';
import { pictureFormatOf } from '#main/office/reading/pictures.ts';
import type { LiteralEraser } from '../literals/literal-eraser.ts';
import { logWarning } from '../progress.ts';
import { removeHiddenData } from '../text/hidden-data.ts';
import { openPackage, type PackagePart, type PackageParts, packPackage } from './package-parts.ts';

// Embedded workbooks, old objects, vector pictures. What can be read is cleaned; what can't be read may hold the
// whole unmasked document, so it is emptied: the picture of it on the page stays, only opening it is over.

/** Cleans a package inside the package. Answers whether anything was changed. */
export type PackageCleaner = (parts: PackageParts) => Promise<boolean>;

/** Pictures made of pixels; those made of lines and text are searched like other files. */
export function isPicture({ name, data }: PackagePart): boolean {
  return pictureFormatOf(data) !== undefined || /\.(?:ico|wdp|jxr)$/i.test(name);
}

export function isFontOrMedia(lowerName: string): boolean {
  return /\.(?:odttf|ttf|otf|fntdata|wav|mp3|mp4|m4a|avi|wmv|mov)$/.test(lowerName);
}

const ZIP = Buffer.from('PK\x03\x04', 'latin1');
const GZIP = Buffer.from([0x1f, 0x8b]);
/** Files whose content is packed, so that no text can be searched in them. */
const PACKED = ['PK\x03\x04', '%PDF-', 'Rar!\x1a', '7z\xbc\xaf'].map((start) => Buffer.from(start, 'latin1'));
/** An old object writes the name and path of its file before the file itself. */
const LONGEST_PREFACE = 2048;

function startsWith(data: Buffer, start: Buffer): boolean {
  return data.subarray(0, start.length).equals(start);
}

/** Text that writes its characters as numbers: RTF, mails and saved web pages, HTML and scripts. */
const ESCAPED = /\{\\rtf|Content-Transfer-Encoding:|&#(?:\d{4,6}|x[\da-f]{4,5});|\\u[\da-f]{4}/i;

/** Whether no text can be searched in it. */
function hidesText(data: Buffer): boolean {
  const head = data.subarray(0, LONGEST_PREFACE);
  return PACKED.some((start) => head.includes(start)) || ESCAPED.test(data.toString('latin1'));
}

/** Answers the cleaned bytes, or the very same buffer when there was nothing to clean. */
export async function cleanEmbeddedFile(
  name: string,
  data: Buffer,
  eraser: LiteralEraser,
  cleanPackage: PackageCleaner,
  onEmptied: () => void,
): Promise<Buffer> {
  try {
    if (startsWith(data, ZIP)) {
      const parts = openPackage(data);
      // Whoever made a chart has a name in the workbook behind it.
      const hasHiddenData = removeHiddenData(parts, true).length > 0;
      return (await cleanPackage(parts)) || hasHiddenData ? await packPackage(parts) : data;
    }
    const copy = Buffer.from(data);
    if (isCompoundFile(data))
      return (await cleanCompoundFile(copy, eraser, cleanPackage, onEmptied)) ? copy : data;
    if (startsWith(data, GZIP)) {
      const unpacked = gunzipSync(data, { maxOutputLength: 256 * 1024 * 1024 });
      return eraser.erase(unpacked) ? gzipSync(unpacked) : data;
    }
    if (!hidesText(data)) return eraser.erase(copy) ? copy : data;
    logWarning(`${name} cannot be searched and was emptied`);
  } catch (error) {
    logWarning(`${name} cannot be searched and was emptied: ${error}`);
  }
  onEmptied();
  return Buffer.alloc(0);
}

/** Where nothing was masked, a workbook behind a chart still names who made it. */
export async function withoutHiddenData(data: Buffer): Promise<Buffer> {
  if (!startsWith(data, ZIP)) return data;
  try {
    const parts = openPackage(data);
    return removeHiddenData(parts, false).length > 0 ? await packPackage(parts) : data;
  } catch {
    return data;
  }
}

async function cleanCompoundFile(
  file: Buffer,
  eraser: LiteralEraser,
  cleanPackage: PackageCleaner,
  onEmptied: () => void,
): Promise<boolean> {
  let isChanged = false;
  const streams = readCompoundStreams(file);
  const isEncrypted = streams.some(({ name }) => name === 'EncryptedPackage');
  for (const stream of streams) {
    if (isEncrypted || (await hidesPackedText(stream, cleanPackage))) {
      stream.data.fill(0);
      onEmptied();
    } else if (!eraser.erase(stream.data)) continue;
    stream.write();
    isChanged = true;
  }
  return isChanged;
}

/** A package in a stream can be looked through, but not changed: its length is fixed. */
async function hidesPackedText({ data }: CompoundStream, cleanPackage: PackageCleaner): Promise<boolean> {
  if (!hidesText(data)) return false;
  if (!startsWith(data, ZIP)) return true;
  try {
    return await cleanPackage(openPackage(data));
  } catch {
    return true;
  }
}
