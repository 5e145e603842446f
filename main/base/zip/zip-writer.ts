import { Readable } from 'node:stream';
import { ZipFile } from 'yazl';
import { ZipError } from './zip-error.ts';

export interface NewZipEntry {
  /** That of a folder ends in a slash. */
  name: string;
  /** A text is written as UTF-8. */
  data: Uint8Array | string | StreamedData;
  /** Deflated unless this is false. */
  isCompressed?: boolean;
  modified?: Date;
}

export interface StreamedData {
  /** When given, the archive fails if the stream has another length. */
  size?: number;
  /** Called when the writer reaches the entry. */
  open(): AsyncIterable<Uint8Array> | Promise<AsyncIterable<Uint8Array>>;
}

export interface ZipWriteOptions {
  /** Without it, ZIP64 records are written only where a number needs them; word processors dislike them. */
  forceZip64?: boolean;
}

/** The archive as a stream. It fails with the error of an entry's source; destroying it ends the open source. */
export function writeZip(
  entries: Iterable<NewZipEntry>,
  { forceZip64 = false }: ZipWriteOptions = {},
): Readable {
  const archive = new ZipFile();
  const output = archive.outputStream as Readable;
  const fail = (error: Error) => output.destroy(error);
  let openSource: Readable | undefined;
  archive.on('error', fail);
  output.once('close', () => openSource?.destroy());

  async function openData(data: StreamedData): Promise<Readable> {
    const chunks = await data.open();
    openSource = chunks instanceof Readable ? chunks : Readable.from(chunks, { objectMode: false });
    openSource.on('error', fail);
    if (output.destroyed) openSource.destroy();
    return openSource;
  }

  for (const { name, data, isCompressed = true, modified = new Date() } of withUniqueNames(entries)) {
    const dated = { mtime: modified, forceDosTimestamp: true };
    const options = { ...dated, compress: isCompressed, forceZip64Format: forceZip64 };
    if (name.endsWith('/')) archive.addEmptyDirectory(name, dated);
    else if (typeof data === 'string') archive.addBuffer(Buffer.from(data), name, options);
    else if (data instanceof Uint8Array) {
      archive.addBuffer(Buffer.from(data.buffer, data.byteOffset, data.byteLength), name, options);
    } else {
      archive.addReadStreamLazy(name, { ...options, size: data.size }, (deliver) => {
        if (!output.destroyed) openData(data).then((stream) => deliver(null, stream), fail);
      });
    }
  }
  archive.end({ forceZip64Format: forceZip64, comment: '' });
  return output;
}

export async function packZip(entries: Iterable<NewZipEntry>, options?: ZipWriteOptions): Promise<Buffer> {
  return Buffer.concat(await writeZip(entries, options).toArray());
}

/** Tested before the first source is opened. */
function withUniqueNames(entries: Iterable<NewZipEntry>): Iterable<NewZipEntry> {
  const byName = new Map<string, NewZipEntry>();
  for (const entry of entries) {
    if (byName.has(entry.name)) throw new ZipError('ZIP_DUPLICATE_NAME', entry.name);
    byName.set(entry.name, entry);
  }
  return byName.values();
}
