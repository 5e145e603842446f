// What the styles of a document may change: the look of its text. With a position or a wide edge they could cover the
// passages that the reviewer has to see, and with a font of the application's own the buttons and counts around them.

/** All that a word processor's styles are translated to. */
const LOOK_OF_TEXT = [
  /^(?:--docx|background|border|font|list-style|margin|padding|text-decoration)-/,
  /^counter-(?:increment|reset|set)$/,
  /^(?:color|content|direction|display|hyphens|overflow-wrap|table-layout|vertical-align)$/,
  /^(?:(?:min-|line-)?height|width|text-(?:align|indent|transform))$/,
];
const EDGE = /^(?:padding|border)-.*(?:top|right|bottom|left|start|end|width|outset)$/;
/** 0.5pt, 14pt, medium, but neither 3000px nor 100vw. */
const NARROW = /^(?:[a-z]*|\d{1,2}(?:\.\d+)?(?:pt|px)?)$/;
/** It would be drawn over the text before or after it. */
const PULLED = /^margin-(?:top|bottom|block)/;

export function keepTextLook(rule: CSSStyleRule): void {
  while (rule.cssRules.length > 0) rule.deleteRule(0);
  const { style } = rule;
  for (const property of [...style]) {
    const value = style.getPropertyValue(property);
    const isWide = EDGE.test(property) && !NARROW.test(value);
    const isPulled = PULLED.test(property) && !/^(?:[a-z]*|[\d.]+[a-z]*)$/.test(value);
    if (isWide || isPulled || !LOOK_OF_TEXT.some((look) => look.test(property)))
      style.removeProperty(property);
  }
}

const GENERIC_FAMILIES =
  /^(?:(?:ui-)?(?:sans-serif|serif|monospace|rounded)|system-ui|cursive|fantasy|math|emoji|fangsong|-apple-system|blinkmacsystemfont)$/;

/** The page knows only one font of a name, whichever document brings it. */
export function isFontOfApplication({ style }: CSSFontFaceRule): boolean {
  const page = getComputedStyle(document.documentElement);
  const own = ['--font-text', '--font-code'].flatMap((name) => page.getPropertyValue(name).split(','));
  const family = plainName(style.getPropertyValue('font-family'));
  return GENERIC_FAMILIES.test(family) || own.map(plainName).includes(family);
}

/** As browsers compare them: to them "ſegoe" is "Segoe", too. */
function plainName(family: string): string {
  return family
    .trim()
    .replace(/^(["'])(.*)\1$/s, '$2')
    .replace(/\s+/g, ' ')
    .toUpperCase()
    .toLowerCase();
}
