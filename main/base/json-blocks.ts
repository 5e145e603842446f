// The JSON text of a large value, which may be longer than a string can be.
import { isObject } from '#shared/unknown-values.ts';

/** Beyond 64 K characters each text gets memory of its own, which takes several times as long as writing it. */
const BLOCK_CHARACTERS = 32 * 1024;
/** To encode them one by one would take longer. */
const GROUP_ITEMS = 50;

export interface JsonForm {
  /** "\n" for a text on indented lines. */
  lineEnd?: '' | `\n${string}`;
  /** A list of large records, which are taken apart like the value itself. */
  opened?: readonly unknown[];
}

/** In UTF-8. */
export function* jsonBlocks(value: unknown, form?: JsonForm): Generator<Buffer> {
  let text = '';
  for (const piece of jsonPieces(value, form)) {
    text += piece;
    if (text.length < BLOCK_CHARACTERS) continue;
    yield Buffer.from(text);
    text = '';
  }
  if (text) yield Buffer.from(text);
}

export function* jsonPieces(value: unknown, form: JsonForm = {}): Generator<string> {
  if (!isObject(value)) {
    yield JSON.stringify(value) ?? 'null';
    return;
  }
  const isList = Array.isArray(value);
  const members = isList ? [] : Object.entries(value).filter(([, member]) => member !== undefined);
  if (isList && value === form.opened) yield* memberPieces(value.entries(), '[]', form);
  else if (isList) yield* groupPieces(value, (items) => items, '[]', form);
  else if (members.length > GROUP_ITEMS) yield* groupPieces(members, Object.fromEntries, '{}', form);
  else yield* memberPieces(members, '{}', form);
}

function* groupPieces<Item>(
  items: readonly Item[],
  joined: (items: readonly Item[]) => object,
  [start, end]: string,
  { lineEnd = '' }: JsonForm,
): Generator<string> {
  let before = start;
  for (let from = 0; from < items.length; from += GROUP_ITEMS) {
    const text = JSON.stringify(joined(items.slice(from, from + GROUP_ITEMS)), null, lineEnd && 2);
    yield before + (lineEnd ? text.slice(1, -2).replaceAll('\n', lineEnd) : text.slice(1, -1));
    before = ',';
  }
  yield before === start ? start + end : lineEnd + end;
}

function* memberPieces(
  members: Iterable<[string | number, unknown]>,
  [start, end]: string,
  { lineEnd = '', opened }: JsonForm,
): Generator<string> {
  const inner = lineEnd && (`${lineEnd}  ` as const);
  let before = start;
  for (const [name, member] of members) {
    yield before + inner + (typeof name === 'string' ? `${JSON.stringify(name)}:${lineEnd && ' '}` : '');
    yield* jsonPieces(member, { lineEnd: inner, opened });
    before = ',';
  }
  yield before === start ? start + end : lineEnd + end;
}
