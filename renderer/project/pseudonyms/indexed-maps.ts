// Maps that also answer from the side of their values, so that no change has to search the whole project.

import { asPersonKey, givenNameKeysOf } from '#renderer/review/model/pseudonyms/shared-keys.ts';
import { fullNamesFor, shortFormGroupOf } from '#shared/entities/org-alias.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';

/** Which keys have a token. */
export class TokenHolders {
  readonly #places = new Map<string, Map<string, number>>();

  has(token: string): boolean {
    return this.#places.has(token.trim());
  }

  keysOf(token: string): string[] {
    return [...(this.#places.get(token.trim())?.keys() ?? [])];
  }

  /** A key may have the token in several places. */
  count(written: string, key: string, change: 1 | -1): void {
    const token = written.trim();
    const places = this.#places.get(token) ?? new Map<string, number>();
    const left = (places.get(key) ?? 0) + change;
    if (left > 0) this.#places.set(token, places.set(key, left));
    else if (places.delete(key) && places.size === 0) this.#places.delete(token);
  }
}

/** Tokens by key, or those of one key by document. */
export class HeldTokens extends Map<string, string> {
  readonly #holders: TokenHolders;
  readonly #holderOf: (key: string, token: string) => string | null;

  constructor(holders: TokenHolders, holderOf: (key: string, token: string) => string | null = (key) => key) {
    super();
    this.#holders = holders;
    this.#holderOf = holderOf;
  }

  override set(key: string, token: string): this {
    this.#count(key, -1);
    super.set(key, token);
    this.#count(key, 1);
    return this;
  }

  override delete(key: string): boolean {
    this.#count(key, -1);
    return super.delete(key);
  }

  override clear(): void {
    for (const key of this.keys()) this.delete(key);
  }

  #count(key: string, change: 1 | -1): void {
    const token = this.get(key);
    const holder = token?.trim() && this.#holderOf(key, token);
    if (token && holder) this.#holders.count(token, holder, change);
  }
}

/** Remembers which keys have got another token, so that whoever follows them need not compare them all. */
export class FollowedTokens extends Map<string, string> {
  #changed = new Set<string>();

  /** Those since the last call. */
  takeChanged(): Set<string> {
    const changed = this.#changed;
    this.#changed = new Set();
    return changed;
  }

  override set(key: string, token: string): this {
    if (this.get(key) !== token) this.#changed.add(key);
    return super.set(key, token);
  }
}

/** From a merged key to the one that stands for it. */
export class MergedKeys extends Map<string, string> {
  readonly #members = new Map<string, Set<string>>();

  /** In the order in which they were merged. */
  membersOf(canonicalKey: string): string[] {
    return [...(this.#members.get(canonicalKey) ?? [])];
  }

  override set(key: string, canonicalKey: string): this {
    this.delete(key);
    this.#members.set(canonicalKey, (this.#members.get(canonicalKey) ?? new Set()).add(key));
    return super.set(key, canonicalKey);
  }

  override delete(key: string): boolean {
    const canonicalKey = this.get(key);
    const members = this.#members.get(canonicalKey ?? '');
    if (canonicalKey && members?.delete(key) && members.size === 0) this.#members.delete(canonicalKey);
    return super.delete(key);
  }
}

function addTo(groups: Map<string, Set<string>>, name: string, key: string): void {
  groups.set(name, (groups.get(name) ?? new Set()).add(key));
}

function deleteFrom(groups: Map<string, Set<string>>, name: string, key: string): void {
  const keys = groups.get(name);
  if (keys?.delete(key) && keys.size === 0) groups.delete(name);
}

const organisationKey = (name: string) => `org_name:${name}`;
/** Undefined for people and numbers. */
const organisationIn = (key: string) => /^org_name:(.+)/s.exec(key)?.[1];

const onePerSpelling = (keys: Iterable<string>) => [
  ...new Map([...keys].map((key) => [spellingOfKey(key), key])).values(),
];

/** What the keys of a project have, where a short or given name also finds the whole one, and each spelling the others. */
export class KeysByName<Value> extends Map<string, Value> {
  readonly #wholeNames = new Map<string, Set<string>>();
  readonly #organisations = new Map<string, Set<string>>();
  readonly #spellings = new Map<string, Set<string>>();

  otherSpellingsOf(key: string): string[] {
    return [...(this.#spellings.get(spellingOfKey(key)) ?? [])].filter((other) => other !== key);
  }

  /** None while two people or companies of the project can be called so. */
  wholeNameOf(shortNameKey: string): string | undefined {
    const people = this.#peopleOf(shortNameKey);
    const [key, another] = people.length > 0 ? people : this.#companiesOf(shortNameKey);
    return another === undefined ? key : undefined;
  }

  hasSeveralWholeNames(givenNameKey: string): boolean {
    return this.#peopleOf(givenNameKey).length > 1;
  }

  /** By which others call this company. */
  shortNamesOf(fullNameKey: string): string[] {
    const name = organisationIn(fullNameKey);
    if (!name) return [];
    return [...this.#namesLike(name)]
      .filter((other) => fullNamesFor(other, [name]).length > 0)
      .map(organisationKey);
  }

  #namesLike(organisation: string): Iterable<string> {
    return this.#organisations.get(shortFormGroupOf(organisation)) ?? [];
  }

  /** One key for each. */
  #peopleOf(givenNameKey: string): string[] {
    return onePerSpelling(this.#wholeNames.get(spellingOfKey(asPersonKey(givenNameKey))) ?? []);
  }

  #companiesOf(shortNameKey: string): string[] {
    const name = organisationIn(shortNameKey);
    return name ? onePerSpelling(fullNamesFor(name, this.#namesLike(name)).map(organisationKey)) : [];
  }

  override set(key: string, value: Value): this {
    this.#index(key, addTo);
    return super.set(key, value);
  }

  override delete(key: string): boolean {
    this.#index(key, deleteFrom);
    return super.delete(key);
  }

  #index(key: string, change: typeof addTo): void {
    for (const given of givenNameKeysOf(key)) change(this.#wholeNames, given, key);
    const organisation = organisationIn(key);
    if (organisation) change(this.#organisations, shortFormGroupOf(organisation), organisation);
    change(this.#spellings, spellingOfKey(key), key);
  }
}
