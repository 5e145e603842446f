import { app } from '#platform/app.ts';

const TITLE = 'MorvekTavrin';
const LABEL_LENGTH = 5;

/** Tells several development copies apart in the task bar; installed copies have none. */
export function developmentTaskLabel(
  isPackaged = app.isPackaged,
  text = process.env.MORVEK_DEV_TASK_TITLE ?? '',
): string {
  if (isPackaged) return '';
  const plain = text.replace(/[\u0000-\u001f\u007f]/g, ' ').trim();
  return [...plain].slice(0, LABEL_LENGTH).join('');
}

export function windowTitle(label = developmentTaskLabel()): string {
  return label ? `${TITLE} · 开发测试【${label}】` : TITLE;
}

/** Where the build tool serves the page while somebody works on it. */
export function developmentServer(): URL | undefined {
  const address = process.env.MORVEK_DEV_SERVER_URL;
  return !app.isPackaged && address && URL.canParse(address) ? new URL(address) : undefined;
}
