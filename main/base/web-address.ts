// Where a link to the web leads is on no page, and may say whom it is about: https://oa.example/案件/李晓梅?tel=13812345678

const WEB_ADDRESS = /^(\s*(?:(?:https?|ftps?):[\\/]{2}|(?=www\.)))(?:[^\\/?#]*@)?([^\\/?#]*)/i;
/** Chinese words, a mailbox, a mobile or identity number. What can't be decoded may be a name in an older encoding. */
const TELLING = /\p{Script=Han}|[\w.-]+@[\w-]+\.|(?<!\d)(?:1[3-9]\d{9}|\d{17}[\dx])(?!\d)|%[89a-f][\da-f]/iu;

/** Leaves the site alone of an address that tells more, and never a login. Any other target stays as it is. */
export function withoutTellingPath(address: string): string {
  const [start, scheme, host] = WEB_ADDRESS.exec(address) ?? [];
  if (start === undefined) return address;
  const rest = address.slice(start.length);
  return scheme + host + (TELLING.test(decoded(rest)) ? '/' : rest);
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
