import { expect, test } from 'vitest';
import { changeInPieces } from './in-pieces.ts';

test('a long text changes as in one piece, whatever stands where its pieces meet', () => {
  const change = (text: string) => text.normalize('NFKC').replace(/\s+/g, ' ');
  for (let shift = 0; shift < 12; shift++) {
    const text = `${'甲'.repeat(shift)}${'か\u3099 \u3000\n①乙𠮷'.repeat(2000)}${'e\u0301 '.repeat(3000)}`;
    expect(changeInPieces(text, change)).toBe(change(text));
  }
});
