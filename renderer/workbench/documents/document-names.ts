const EXTENSION = /\.(?:docx?|wps|xlsx|csv|pdf|jpe?g|png|md|markdown)$/i;

export const baseNameOf = (fileName: string): string => fileName.trim().replace(EXTENSION, '');

/** The end of a long name stays, since that is where the files of one matter differ. */
export function shortDocumentName(fileName: string): string {
  const characters = [...baseNameOf(fileName)];
  if (characters.length <= 13) return characters.join('');
  return `${characters.slice(0, 5).join('')}...${characters.slice(-8).join('')}`;
}
