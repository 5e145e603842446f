let collator: Intl.Collator | undefined;

/** Orders texts as a Chinese list does. Its tables are read at the first use, so that no start waits for them. */
export function comparePinyin(left: string, right: string): number {
  collator ??= new Intl.Collator('zh-CN');
  return collator.compare(left, right);
}
