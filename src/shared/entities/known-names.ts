// What the documents of one matter know of each other's people and companies.

export interface KnownName {
  type: string;
  text: string;
}

/**
 * "short": another form of a known name, which this text has. "doubtful": a known name that is also a word, as nothing
 * here speaks against; "word": one that can be nothing else here; "mixed": both somebody's name and a word.
 */
export interface NameInText extends KnownName {
  use: 'short' | 'doubtful' | 'word' | 'mixed';
  /** Where in the text the words around it say that nobody is meant. */
  asWord?: number[];
}
