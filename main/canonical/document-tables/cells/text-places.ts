import { lazily } from '#main/base/lazily.ts';
import { countBefore } from '#shared/count-before.ts';

/** Answers where texts stand in a long text. Each answer costs next to nothing, also when there is no such place. */
export interface TextPlaces {
  /** The first place at or after `from`; −1 when there is none. */
  first(needle: string, from?: number): number;
  /** The last place at or before `upTo`; −1 when there is none. */
  last(needle: string, upTo: number): number;
}

const LONG_PIECE = 4;
const SHORT_PIECE = 2;
const BUCKETS = 1 << 16;

/**
 * A plain search from the current place reads the rest of the document whenever it finds nothing, and for thousands
 * of cells that adds up. So the text is cut into short overlapping pieces once, and a search tries only the places of
 * the needle's rarest piece.
 */
export function indexTextPlaces(text: string): TextPlaces {
  const longPieces = lazily(() => indexPieces(text, LONG_PIECE));
  const shortPieces = lazily(() => indexPieces(text, SHORT_PIECE));

  function candidates(needle: string): { places: Int32Array; offset: number } {
    const { size, placesOf } = needle.length >= LONG_PIECE ? longPieces() : shortPieces();
    let rarest = { places: placesOf(needle, 0), offset: 0 };
    for (let offset = 1; offset + size <= needle.length; offset++) {
      const places = placesOf(needle, offset);
      if (places.length < rarest.places.length) rarest = { places, offset };
    }
    return rarest;
  }

  return {
    first(needle, from = 0) {
      if (needle.length < SHORT_PIECE) return needle ? text.indexOf(needle, from) : -1;
      // Most cells begin where the one before them has ended.
      if (from >= 0 && text.startsWith(needle, from)) return from;
      const { places, offset } = candidates(needle);
      for (let at = countPlacesBefore(places, from + offset); at < places.length; at++) {
        if (text.startsWith(needle, places[at] - offset)) return places[at] - offset;
      }
      return -1;
    },
    last(needle, upTo) {
      if (needle.length < SHORT_PIECE) return needle ? text.lastIndexOf(needle, upTo) : -1;
      const { places, offset } = candidates(needle);
      for (let at = countPlacesBefore(places, upTo + offset + 1) - 1; at >= 0; at--) {
        const start = places[at] - offset;
        if (start >= 0 && text.startsWith(needle, start)) return start;
      }
      return -1;
    },
  };
}

interface PieceIndex {
  size: number;
  /** Every place of a piece in ascending order, among them some of other pieces. */
  placesOf(needle: string, offset: number): Int32Array;
}

function indexPieces(text: string, size: number): PieceIndex {
  const bucketOf = (source: string, at: number) => {
    let hash = 0;
    for (let index = at; index < at + size; index++)
      hash = Math.imul(hash, 31_337) + source.charCodeAt(index);
    return (hash ^ (hash >>> 16)) & (BUCKETS - 1);
  };
  const count = Math.max(0, text.length - size + 1);
  const ends = new Int32Array(BUCKETS + 1);
  for (let at = 0; at < count; at++) ends[bucketOf(text, at) + 1]++;
  for (let bucket = 0; bucket < BUCKETS; bucket++) ends[bucket + 1] += ends[bucket];
  const starts = ends.slice();
  const places = new Int32Array(count);
  for (let at = 0; at < count; at++) places[starts[bucketOf(text, at)]++] = at;
  return {
    size,
    placesOf(needle, offset) {
      const bucket = bucketOf(needle, offset);
      return places.subarray(ends[bucket], ends[bucket + 1]);
    },
  };
}

function countPlacesBefore(places: Int32Array, place: number): number {
  return countBefore(places, place, (item) => item);
}
