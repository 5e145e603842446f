/** What a component's manifest says about its download. */
export interface DownloadEntry {
  url: string;
  sha256: string;
}

/** Whether the download is published: until then its address ends in ".invalid", or its digest is empty. */
export function isEntryDownloadReady({ url, sha256 }: DownloadEntry): boolean {
  if (!URL.canParse(url) || sha256 === '') return false;
  return !/(?:^|\.)invalid$/i.test(new URL(url).hostname);
}
