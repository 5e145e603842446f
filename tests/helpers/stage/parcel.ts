// The DevTools protocol carries only JSON. Packed as the bridge packs them, bytes and the like arrive whole.
import { ANSWER, pack, unpack } from '#platform/wire-format.ts';

export interface Parcel {
  text: string;
  buffers: number[][];
}

export function toParcel(value: unknown): Parcel {
  const { text, buffers } = pack([ANSWER, 0, value]);
  return { text, buffers: buffers.map((bytes) => [...bytes]) };
}

export function fromParcel<Value>({ text, buffers }: Parcel): Value {
  return unpack({ text, buffers: buffers.map((bytes) => Uint8Array.from(bytes)) })[2] as Value;
}
