// Where a floating picture stands: the place is given from the page, its margins, the column or a paragraph, while the
// browser can only start from where the picture is anchored in the text. A seal belongs on the words that it was put on.
import { attributeOf, childNamed } from '../render/nodes.ts';

/** From what each axis counts, and what aligns with it instead of a distance: "column - paragraph center". */
const PLACE_KEY = 'docxPlace';
const NONE = '-';

export function placeOfAnchor(anchor: Element): Record<string, string> {
  const parts = ['positionH', 'positionV'].flatMap((name) => {
    const position = childNamed(anchor, name);
    const align = position && childNamed(position, 'align')?.textContent;
    return [attributeOf(position, 'relativeFrom'), align];
  });
  return placeOf(parts);
}

/** Of an older picture, which mostly is a watermark. */
export function placeOfVml(style = ''): Record<string, string> {
  const property = (name: string) => new RegExp(`mso-position-${name}:([a-z-]+)`).exec(style)?.[1];
  const parts = ['horizontal', 'vertical'].flatMap((axis) => [
    property(`${axis}-relative`)?.replace('text', axis === 'vertical' ? 'paragraph' : 'column'),
    property(axis)?.replace('absolute', ''),
  ]);
  return parts.some((part) => part) ? placeOf(parts) : {};
}

const placeOf = (parts: readonly (string | null | undefined)[]) => ({
  [PLACE_KEY]: parts.map((part) => part?.trim() || NONE).join(' '),
});

const ALIGNED: Readonly<Record<string, number>> = { left: 0, top: 0, center: 0.5, right: 1, bottom: 1 };

/** Reads the layout once for all pictures. */
export function placeFloatingPictures(wrapper: HTMLElement): void {
  const moves = [...wrapper.querySelectorAll<HTMLElement>('[data-docx-place]')].map((box) => {
    const [fromX, alignX, fromY, alignY] = box.dataset[PLACE_KEY]!.split(' ');
    const own = (box.querySelector('[data-docx-image-space]') ?? box).getBoundingClientRect();
    const { left, top, marginLeft, marginTop } = getComputedStyle(box);
    const page = box.closest('section')!;
    const scale = page.getBoundingClientRect().width / page.offsetWidth;
    const [x, y] = (
      [
        ['left', 'width', fromX, alignX, [left, marginLeft]],
        ['top', 'height', fromY, alignY, [top, marginTop]],
      ] as const
    ).map(([edge, size, from, align, distances]) => {
      const origin = originOf(box, from, edge, scale);
      if (!origin) return 0;
      const distance = distances.reduce((sum, length) => sum + (Number.parseFloat(length) || 0), 0) * scale;
      const room = (origin[size] - own[size]) * (ALIGNED[align] ?? 0);
      return (origin[edge] + (align in ALIGNED ? room : distance) - own[edge]) / scale;
    });
    return { box, x, y };
  });
  for (const { box, x, y } of moves) box.style.translate = `${x}px ${y}px`;
}

/** Nothing where the browser starts from the right place, or from a better one. */
function originOf(box: Element, from: string, edge: 'left' | 'top', scale: number): DOMRect | undefined {
  if (from === 'paragraph') return box.closest('p')?.getBoundingClientRect();
  // One page here can hold the text of several; only a header is sure to stand on its own.
  if (edge === 'top' && !box.closest('header, footer')) return undefined;
  if (from === 'page') return box.closest('section')!.getBoundingClientRect();
  if (from !== 'column' && from !== 'margin') return undefined;
  const frame = (from === 'column' && box.closest('td')) || box.closest('section')!;
  const { x, y, width, height } = frame.getBoundingClientRect();
  const { paddingLeft, paddingTop, paddingRight, paddingBottom } = getComputedStyle(frame);
  const [left, top, right, bottom] = [paddingLeft, paddingTop, paddingRight, paddingBottom].map(
    (length) => Number.parseFloat(length) * scale,
  );
  return new DOMRect(x + left, y + top, width - left - right, height - top - bottom);
}
