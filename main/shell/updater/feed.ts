// Where new versions come from, and whose word counts for them. Both ship with the installation, so that nobody who
// only answers in the update server's place can hand out a program.
import { createPublicKey, type KeyObject } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { loadYaml } from '#main/base/late-packages.ts';
import { environment } from '#platform/environment.ts';

const CONFIG_FILE = 'app-update.yml';
// Names that belong to nobody, until the maker's own are settled.
const UPDATE_HOST = 'update.tavrin.example';
const PUBLISHER = 'Tavrin';
/** https://update.tavrin.example/main/win/stable, without port, query or anything else */
const FEED_ADDRESS = new RegExp(
  `^https://${UPDATE_HOST.replaceAll('.', '\\.')}/+main/win/(?:stable|pilot)/*$`,
);
const LOCAL_HOSTS = ['localhost', '127.0.0.1'];

export interface UpdateFeed {
  /** Without a slash at its end. */
  address: string;
  /** Checks the signature of every release (Ed25519). */
  publicKey: KeyObject;
}

export interface FeedConfig {
  provider?: unknown;
  url?: unknown;
  publisherName?: unknown;
  /** The key's SPKI form in base64. */
  publicKey?: unknown;
}

/** `resourcesPath` is where an installed copy keeps its files; a run from the sources has none. */
export function readUpdateFeed(resourcesPath: string | undefined): UpdateFeed | undefined {
  if (!resourcesPath) {
    const { MORVEK_UPDATE_DEV_FEED_URL: url, MORVEK_UPDATE_DEV_PUBLIC_KEY: publicKey } = environment;
    return checkFeed({ url: url?.trim(), publicKey }, { allowsLocalHost: true });
  }
  try {
    const config: unknown = loadYaml().parse(readFileSync(join(resourcesPath, CONFIG_FILE), 'utf8'));
    return checkFeed(Object(config), { allowsLocalHost: false });
  } catch {
    return undefined;
  }
}

export function checkFeed(
  { provider = 'generic', url, publisherName, publicKey }: FeedConfig,
  { allowsLocalHost }: { allowsLocalHost: boolean },
): UpdateFeed | undefined {
  if (provider !== 'generic' || typeof url !== 'string' || !URL.canParse(url)) return undefined;
  const isLocal = allowsLocalHost && LOCAL_HOSTS.includes(new URL(url).hostname);
  const isOfficial = FEED_ADDRESS.test(url) && [publisherName].flat().includes(PUBLISHER);
  const key = readPublicKey(publicKey);
  return key && (isLocal || isOfficial) ? { address: url.replace(/\/+$/, ''), publicKey: key } : undefined;
}

function readPublicKey(text: unknown): KeyObject | undefined {
  if (typeof text !== 'string') return undefined;
  try {
    const key = createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' });
    return key.asymmetricKeyType === 'ed25519' ? key : undefined;
  } catch {
    return undefined;
  }
}
