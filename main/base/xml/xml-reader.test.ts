/*
 * Checks that streamed bytes decode to the same text whatever their encoding, that a strict
 * reading refuses bad input with a code, and that a lenient one carries on.
 */
import { Readable } from 'node:stream';
import iconv from 'iconv-lite';
import { expect, test } from 'vitest';
import { readXml, readXmlStream, type XmlOptions } from './xml-reader.ts';

/**
 * These 200 characters take 400 bytes in GBK and 600 in UTF-8, so the stream passes the 200 bytes
 * after which its decoder is chosen, and later characters arrive split.
 */
const TEXT = '张三'.repeat(100);
const declaring = (encoding: string) => `<?xml version="1.0" encoding="${encoding}"?><a>${TEXT}</a>`;

test.each([
  ['UTF-8', Buffer.from(`\ufeff${declaring('UTF-8')}`)],
  ['UTF-16', Buffer.from(`\ufeff${declaring('UTF-16')}`, 'utf16le')],
  ['UTF-8 that calls itself UTF-16', Buffer.from(declaring('utf-16'))],
  ['GBK', iconv.encode(declaring('GBK'), 'gbk')],
])('reads %s that arrives byte by byte', async (_, bytes) => {
  const pieces: string[] = [];
  await readXmlStream(Readable.from([...bytes].map((byte) => Buffer.of(byte))), {
    text: (text) => pieces.push(text),
  });
  expect(pieces.join('')).toBe(TEXT);
});

// Both limits are exceeded by one: 1501 open tags against 1500, 11 characters against 10. Leniency
// doesn't lift the depth limit.
test.each<[string, string, XmlOptions?]>([
  ['XML_DOCTYPE', '<!DOCTYPE a [<!ENTITY x SYSTEM "file:///etc/passwd">]><a>&x;</a>'],
  ['XML_DAMAGED', '<a><b></a>'],
  ['XML_TOO_DEEP', '<a>'.repeat(1501), { lenient: true }],
  ['XML_TOO_LARGE', '<a>text</a>', { maxLength: 10 }],
])('refuses with %s', (code, xml, options) => {
  expect(() => readXml(xml, {}, options)).toThrow(expect.objectContaining({ code }));
});

test('a lenient reading takes what is there and expands no entity', () => {
  const pieces: string[] = [];
  const xml = '<!DOCTYPE a [<!ENTITY x "secret">]><a>甲&x;</a><b><![CDATA[乙]]>';
  readXml(xml, { text: (text) => pieces.push(text) }, { lenient: true });
  expect(pieces.join('')).toBe('甲&x;乙');
});
