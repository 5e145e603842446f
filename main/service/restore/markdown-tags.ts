// Viewers hand the tags of a Markdown text on to the browser, which fetches what they name and runs what they hold. No
// export holds such tags, so that they came with the returned file, and are shown as text. What is a tag, and where it
// ends, the browser's own rules say: `<img/src=…>` and `<p title=a<img src=…>` are tags like others.
import { type Token, Tokenizer } from 'parse5';

/** "a < b" and "<【A】>" begin none. What an end tag holds does nothing. */
const TAG_START = /<(?=[a-z])/gi;
/** <td>, <br/> */
const BARE_TAG = /<([a-z][a-z\d]*) ?\/?>/iy;
/** One that goes on for longer swallows the text around it. */
const LONGEST = 4096;
const MOST_READ = 1_000_000;
const MOST_READ_TIMES = 8;
const ACTIVE = /(?:^|:)(?:script|style)$/;
const PLAIN_NAMES: ReadonlySet<string> = new Set([
  ...['align', 'valign', 'width', 'height', 'border', 'colspan', 'rowspan', 'cellpadding', 'cellspacing'],
  ...['scope', 'start', 'type', 'open', 'id', 'class', 'lang', 'dir', 'color', 'bgcolor', 'face', 'size'],
  ...['title', 'alt', 'name', 'value', 'summary', 'nowrap'],
]);
/** "x<y且z=1", <https://a.cn/?n=1>: to a browser these are tags too, but with names that mean nothing to it. */
const NO_NAME = /^.$|[^\w:@.*()[\]-]/su;
/** <https://a.cn/page=2/> */
const ADDRESS_TAG = /^[a-z][a-z\d+.-]*:$/;
const RUNS = /^on|^style$|\W/;
const LOADS = /[()\\@]/;
/** The viewer takes them away at the start of each line: "> <img\n> src=…>" */
const QUOTE_MARKS = /(?<=\n)[ \t]*>[ \t>]*/g;
const EMPTY_LINE = /\n[ \t]*\n/;
/** Raw text goes on over empty lines only within these. */
const RAW_TEXT = /<(?:pre|textarea|[!?])/i;

/** Shows as text the tags that load something, run a program or swallow what follows them. */
export function withoutLiveTags(source: string): string {
  const goesOn = RAW_TEXT.test(source);
  // Tags that never end would each be read up to the same place.
  let left = MOST_READ + MOST_READ_TIMES * source.length;
  const read = (text: string): Token.TagToken | undefined => {
    const tag = left > 0 ? readTag(text) : undefined;
    left -= tag?.location?.endOffset ?? text.length;
    return tag;
  };
  return source.replace(TAG_START, (sign, at: number) => (isLive(source, at, goesOn, read) ? '&lt;' : sign));
}

function isLive(source: string, at: number, goesOn: boolean, read: typeof readTag): boolean {
  BARE_TAG.lastIndex = at;
  const [, name] = BARE_TAG.exec(source) ?? [];
  if (name) return ACTIVE.test(name.toLowerCase());
  const text = source.slice(at, at + LONGEST).replace(/\r\n?/g, '\n');
  const tag = read(text);
  const isOnOneLine = tag && !text.slice(0, tag.location!.endOffset).includes('\n');
  if (isOnOneLine || (!tag && goesOn)) return isLiveTag(tag);
  const lineStart = source.slice(Math.max(0, at - LONGEST), at).replace(/^.*[\r\n]/s, '');
  const [block] = (lineStart.includes('>') ? text.replace(QUOTE_MARKS, '') : text).split(EMPTY_LINE, 1);
  // A block ends there, and the tag of the next one ends this one.
  const isWhole = block.length < text.length || text.length < LONGEST;
  return isLiveTag(read(isWhole ? `${block}>` : block)) || (goesOn && isLiveTag(tag));
}

function isLiveTag(tag: Token.TagToken | undefined): boolean {
  return !tag || ACTIVE.test(tag.tagName) || !tag.attrs.every((one) => isPlain(one, tag.tagName));
}

function isPlain({ name, value }: Token.Attribute, tagName: string): boolean {
  if (name === 'style') return !LOADS.test(value);
  return (
    value === '' ||
    PLAIN_NAMES.has(name) ||
    NO_NAME.test(name) ||
    (ADDRESS_TAG.test(tagName) && !RUNS.test(name))
  );
}

/** None where it does not end. */
function readTag(text: string): Token.TagToken | undefined {
  let found: Token.TagToken | undefined;
  const ignore = () => undefined;
  const tokenizer: Tokenizer = new Tokenizer(
    { sourceCodeLocationInfo: true },
    {
      onStartTag(tag) {
        found = tag;
        tokenizer.pause();
      },
      onEndTag: ignore,
      onComment: ignore,
      onDoctype: ignore,
      onEof: ignore,
      onCharacter: ignore,
      onNullCharacter: ignore,
      onWhitespaceCharacter: ignore,
    },
  );
  tokenizer.write(text, true);
  return found;
}
