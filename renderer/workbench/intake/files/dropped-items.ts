export type DroppedItems =
  | { kind: 'files'; files: File[] }
  | { kind: 'folder'; folder: File }
  /** A folder beside anything else. */
  | { kind: 'mixed' };

export function carriesFiles(event: DragEvent): boolean {
  return event.dataTransfer?.types.includes('Files') ?? false;
}

/** Must run inside the drop event: the browser empties the transfer as soon as the handler returns. */
export function readDroppedItems(transfer: DataTransfer): DroppedItems {
  const files: File[] = [];
  let hasFolder = false;
  for (const item of transfer.items) {
    const file = item.kind === 'file' ? item.getAsFile() : null;
    if (!file) continue;
    files.push(file);
    hasFolder ||= item.webkitGetAsEntry()?.isDirectory === true;
  }
  if (!hasFolder) return { kind: 'files', files };
  return files.length === 1 ? { kind: 'folder', folder: files[0] } : { kind: 'mixed' };
}
