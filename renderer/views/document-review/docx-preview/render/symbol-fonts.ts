// Bullets and the boxes of forms are characters of Windows' own symbol fonts. Elsewhere they would be empty frames.

const SYMBOLS: Readonly<Record<string, Readonly<Record<number, string>>>> = {
  symbol: { 183: '•' },
  wingdings: {
    108: '●',
    110: '■',
    111: '□',
    113: '❑',
    117: '◆',
    118: '❖',
    161: '○',
    167: '▪',
    168: '□',
    216: '➢',
    224: '→',
    251: '✗',
    252: '✓',
    253: '☒',
    254: '☑',
  },
  'wingdings 2': { 80: '✓', 82: '☑', 83: '☒', 151: '●', 163: '□' },
};

/** What has no character of its own stays, for whoever has the font. */
export function withPlainSymbols(text: string, fontFamily: string): string {
  const font = fontFamily.split(',', 1)[0].replace(/["']/g, '').trim().toLowerCase();
  return text.replace(/[\uf020-\uf0ff]/g, (sign) => SYMBOLS[font]?.[sign.charCodeAt(0) & 0xff] ?? sign);
}
