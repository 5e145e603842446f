/** An error whose text is for the user and whose code tells the page what to offer. */
export function codedError<Details extends object = object>(
  code: string,
  message: string,
  details?: Details & { cause?: unknown },
): Error & { code: string } & Details {
  return Object.assign(new Error(message), { code, ...details } as { code: string } & Details);
}
