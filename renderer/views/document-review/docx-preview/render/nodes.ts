// The few records of the library's parsed document that this layer makes or reads.

interface StoryReference {
  id: string;
  type: string;
}
export interface SectionProperties {
  /** How it begins, such as "continuous" or "nextPage". */
  type?: string;
  headerRefs?: StoryReference[];
  footerRefs?: StoryReference[];
}

export interface ParsedNode {
  type: string;
  children?: ParsedNode[];
  cssStyle?: Record<string, unknown>;
  /** Of a picture: its relationship. */
  src?: string;
  text?: string;
  styleName?: string;
  /** Of a section's last paragraph. */
  sectionProps?: SectionProperties;
}

export type Style = Record<string, string>;

/** On the first element of a sheet that the library began although the page goes on. */
export const FLOWS_ON = '--docx-flows-on';

/** Rides in a record's style, which the library hands to our element factory unread. */
export const DATA_KEY = '$data';

/** A record that becomes a `div` with these data attributes. */
export function box(data: Record<string, string>, style: Style, children: ParsedNode[]): ParsedNode {
  return { type: 'run', cssStyle: { ...style, [DATA_KEY]: data }, children };
}

/** What is cut off at each side, as fractions. */
export type Crop = readonly [left: number, top: number, right: number, bottom: number];
const WHOLE: Crop = [0, 0, 0, 0];

/**
 * The uncropped picture, placed so that what is left of it fills the box around it. Boxes over the picture can then
 * be given in fractions of the stored picture, whatever the crop, the zoom or the rotation.
 */
export function pictureSpace(relationshipId: string, crop: Crop): ParsedNode {
  // A crop that would leave nothing is a fault of the file.
  const isPossible = crop[0] + crop[2] < 1 && crop[1] + crop[3] < 1;
  const [left, top, right, bottom] = isPossible ? crop : WHOLE;
  const width = 1 - left - right;
  const height = 1 - top - bottom;
  const percent = (fraction: number) => `${+(fraction * 100).toFixed(4)}%`;
  const style = {
    position: 'absolute',
    left: percent(-left / width),
    top: percent(-top / height),
    width: percent(1 / width),
    height: percent(1 / height),
  };
  const cssStyle = { display: 'block', width: '100%', height: '100%' };
  return box({ docxImageSpace: 'true' }, style, [{ type: 'image', src: relationshipId, cssStyle }]);
}

export function childNamed(element: Element, name: string): Element | undefined {
  return [...element.children].find(({ localName }) => localName === name);
}

export function attributeOf(element: Element | undefined, name: string): string | undefined {
  return [...(element?.attributes ?? [])].find(({ localName }) => localName === name)?.value;
}
