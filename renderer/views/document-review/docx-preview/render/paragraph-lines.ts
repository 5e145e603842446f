// What the library gets wrong about the lines of a paragraph: how high they are, and where they begin behind a number.
// The values are formulas, since the size of the font is known only where it is used; `../docx-pages.css` uses them.
import { clamp } from '#shared/numbers.ts';
import { attributeOf, childNamed, type Style } from './nodes.ts';

const TWIPS_PER_POINT = 20;
const SINGLE_LINE = 240;
/** Word sets Chinese fonts at least this high, whatever they say of themselves. */
const LEAST_FONT_HEIGHT = 1.3;
const LARGEST_FONT_HEIGHT = 1.6;
const PROBE_SIZE = 100;

export function paragraphLines(properties: Element): Style {
  const own = (name: string, attribute: string) => attributeOf(childNamed(properties, name), attribute);
  const style: Style = {};
  const line = Number(own('spacing', 'line'));
  if (line > 0) style['--docx-line'] = lineHeight(line, own('spacing', 'lineRule'));
  const hanging = Number(own('ind', 'hanging'));
  if (hanging > 0) style['--docx-hanging'] = points(hanging);
  if (/^(?:0|false|off)$/.test(own('snapToGrid', 'val') ?? '')) style['--docx-grid'] = 'initial';
  return style;
}

function lineHeight(line: number, rule = 'auto'): string {
  if (rule === 'auto') return `calc(${line / SINGLE_LINE} * var(--docx-single))`;
  // Word cuts off what is higher; here every line has to be readable.
  return `max(${points(line)}, ${rule === 'atLeast' ? 'var(--docx-single)' : '1em'})`;
}

/** The distance of the lines that most Chinese documents are set on. */
export function lineGrid(section: Element | undefined): Style {
  const grid = section && childNamed(section, 'docGrid');
  const pitch = Number(attributeOf(grid, 'linePitch'));
  const hasLines = /^(?:lines|linesAndChars|snapToChars)$/.test(attributeOf(grid, 'type') ?? '');
  return hasLines && pitch > 0 ? { '--docx-grid': points(pitch) } : {};
}

/** Of the font in which this machine shows Chinese text that asks for these families. */
export function chineseFontHeight(families: string): number {
  const probe = document.createElement('div');
  probe.textContent = '国';
  Object.assign(probe.style, { position: 'absolute', visibility: 'hidden' });
  Object.assign(probe.style, { font: `${PROBE_SIZE}px/normal serif`, fontFamily: families });
  document.body.append(probe);
  const height = probe.offsetHeight / PROBE_SIZE;
  probe.remove();
  return clamp(height, LEAST_FONT_HEIGHT, LARGEST_FONT_HEIGHT);
}

const points = (twips: number): string => `${twips / TWIPS_PER_POINT}pt`;
