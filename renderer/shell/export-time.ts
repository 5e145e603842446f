/** 2026年3月5日 09:07, by this computer's clock: the restore panel names an export as its result did. */
export function formatExportTime(date: Date): string {
  const clock = [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
  return `${date.getFullYear()}年${date.getMonth() + 1}月${date.getDate()}日 ${clock}`;
}
