export interface MaskStyle {
  fill: string;
  outline?: { colour: string; width: number };
  /** Of a pseudonym on the mask. */
  text: string;
}

const BLACK: MaskStyle = { fill: '#000000', text: '#ffffff' };
const STYLES: ReadonlyMap<string | undefined, MaskStyle> = new Map([
  ['white', { fill: '#ffffff', outline: { colour: 'rgba(0, 0, 0, 0.8)', width: 0.9 }, text: '#000000' }],
  ['purple', { fill: '#340a5e', text: '#ffffff' }],
  ['lightGray', { fill: '#cbd0d8', text: '#000000' }],
]);

/** Pictures and PDF pages are painted alike; an unknown name is black. */
export function resolveMaskStyle(name?: string): MaskStyle {
  return STYLES.get(name) ?? BLACK;
}
