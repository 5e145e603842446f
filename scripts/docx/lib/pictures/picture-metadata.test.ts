/*
 * Runs made-up photographs, carrying a name and a place in their metadata, through
 * withoutPictureMetadata and compares what sharp reads before and after. Pixels and turn must
 * survive while the name disappears.
 */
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

// A TIFF gets no tail because its fields are blanked in place and the file is never cut, so text
// behind it would stay.
test.each([
  ['JPEG', () => photograph().jpeg({ progressive: true }), 6, TAIL],
  ['PNG', () => photograph().png(), undefined, TAIL],
  ['TIFF', () => photograph().tiff(), 6, ''],
])('a %s keeps its pixels and no longer says who took it where', async (_, encode, turn, tail) => {
  const original = await encode().toBuffer();
  // Without this, the check after cleaning would also pass if sharp had never written the name.
  expect(original.includes(SECRET)).toBe(true);
  const cleaned = withoutPictureMetadata(Buffer.concat([original, Buffer.from(tail)]));
  expect(cleaned.includes(SECRET)).toBe(false);
  const pixels = (data: Buffer) => sharp(data).raw().toBuffer();
  expect(await pixels(cleaned)).toEqual(await pixels(original));
  const { orientation, exif } = await sharp(cleaned).metadata();
  expect(orientation).toBe(turn);
  // The turn is kept in a rebuilt segment of 36 bytes, so 100 leaves room for it but not for the
  // original fields.
  expect((exif?.length ?? 0) < 100).toBe(true);
  // toBe compares identity: with nothing left to remove, the very same Buffer must come back.
  expect(withoutPictureMetadata(cleaned)).toBe(cleaned);
});

test('a damaged picture is left alone', async () => {
  const jpeg = await photograph().jpeg().toBuffer();
  const cut = jpeg.subarray(0, 300);
  expect(withoutPictureMetadata(cut)).toBe(cut);
});
