export type Tone = 'info' | 'success' | 'warning' | 'error';

export interface ChoiceOption<Value> {
  value: Value;
  label: string;
  disabled?: boolean;
}

/** What a floating panel hangs on: an element, or a point of the window. */
export type PopoverAnchor = Element | { x: number; y: number };
