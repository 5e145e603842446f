// Which style a paragraph, a table or a page follows. The library leaves half of that out.
import type { ParsedNode, SectionProperties, Style } from './nodes.ts';

export interface NamedStyle {
  id: string | null;
  isDefault?: boolean | null;
  basedOn: string | null;
  linked?: string | null;
  /** "p", "table" or "span". */
  target: string | null;
  styles: { target: string; mod?: string; values: Style }[];
  paragraphProps?: { numbering?: object };
}

/**
 * Gives each style what it has from its bases. The library does so in the order of the file, where a base may come last,
 * and lets the look of the linked character style, which nobody sees in Word, win over that of the paragraph style.
 */
export function inheritStyles(styles: readonly NamedStyle[]): NamedStyle[] {
  const styleOfId = new Map(styles.map((style) => [style.id, style]));
  const settled = new Set<NamedStyle>();
  const settle = (style: NamedStyle) => {
    if (settled.has(style)) return;
    const base = style.basedOn ? styleOfId.get(style.basedOn) : undefined;
    style.basedOn = style.linked = null;
    if (base) {
      settle(base);
      inherit(style, base);
    }
    settled.add(style);
  };
  // Of two rules that are equally strong the later one holds.
  for (const style of styles.toSorted((a, b) => Number(!!b.isDefault) - Number(!!a.isDefault))) settle(style);
  return [...settled].sort((a, b) => Number(b.id === null) - Number(a.id === null));
}

function inherit(style: NamedStyle, base: NamedStyle): void {
  const { numbering } = base.paragraphProps ?? {};
  const own = style.paragraphProps?.numbering;
  style.paragraphProps = {
    ...base.paragraphProps,
    ...style.paragraphProps,
    // Often a style names only its level in the list of its base.
    ...(numbering && own && { numbering: { ...numbering, ...own } }),
  };
  for (const part of base.styles) {
    const same = style.styles.find(({ target, mod }) => target === part.target && mod === part.mod);
    if (same) same.values = { ...part.values, ...same.values };
    else style.styles.push({ ...part });
  }
}

/** A paragraph or a table that names no style has the default one. */
export function nameDefaultStyles(root: ParsedNode | undefined, styles: readonly NamedStyle[]): void {
  const defaultOf = (wanted: string) =>
    styles.find(({ isDefault, target }) => isDefault && target === wanted)?.id ?? undefined;
  const names: Record<string, string | undefined> = { paragraph: defaultOf('p'), table: defaultOf('table') };
  const visit = (node: ParsedNode) => {
    node.styleName ??= names[node.type];
    node.children?.forEach(visit);
  };
  if (root) visit(root);
}

/** A section has the headers and footers of the one before it, as far as it names none itself. */
export function inheritHeaders(sections: readonly SectionProperties[]): void {
  for (const [index, section] of sections.entries()) {
    const before = sections[index - 1];
    for (const kind of ['headerRefs', 'footerRefs'] as const) {
      const own = section[kind] ?? [];
      const others = before?.[kind]?.filter(({ type }) => !own.some((reference) => reference.type === type));
      section[kind] = [...own, ...(others ?? [])];
    }
  }
}
