// Whether a component is published in a form that can be checked: as one package, or as pinned parts.
import {
  ALLOWED_PIP_HOSTS,
  PINNED_MODEL_FILE_URL_PATTERN,
  PINNED_REQUIREMENT_PATTERN,
} from '../component-sources.ts';
import type { OcrComponentManifestEntry, OcrPinnedFile, OcrPipStep } from '../download-manifest.ts';

/** glmocr_torch.py */
const SCRIPT_NAME = /^[\w-]+\.py$/;
/**
 * Lower case only: a digest written in capitals makes its file count as not pinned.
 */
const SHA256 = /^[0-9a-f]{64}$/;
/** /releases/latest/a.zip */
const MOVING_SEGMENT = /\/(?:latest|newest|current|stable|release-latest|main|master)(?:\/|$)/i;

export type BootstrapEntry = OcrComponentManifestEntry &
  Required<Pick<OcrComponentManifestEntry, 'files' | 'bootstrap'>>;

/** Until the download is published its address ends in ".invalid", or its digest is empty. */
export function isEntryDownloadReady({
  url,
  sha256,
}: Pick<OcrComponentManifestEntry, 'url' | 'sha256'>): boolean {
  if (!URL.canParse(url) || sha256 === '') return false;
  // The dot or the start of the name must come before "invalid", so "files.invalid" and "invalid"
  // are held back while "notinvalid" passes.
  return !/(?:^|\.)invalid$/i.test(new URL(url).hostname);
}

export function isEntryBootstrapReady(entry: OcrComponentManifestEntry): entry is BootstrapEntry {
  const { url, bootstrap, files = [] } = entry;
  if (!bootstrap || !SCRIPT_NAME.test(bootstrap.channelScript) || !isPinnedAddress(url)) return false;
  return hasOnly(bootstrap.pipSteps, isPinnedStep) && hasOnly(files, isPinnedFile);
}

function hasOnly<Item>(items: readonly Item[], isFit: (item: Item) => boolean): boolean {
  // `every` holds for an empty list, so without the length check an entry with no files or no
  // steps would count as ready.
  return items.length > 0 && items.every(isFit);
}

function isPinnedAddress(address: string): boolean {
  // Whole path segments are compared, in any case: "/Latest/a.zip" and "/resolve/main/a" are
  // refused, "/mainline/a" is not.
  return URL.canParse(address) && !MOVING_SEGMENT.test(new URL(address).pathname);
}

function isPinnedStep({ indexUrl, requirements }: OcrPipStep): boolean {
  if (!URL.canParse(indexUrl)) return false;
  // `host` keeps a port that isn't the default one, so an allowed name on another port doesn't
  // match the list.
  const { protocol, host } = new URL(indexUrl);
  return (
    protocol === 'https:' &&
    ALLOWED_PIP_HOSTS.includes(host) &&
    hasOnly(requirements, (requirement) => PINNED_REQUIREMENT_PATTERN.test(requirement))
  );
}

function isPinnedFile({ url, sha256, sizeBytes }: OcrPinnedFile): boolean {
  return (
    PINNED_MODEL_FILE_URL_PATTERN.test(url) &&
    isPinnedAddress(url) &&
    SHA256.test(sha256) &&
    Number.isFinite(sizeBytes) &&
    sizeBytes > 0
  );
}
