// Who gets which token. No two groups ever have the same one.

import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import { amountTextOf } from '#renderer/review/model/pseudonyms/build-entries.ts';
import { numberedToken, pseudonymLabelOf } from '#shared/entities/pseudonym-token.ts';
import {
  canonicalKeyOf,
  groupOf,
  isAmountFigure,
  type ProjectPseudonyms,
  setOverride,
  typeOfKey,
} from './project-pseudonyms.ts';

/** Types without a label share one, and the user may have typed a number. */
function nextFreeNumber(
  { tokenHolders, reservedTokens }: ProjectPseudonyms,
  type: string,
  last: number,
): number {
  const isTaken = (token: string) => tokenHolders.has(token) || reservedTokens.has(token);
  let number = last + 1;
  while (isTaken(numberedToken(pseudonymLabelOf(type), number))) number++;
  return number;
}

/** Numbers are never given twice, even when their entity is gone. */
export function nextTypeToken(project: ProjectPseudonyms, type: string): string {
  const { typeCounters, registry } = project;
  const label = pseudonymLabelOf(type);
  const last = Math.max(typeCounters.get(type) ?? 0, registry.maximumSequence(label));
  const number = nextFreeNumber(project, type, last);
  typeCounters.set(type, number);
  const token = numberedToken(label, number);
  registry.reserve(token);
  return token;
}

/** What the next calls of `nextTypeToken` would give, as far as this project knows. */
export function previewTypeTokens(project: ProjectPseudonyms, types: readonly string[]): string[] {
  const counters = new Map(project.typeCounters);
  return types.map((type) => {
    const number = nextFreeNumber(project, type, counters.get(type) ?? 0);
    counters.set(type, number);
    return numberedToken(pseudonymLabelOf(type), number);
  });
}

export function isFreeFor(project: ProjectPseudonyms, key: string, token: string): boolean {
  const canonicalKey = canonicalKeyOf(project, key);
  return project.tokenHolders
    .keysOf(token)
    .every((holder) => canonicalKeyOf(project, holder) === canonicalKey);
}

/** The range that stands for an amount in the semantic tier. */
function amountFigure(project: ProjectPseudonyms, key: string): string | null {
  const type = typeOfKey(key);
  if (type !== 'contract_amount') return null;
  return amountTextOf({ type, text: textOfKey(key) }, { amountDisplay: amountDisplayOf(project.profile()) });
}

/** An inherited token first, then a readable one, then a number. */
function newDefaultToken(project: ProjectPseudonyms, key: string): string {
  const figure = amountFigure(project, key);
  if (figure) return figure;
  const { registry, batchState, typeCounters } = project;
  const type = typeOfKey(key);
  const readable = batchState.assignedTokens.get(key);
  const numbered = () => numberedToken(pseudonymLabelOf(type), (typeCounters.get(type) ?? 0) + 1);
  const token = registry.enabled ? registry.tokenFor(key, readable ?? numbered()) : readable;
  return token && isFreeFor(project, key, token) ? token : nextTypeToken(project, type);
}

/** A range that is left from another profile would be restored as one amount for all that share it. */
export function renewAmountFigure(project: ProjectPseudonyms, key: string): void {
  const canonicalKey = canonicalKeyOf(project, key);
  if (typeOfKey(canonicalKey) !== 'contract_amount' || project.mergeSnapshots.has(canonicalKey)) return;
  const current = project.defaultMapping.get(canonicalKey);
  if (!current) return;
  const figure = amountFigure(project, canonicalKey);
  if (figure ? figure !== current : isAmountFigure(canonicalKey, current))
    project.defaultMapping.delete(canonicalKey);
}

/** Brings the whole group to its token in force, and finds it one when it has none. */
export function refreshTokens(project: ProjectPseudonyms, key: string): void {
  const { defaultMapping, sharedMapping, customMapping, customConsumers, changedKeys } = project;
  const canonicalKey = canonicalKeyOf(project, key);
  const own = defaultMapping.get(canonicalKey) || newDefaultToken(project, canonicalKey);
  const custom = customConsumers.has(canonicalKey) && customMapping.get(canonicalKey);
  for (const each of groupOf(project, canonicalKey)) {
    if (defaultMapping.get(each) === own && sharedMapping.get(each) === (custom || own)) continue;
    defaultMapping.set(each, own);
    sharedMapping.set(each, custom || own);
    changedKeys.add(canonicalKey);
  }
}

export function reserveTokens(
  { reservedTokens, registry }: ProjectPseudonyms,
  tokens: Iterable<string>,
): void {
  for (const token of tokens) {
    reservedTokens.add(token);
    registry.reserve(token);
  }
}

export function replaceDefaultToken(project: ProjectPseudonyms, canonicalKey: string): void {
  const token = nextTypeToken(project, typeOfKey(canonicalKey));
  project.defaultMapping.set(canonicalKey, token);
  project.batchState.assignedTokens.set(canonicalKey, token);
  refreshTokens(project, canonicalKey);
}

/**
 * A token that stands in a document's own text would be restored there too. Whoever was given it before the document
 * came gets another, unless it has left by then: it may have come back with this very document. The same goes for the
 * tokens of an earlier review.
 */
export function yieldToText(project: ProjectPseudonyms, tokens: Iterable<string>): void {
  for (const token of tokens) {
    if (project.reservedTokens.has(token)) continue;
    reserveTokens(project, [token]);
    if (project.registry.enabled) continue;
    for (const holder of project.tokenHolders.keysOf(token)) {
      const canonicalKey = canonicalKeyOf(project, holder);
      if (project.defaultMapping.get(canonicalKey) !== token) continue;
      project.batchState.assignedTokens.delete(canonicalKey);
      project.defaultMapping.set(canonicalKey, nextTypeToken(project, typeOfKey(canonicalKey)));
      refreshTokens(project, canonicalKey);
    }
  }
}

/** After the user gave a group a token: whoever else had it gets another, since the latest choice counts. */
export function claimToken(project: ProjectPseudonyms, owner: string, written: string): void {
  const token = written.trim();
  project.registry.reserve(token);
  const isClaimed = (held?: string) => held?.trim() === token;
  const holders = project.tokenHolders.keysOf(token).map((key) => canonicalKeyOf(project, key));
  for (const other of new Set(holders)) {
    if (other === owner) continue;
    const newToken = () => nextTypeToken(project, typeOfKey(other));
    if (isClaimed(project.customMapping.get(other))) project.customMapping.delete(other);
    if (isClaimed(project.defaultMapping.get(other))) {
      const replacement = newToken();
      project.defaultMapping.set(other, replacement);
      project.batchState.assignedTokens.set(other, replacement);
    }
    for (const [documentId, held] of [...(project.fileOverrides.get(other) ?? [])]) {
      if (isClaimed(held)) setOverride(project, other, documentId, newToken());
    }
    refreshTokens(project, other);
  }
}

/** When nobody uses the user's token any more, it is forgotten. */
export function removeConsumer(
  project: ProjectPseudonyms,
  canonicalKey: string,
  documentId: string,
): boolean {
  const consumers = project.customConsumers.get(canonicalKey);
  if (!consumers?.delete(documentId)) return false;
  if (consumers.size === 0) {
    project.customConsumers.delete(canonicalKey);
    project.customMapping.delete(canonicalKey);
  }
  project.changedKeys.add(canonicalKey);
  refreshTokens(project, canonicalKey);
  return true;
}
