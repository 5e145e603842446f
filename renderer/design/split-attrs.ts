import { useAttrs } from 'vue';

/** For a control inside its label: class, style and tooltip go to the label, everything else to the control. */
export function useSplitAttrs() {
  const attrs = useAttrs();
  const pick = (isForLabel: boolean) =>
    Object.fromEntries(
      Object.entries(attrs).filter(([name]) => ['class', 'style', 'title'].includes(name) === isForLabel),
    );
  return { labelAttrs: () => pick(true), controlAttrs: () => pick(false) };
}
