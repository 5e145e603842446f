// Counts, times and the program's name. Any other property of an Office file may name somebody.

const MECHANICAL = new Set([
  ...['created', 'modified', 'lastPrinted', 'revision', 'language', 'Application', 'AppVersion'],
  ...['Pages', 'Words', 'Characters', 'CharactersWithSpaces', 'Lines', 'Paragraphs', 'TotalTime'],
  ...['DocSecurity', 'ScaleCrop', 'LinksUpToDate', 'SharedDoc', 'HyperlinksChanged'],
]);

export function isMechanicalProperty(name: string, text: string): boolean {
  return MECHANICAL.has(name) && /^[\w\s.:+-]*$/.test(text);
}
