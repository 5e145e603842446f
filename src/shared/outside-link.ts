/** The only addresses that the application hands to the user's browser or mail program. */
export function isOutsideLink(address: unknown): address is string {
  if (typeof address !== 'string' || !URL.canParse(address)) return false;
  const { protocol, searchParams, username } = new URL(address);
  // Some mail programs attach the file that such a link names.
  if (protocol === 'mailto:') return ![...searchParams.keys()].some((name) => /^attach/i.test(name));
  // https://www.court.gov.cn@a.example leads to a.example, and to a reader looks as if it led to the court.
  return (protocol === 'http:' || protocol === 'https:') && username === '';
}
