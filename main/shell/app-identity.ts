import { environment } from '#platform/environment.ts';

const TITLE = 'MorvekTavrin';
const LABEL_LENGTH = 5;

/** Tells several development copies apart in the task bar. */
export function developmentTaskLabel(): string {
  const plain = (environment.MORVEK_DEV_TASK_TITLE ?? '').replace(/[\u0000-\u001f\u007f]/g, ' ').trim();
  return [...plain].slice(0, LABEL_LENGTH).join('');
}

export function windowTitle(label = developmentTaskLabel()): string {
  return label ? `${TITLE} · 开发测试【${label}】` : TITLE;
}

/** Where the build tool serves the page while somebody works on it. */
export function developmentServer(): URL | undefined {
  const address = environment.MORVEK_DEV_SERVER_URL;
  return address && URL.canParse(address) ? new URL(address) : undefined;
}
