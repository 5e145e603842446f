/** 20260731_0905, local time. */
export function compactTimestamp(time = new Date()): string {
  const date = [time.getFullYear(), time.getMonth() + 1, time.getDate()];
  const clock = [time.getHours(), time.getMinutes()];
  return [date, clock].map((parts) => parts.map((part) => String(part).padStart(2, '0')).join('')).join('_');
}
