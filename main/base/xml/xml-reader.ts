// The one reader of XML. It knows only the five built-in entities, so a file can neither pull in nor blow up content.
import { TextDecoder } from 'node:util';
import { SaxesParser } from 'saxes';
import { CodedError } from '#shared/errors.ts';
import { TextStream } from '../text-stream.ts';

/** Deeper than any document, and shallow enough for recursive walks. */
const MAX_DEPTH = 1500;
const DEFAULT_MAX_LENGTH = 160 * 1024 * 1024;
/** The declaration of the encoding stands within these first bytes. */
const HEAD_BYTES = 200;
/** <?xml version="1.0" encoding="GBK"?> */
const DECLARED_ENCODING = /^<\?xml[^>]{0,100}encoding=["']([\w-]{1,20})["']/;

export class XmlError extends CodedError<'XML_DAMAGED' | 'XML_DOCTYPE' | 'XML_TOO_DEEP' | 'XML_TOO_LARGE'> {
  override readonly name = 'XmlError';
}

/** By name as written, with its prefix. */
export type XmlAttributes = Record<string, string>;

/** Names come as written, with their prefix. What a listener throws ends the reading and passes unchanged. */
export interface XmlListener {
  open?(name: string, attributes: XmlAttributes): void;
  close?(name: string): void;
  /** Also for CDATA; one text may come in several pieces. */
  text?(text: string): void;
  instruction?(target: string, body: string): void;
}

export interface XmlOptions {
  /** Takes what can be read of a fragment or a damaged file, and passes over a document type. */
  lenient?: boolean;
  /** In characters. */
  maxLength?: number;
}

export function readXml(xml: string, listener: XmlListener, options: XmlOptions = {}): void {
  const reader = createReader(listener, options);
  reader.write(xml);
  reader.end();
}

/** For a file too large to hold: the listener hears of each piece as it arrives. */
export async function readXmlStream(
  chunks: AsyncIterable<Uint8Array>,
  listener: XmlListener,
  options: XmlOptions = {},
): Promise<void> {
  const reader = createReader(listener, options);
  let head = Buffer.alloc(0);
  let decoder: TextStream | undefined;
  for await (const chunk of chunks) {
    if (decoder) {
      reader.write(decoder.decode(chunk));
      continue;
    }
    head = Buffer.concat([head, chunk]);
    if (head.length < HEAD_BYTES) continue;
    decoder = new TextStream(decoderFor(head));
    reader.write(decoder.decode(head));
  }
  reader.write(decoder ? decoder.end() : decodeXml(head));
  reader.end();
}

/** By the byte order mark, else by the declaration, else as UTF-8. */
export function decodeXml(bytes: Uint8Array): string {
  return decoderFor(bytes).decode(bytes);
}

/** Producers choose the prefix of a namespace freely. */
export function localName(name: string): string {
  const colon = name.indexOf(':');
  return colon < 0 ? name : name.slice(colon + 1);
}

export function localAttribute(attributes: XmlAttributes, local: string): string | undefined {
  for (const name in attributes) if (localName(name) === local) return attributes[name];
  return undefined;
}

function decoderFor(bytes: Uint8Array): TextDecoder {
  const head = Buffer.from(bytes.subarray(0, HEAD_BYTES)).toString('latin1');
  if (head.startsWith('\xff\xfe')) return new TextDecoder('utf-16le');
  if (head.startsWith('\xfe\xff')) return new TextDecoder('utf-16be');
  const declared = DECLARED_ENCODING.exec(head)?.[1];
  try {
    // A declaration that can be read byte by byte isn't in UTF-16, whatever it says.
    return new TextDecoder(!declared || /^utf-?16/i.test(declared) ? 'utf-8' : declared);
  } catch (cause) {
    throw new XmlError('XML_DAMAGED', `XML 的编码不受支持：${declared}`, { cause });
  }
}

function createReader(
  listener: XmlListener,
  { lenient = false, maxLength = DEFAULT_MAX_LENGTH }: XmlOptions,
) {
  const parser = new SaxesParser({ xmlns: false, fragment: lenient, position: false });
  let depth = 0;
  let length = 0;
  const onText = (text: string) => listener.text?.(text);
  parser.on('error', (cause) => {
    if (!lenient) throw new XmlError('XML_DAMAGED', cause.message, { cause });
  });
  parser.on('doctype', () => {
    // No office program writes one.
    if (!lenient) throw new XmlError('XML_DOCTYPE', 'XML 带有文档类型声明');
  });
  parser.on('opentag', ({ name, attributes }) => {
    if (++depth > MAX_DEPTH) throw new XmlError('XML_TOO_DEEP', 'XML 结构嵌套过深');
    listener.open?.(name, attributes);
  });
  parser.on('closetag', ({ name }) => {
    depth--;
    listener.close?.(name);
  });
  parser.on('text', onText);
  parser.on('cdata', onText);
  parser.on('processinginstruction', ({ target, body }) => listener.instruction?.(target, body));
  return {
    write(xml: string): void {
      length += xml.length;
      if (length > maxLength) throw new XmlError('XML_TOO_LARGE', 'XML 内容过大');
      parser.write(xml);
    },
    end(): void {
      parser.close();
    },
  };
}
