// Shapes, groups, pictures and text boxes in the form of older versions of Word, as boxes of the page.
import { placeOfVml } from '../pictures/floating.ts';
import { attributeOf, box, childNamed, type ParsedNode, pictureSpace, type Style } from './nodes.ts';

/** The coordinates in which a group places its children. */
export interface GroupFrame {
  origin: readonly [number, number];
  extent: readonly [number, number];
}

const SHAPES: ReadonlySet<string> = new Set([
  'shape',
  'rect',
  'roundrect',
  'oval',
  'line',
  'image',
  'polyline',
]);
const CORNER_RADIUS: Readonly<Record<string, string>> = { oval: '50%', roundrect: '8px' };
/** -12.5 */
const PLAIN_NUMBER = /^-?(?:\d+(?:\.\d+)?|\.\d+)$/;
/** 12.5pt */
const LENGTH = /^-?(?:\d+(?:\.\d+)?|\.\d+)(?:pt|px|in|cm|mm|%)$/i;
/** "#4472c4 [3204]" */
const COLOR = /^(?:#[\da-f]{3,6}|[a-z]+)/i;
const OFF = /^(?:f|false)$/;

export function parseVmlPointPair(text = '', fallback: readonly [number, number]): readonly [number, number] {
  const numbers = text
    .trim()
    .split(/[,\s]+/)
    .map(Number);
  return numbers.length === 2 && numbers.every(Number.isFinite) ? [numbers[0], numbers[1]] : fallback;
}

/** "0.25", "25%" and "16384f" are the same. */
export function parseVmlFraction(text = ''): number {
  const value = text.trim().toLowerCase();
  const divisor = value.endsWith('f') ? 65_536 : value.endsWith('%') ? 100 : 1;
  const fraction = Number(divisor === 1 ? value : value.slice(0, -1)) / divisor;
  return Number.isFinite(fraction) ? fraction : 0;
}

/** Only these few properties of a shape's style reach the page. */
export function placeVmlBox(styleText = '', flipAttribute = '', frame?: GroupFrame): Style {
  const given = new Map<string, string>();
  for (const part of styleText.split(';')) {
    const colon = part.indexOf(':');
    if (colon > 0) given.set(part.slice(0, colon).trim().toLowerCase(), part.slice(colon + 1).trim());
  }
  const style: Style = {
    display: 'inline-block',
    verticalAlign: 'top',
    position: frame || given.get('position') === 'absolute' ? 'absolute' : 'relative',
    width: '100%',
    height: '100%',
  };
  for (const [name, axis] of [
    ['width', 0],
    ['height', 1],
    ['left', 0],
    ['top', 1],
    ['margin-left', 0],
    ['margin-top', 1],
  ] as const) {
    const value = given.get(name) ?? '';
    if (LENGTH.test(value)) style[name] = value;
    else if (PLAIN_NUMBER.test(value)) {
      const origin = frame && (name === 'left' || name === 'top') ? frame.origin[axis] : 0;
      style[name] = frame ? `${((Number(value) - origin) / frame.extent[axis]) * 100}%` : `${value}pt`;
    }
  }
  if (/^-?\d+$/.test(given.get('z-index') ?? '')) style.zIndex = given.get('z-index')!;

  const rotation = Number((given.get('rotation') ?? '0').replace(/deg$/i, ''));
  const flips = (given.get('flip') || flipAttribute).toLowerCase().split(/[,\s]+/);
  const [scaleX, scaleY] = ['x', 'y'].map((axis) => (flips.includes(axis) ? -1 : 1));
  const transforms = [
    Number.isFinite(rotation) && rotation !== 0 && `rotate(${rotation}deg)`,
    (scaleX < 0 || scaleY < 0) && `scale(${scaleX}, ${scaleY})`,
  ].filter(Boolean);
  if (transforms.length > 0) style.transform = transforms.join(' ');
  return style;
}

/** Nothing for an element that draws nothing, such as the definition of a shape type. */
export function parseLegacyVmlNode(
  element: Element,
  parseBody: (content: Element) => ParsedNode[],
  frame?: GroupFrame,
): ParsedNode[] {
  const name = element.localName;
  if (name !== 'group' && !SHAPES.has(name)) return [];
  const attribute = (attributeName: string) => attributeOf(element, attributeName);
  const style = placeVmlBox(attribute('style'), attribute('flip'), frame);
  const inLine = (node: (placed: Style) => ParsedNode) => {
    if (frame || style.position !== 'absolute' || !element.querySelector('txbxContent')) return [node(style)];
    // The text around it can't flow as it does in Word, and words that cover each other can't be reviewed.
    const { left: _x, top: _y, 'margin-left': _left, 'margin-top': _top, zIndex: _z, ...rest } = style;
    return [node({ ...rest, position: 'relative', maxWidth: '100%' })];
  };

  if (name === 'group') {
    const own = {
      extent: parseVmlPointPair(attribute('coordsize'), [1000, 1000]),
      origin: parseVmlPointPair(attribute('coordorigin'), [0, 0]),
    };
    if (own.extent.some((size) => size <= 0)) throw new Error('旧式组合图片的坐标尺寸无效');
    const children = [...element.children].flatMap((child) => parseLegacyVmlNode(child, parseBody, own));
    return inLine((placed) => box({ docxVmlGroup: 'true' }, placed, children));
  }

  const textBox = childNamed(element, 'textbox');
  const content = textBox && (childNamed(textBox, 'txbxContent') ?? textBox);
  const text = content ? [box({ docxTextBox: 'true' }, {}, parseBody(content))] : [];
  const picture = childNamed(element, 'imagedata');
  const pictureId = attributeOf(picture, 'id');
  if (pictureId) {
    const cut = (side: string) => parseVmlFraction(attributeOf(picture, `crop${side}`));
    const space = pictureSpace(pictureId, [cut('left'), cut('top'), cut('right'), cut('bottom')]);
    const isFaded = attributeOf(picture, 'gain') || attributeOf(picture, 'blacklevel');
    const look = { ...style, overflow: 'clip', ...(isFaded && { opacity: '0.3' }) };
    const place = style.position === 'absolute' && !frame ? placeOfVml(attribute('style')) : {};
    return [box({ docxVmlImage: 'true', ...place }, look, [space, ...text])];
  }
  if (name === 'line') return [lineBox(element, style, frame)];
  // Without its path, a free shape or WordArt would be a meaningless rectangle.
  if (!content && (name === 'shape' || name === 'polyline')) return [];
  return inLine(({ height, ...placed }) =>
    box(
      { docxVmlShape: 'true' },
      { ...placed, ...paintOf(element), ...(content && !frame ? { minHeight: height } : { height }) },
      text,
    ),
  );
}

function paintOf(shape: Element): Style {
  const attribute = (name: string) => attributeOf(shape, name) ?? '';
  const stroke = childNamed(shape, 'stroke');
  const strokeColor = COLOR.exec(attributeOf(stroke, 'color') ?? attribute('strokecolor'))?.[0] ?? 'black';
  const weight = attributeOf(stroke, 'weight') ?? attribute('strokeweight');
  const isStroked = !OFF.test(attribute('stroked')) && !OFF.test(attributeOf(stroke, 'on') ?? '');
  return {
    border: isStroked ? `${LENGTH.test(weight) ? weight : '1px'} solid ${strokeColor}` : 'none',
    backgroundColor: (!OFF.test(attribute('filled')) && COLOR.exec(attribute('fillcolor'))?.[0]) || '',
    borderRadius: CORNER_RADIUS[shape.localName] ?? '',
  };
}

const POINTS_PER_UNIT: Readonly<Record<string, number>> = { px: 0.75, in: 72, cm: 72 / 2.54, mm: 72 / 25.4 };

/** The rule under a letterhead, mostly. It runs along the longer side of the box that its ends span. */
function lineBox(line: Element, style: Style, frame?: GroupFrame): ParsedNode {
  const [[x1, y1], [x2, y2]] = ['from', 'to'].map((end) => {
    const parts = (attributeOf(line, end) ?? '').split(',');
    return [0, 1].map((axis) => {
      const part = (parts[axis] ?? '').trim();
      return (Number.parseFloat(part) || 0) * (POINTS_PER_UNIT[part.slice(-2)] ?? 1);
    });
  });
  const [width, height] = [Math.abs(x2 - x1), Math.abs(y2 - y1)];
  const [left, top] = frame ? ['left', 'top'] : ['margin-left', 'margin-top'];
  const corner = `${left}:${Math.min(x1, x2)};${top}:${Math.min(y1, y2)}`;
  const placed = placeVmlBox(
    `position:${style.position};${corner};width:${width};height:${height}`,
    '',
    frame,
  );
  return box(
    { docxVmlShape: 'true' },
    { ...placed, [width >= height ? 'borderTop' : 'borderLeft']: paintOf(line).border },
    [],
  );
}
