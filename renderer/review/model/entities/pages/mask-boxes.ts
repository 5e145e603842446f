// Boxes on a page of a PDF, and where they stand on the screen.

import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { normalizeRotation } from '#shared/geometry/rotation.ts';

/** One drawn page. Its size is that of the unrotated page, in page units. */
export interface PageView extends Size {
  /** Pixels per page unit. */
  sx: number;
  sy: number;
  rotation: number;
  offsetX: number;
  offsetY: number;
}

/** Clockwise, together with the area that it lies in. */
function rotateRectQuarter({ x, y, width, height }: Rect, area: Size, rotation: number): Rect {
  const toRight = area.width - x - width;
  const toBottom = area.height - y - height;
  switch (normalizeRotation(rotation)) {
    case 90:
      return { x: toBottom, y: x, width: height, height: width };
    case 180:
      return { x: toRight, y: toBottom, width, height };
    case 270:
      return { x: y, y: toRight, width: height, height: width };
    default:
      return { x, y, width, height };
  }
}

export function pageRectToDisplay(rect: Rect, view: PageView): Rect {
  const { sx, sy } = view;
  const scaled = { x: rect.x * sx, y: rect.y * sy, width: rect.width * sx, height: rect.height * sy };
  const turned = rotateRectQuarter(
    scaled,
    { width: view.width * sx, height: view.height * sy },
    view.rotation,
  );
  return { ...turned, x: turned.x + view.offsetX, y: turned.y + view.offsetY };
}

export function displayRectToPage(rect: Rect, view: PageView): Rect {
  const shownPage = pageRectToDisplay({ x: 0, y: 0, width: view.width, height: view.height }, view);
  const onPage = { ...rect, x: rect.x - view.offsetX, y: rect.y - view.offsetY };
  const { x, y, width, height } = rotateRectQuarter(onPage, shownPage, -normalizeRotation(view.rotation));
  return { x: x / view.sx, y: y / view.sy, width: width / view.sx, height: height / view.sy };
}
