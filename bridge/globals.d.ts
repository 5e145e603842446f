import type { BridgeObjects } from './bridge-object.ts';

declare global {
  /** Absent when the bridge could not be published; then the page runs without a back end. */
  interface Window extends Partial<BridgeObjects> {}
}
