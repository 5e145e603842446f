// Dragging a rectangle on a picture.
import { type Ref, watch } from 'vue';
import type { DrawnPictureRegion } from '#renderer/views/document-review/surface-contract.ts';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';
import { type DrawnPicture, placeInPercent } from './picture-layer.ts';

/** In pixels; less is a slip of the hand. */
const LEAST_SIDE = 5;

/** Answers the listeners for the element around the pages. */
export function useRegionDrawing(
  isOn: Readonly<Ref<boolean>>,
  pictureAt: (element: EventTarget | null) => DrawnPicture | undefined,
  onDrawn: (region: DrawnPictureRegion) => void,
) {
  let drawing: { picture: DrawnPicture; from: Point; liveBox: HTMLElement } | undefined;
  /** A seal is drawn around from outside: the press waits for the picture that the pointer comes to. */
  let pressedOutside: PointerEvent | undefined;

  // The offsets of an event count in its target, with every rotation and scale undone.
  const pointOf = ({ offsetX, offsetY }: MouseEvent, { space }: DrawnPicture): Point => [
    clamp(offsetX / space.offsetWidth, 0, 1),
    clamp(offsetY / space.offsetHeight, 0, 1),
  ];
  const between = ([x1, y1]: Point, [x2, y2]: Point): Rect => ({
    x: Math.min(x1, x2),
    y: Math.min(y1, y2),
    width: Math.abs(x2 - x1),
    height: Math.abs(y2 - y1),
  });

  function end(): void {
    drawing?.liveBox.remove();
    drawing = undefined;
    pressedOutside = undefined;
  }
  watch(isOn, end);

  function start(picture: DrawnPicture, from: Point, pointerId: number): void {
    end();
    picture.space.setPointerCapture(pointerId);
    const liveBox = picture.space.appendChild(document.createElement('div'));
    liveBox.className = 'docx-image-draw-box';
    drawing = { picture, liveBox, from };
    placeInPercent(liveBox, between(from, from));
  }

  function startFromOutside({ clientX, clientY, pointerId }: PointerEvent, picture: DrawnPicture): void {
    // Only an event that has reached the picture tells where it lies there.
    const press = new MouseEvent('region-press', { clientX, clientY });
    picture.space.dispatchEvent(press);
    start(picture, pointOf(press, picture), pointerId);
  }

  return {
    pointerdown(event: PointerEvent): void {
      if (!isOn.value || event.button !== 0) return;
      end();
      const picture = pictureAt(event.target);
      if (!picture) pressedOutside = event;
      else if (picture.image.naturalWidth) {
        event.preventDefault();
        start(picture, pointOf(event, picture), event.pointerId);
      }
    },
    pointermove(event: PointerEvent): void {
      const entered = pressedOutside && pictureAt(event.target);
      // The button may have been let go outside the window.
      if (pressedOutside && event.buttons === 0) pressedOutside = undefined;
      else if (pressedOutside && entered?.image.naturalWidth) startFromOutside(pressedOutside, entered);
      if (drawing) placeInPercent(drawing.liveBox, between(drawing.from, pointOf(event, drawing.picture)));
    },
    pointerup(event: PointerEvent): void {
      pressedOutside = undefined;
      if (!drawing) return;
      const { image, space, ...place } = drawing.picture;
      const box = between(drawing.from, pointOf(event, drawing.picture));
      end();
      if (box.width * space.offsetWidth < LEAST_SIDE || box.height * space.offsetHeight < LEAST_SIDE) return;
      const { naturalWidth: imageWidth, naturalHeight: imageHeight } = image;
      const bbox = {
        x: Math.round(box.x * imageWidth),
        y: Math.round(box.y * imageHeight),
        width: Math.max(1, Math.round(box.width * imageWidth)),
        height: Math.max(1, Math.round(box.height * imageHeight)),
      };
      onDrawn({ ...place, imageWidth, imageHeight, bbox, displayRatioBbox: box });
    },
    pointercancel: end,
  };
}
