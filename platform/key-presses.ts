import type { KeyInput } from './types.ts';

const NAMED_KEYS = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'PageUp', 'PageDown'];
const OTHER_KEYS = ['Backspace', 'Delete', 'Enter', 'Escape', 'Tab', ' '];
const CHARACTERS = [...'abcdefghijklmnopqrstuvwxyz0123456789-=+[],./'];
const FUNCTION_KEYS = Array.from({ length: 12 }, (_, index) => `F${index + 1}`);

/** Every key that a browser gives a meaning of its own, with every combination of modifiers. */
export function everyKeyPress(): KeyInput[] {
  const keys = [...NAMED_KEYS, ...OTHER_KEYS, ...CHARACTERS, ...FUNCTION_KEYS];
  return keys.flatMap((key) =>
    Array.from({ length: 16 }, (_, bits) => ({
      type: 'keyDown' as const,
      key,
      alt: (bits & 1) > 0,
      control: (bits & 2) > 0,
      shift: (bits & 4) > 0,
      meta: (bits & 8) > 0,
    })),
  );
}
