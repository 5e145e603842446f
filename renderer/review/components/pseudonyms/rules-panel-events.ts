import type { PseudonymEntryPatch } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';

/** The events of both settings panels. */
export interface RulesPanelEvents {
  'update:entry': [key: string, patch: PseudonymEntryPatch];
  'update:type-action': [type: string, action: PseudonymTypeAction];
  'reset-all': [];
  close: [];
  /** The first key becomes the canonical one. */
  'pv-merge': [keys: string[], token: string];
  'pv-batch-delete': [keys: string[]];
  'validation-toast': [toast: { message: string; kind: 'error' }];
}

const EVENT_NAMES: readonly (keyof RulesPanelEvents)[] = [
  'update:entry',
  'update:type-action',
  'reset-all',
  'close',
  'pv-merge',
  'pv-batch-delete',
  'validation-toast',
];

/** Listeners by which a panel passes on the events of its frame as its own. */
export function forwardedEvents(emit: (name: never, ...payload: never) => void) {
  const emitAny = emit as (name: string, ...payload: unknown[]) => void;
  return Object.fromEntries(
    EVENT_NAMES.map((name) => [name, (...payload: unknown[]) => emitAny(name, ...payload)]),
  );
}
