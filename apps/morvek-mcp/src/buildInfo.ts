// Which build of the adapter this is, for the diagnostics.
import { version } from '../../../package.json';

/** The build puts the digest of the other scripts here; straight from the sources there is none. */
declare const ADAPTER_BUILD_ID: string | undefined;

/** The adapter comes with the application and has its version. */
export const ADAPTER_VERSION: string = version;

export const BUILD_ID: string = typeof ADAPTER_BUILD_ID === 'string' ? ADAPTER_BUILD_ID : 'unknown';
