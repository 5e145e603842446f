import sharp, { type Sharp } from 'sharp';
import { expect, test } from 'vitest';
import { withoutPictureMetadata } from './picture-metadata.ts';

const SECRET = 'Zhang Sanfeng';

/** A picture with a white corner, so that a lost turn would show. */
function photograph(): Sharp {
  const picture = sharp({ create: { width: 60, height: 40, channels: 3, background: '#357' } });
  const corner = { create: { width: 9, height: 9, channels: 3 as const, background: 'white' } };
  return picture
    .composite([{ input: corner, left: 0, top: 0 }])
    .withExif({
      IFD0: { Artist: SECRET, Copyright: SECRET, Orientation: '6' },
      IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '30/1 15/1 1234567/100' },
    })
    .withMetadata({ orientation: 6 })
    .withXmp(`<x:xmpmeta xmlns:x="adobe:ns:meta/"><creator>${SECRET}</creator></x:xmpmeta>`);
}

// Only a JPEG is turned by its viewer. The others can have a whole second file behind their end.
const TAIL = `second picture by ${SECRET}`;

test.each([
  ['JPEG', () => photograph().jpeg({ progressive: true }), 6, TAIL],
  ['PNG', () => photograph().png(), undefined, TAIL],
  ['TIFF', () => photograph().tiff(), 6, ''],
])('a %s keeps its pixels and no longer says who took it where', async (_, encode, turn, tail) => {
  const original = await encode().toBuffer();
  expect(original.includes(SECRET)).toBe(true);
  const cleaned = withoutPictureMetadata(Buffer.concat([original, Buffer.from(tail)]));
  expect(cleaned.includes(SECRET)).toBe(false);
  const pixels = (data: Buffer) => sharp(data).raw().toBuffer();
  expect(await pixels(cleaned)).toEqual(await pixels(original));
  const { orientation, exif } = await sharp(cleaned).metadata();
  expect(orientation).toBe(turn);
  expect((exif?.length ?? 0) < 100).toBe(true);
  expect(withoutPictureMetadata(cleaned)).toBe(cleaned);
});

/** The header of a picture of 4 × 4 pixels in 24 bits. */
const BITMAP = Buffer.from(
  `424d66${'0'.repeat(14)}36000000280000000400000004000000010018${'0'.repeat(50)}`,
  'hex',
);

test('other kinds, and files without their end, keep nothing but the picture either', async () => {
  const gif = await photograph().gif().toBuffer();
  const comment = `!\xfe${String.fromCharCode(SECRET.length)}${SECRET}\0;`;
  const bitmap = Buffer.concat([BITMAP, Buffer.alloc(48, 90)]);
  const cases: [string, Buffer][] = [
    ['GIF', Buffer.concat([gif.subarray(0, -1), Buffer.from(comment, 'latin1')])],
    ['WebP', await photograph().webp({ lossless: true }).toBuffer()],
    ['JPEG', (await photograph().jpeg().toBuffer()).subarray(0, -2)],
    ['BMP', Buffer.concat([bitmap, Buffer.from(SECRET)])],
  ];
  for (const [kind, data] of cases) {
    expect(data.includes(SECRET), kind).toBe(true);
    const cleaned = withoutPictureMetadata(data);
    expect(cleaned.includes(SECRET), kind).toBe(false);
    expect(withoutPictureMetadata(cleaned), kind).toBe(cleaned);
    const pixels = (picture: Buffer) => sharp(picture, { failOn: 'none' }).raw().toBuffer();
    if (kind === 'BMP') expect(cleaned).toEqual(bitmap);
    else expect(await pixels(cleaned), kind).toEqual(await pixels(data));
  }
});
