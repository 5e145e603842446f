// Where the system has no dialogs to offer (no display, or no program for them), the page draws its own.
import type { MessageQuestion, PathQuestion } from '#bridge/contract/desktop.ts';
import { onMessage } from './channels.ts';
import { openWindows } from './open-windows.ts';
import type { AppPage, FileFilter, MessageBoxOptions, OpenDialogOptions } from './types.ts';

interface OpenQuestion {
  page: AppPage;
  answer(value: unknown): void;
}

const questions = new Map<number, OpenQuestion>();
let lastId = 0;

onMessage('desktop:answer', (page, id: number, value: unknown) => {
  const question = questions.get(id);
  if (question?.page === page) question.answer(value);
});

/** Answers the index of the pressed button, or the cancel button's when the page goes away. */
export async function askInPage(options: MessageBoxOptions): Promise<number> {
  const { title, message, detail, buttons, defaultId = 0, cancelId = buttons.length - 1 } = options;
  const answer = await ask(options, { title, message, detail, buttons, defaultId, cancelId });
  return typeof answer === 'number' && answer in buttons ? answer : cancelId;
}

/** The user types the path, because a page can't look at the disk; `notice` says why he has to. */
export async function askPathsInPage(options: OpenDialogOptions, notice?: string): Promise<string[]> {
  const { title, defaultPath = '', multiple = false, filters } = options;
  const answer = await ask(options, { title, notice, defaultPath, multiple, endings: endingsOf(filters) });
  const paths = Array.isArray(answer) ? answer : [];
  return paths.filter((path): path is string => typeof path === 'string' && path !== '');
}

function endingsOf(filters: FileFilter[] = []): string {
  const all = filters.flatMap((filter) => filter.extensions).filter((extension) => extension !== '*');
  return [...new Set(all)].map((extension) => `.${extension}`).join(' ');
}

function ask(
  { parent }: { parent?: MessageBoxOptions['parent'] },
  question: Omit<MessageQuestion, 'id'> | Omit<PathQuestion, 'id'>,
): Promise<unknown> {
  const page = (parent ?? openWindows[0])?.page;
  if (!page) return Promise.reject(new Error('There is no window that could show the dialog.'));
  const id = ++lastId;
  return new Promise((resolve) => {
    const answer = (value: unknown) => {
      questions.delete(id);
      stopWaiting();
      resolve(value);
    };
    const stopWaiting = page.onGone(() => answer(undefined));
    questions.set(id, { page, answer });
    page.send('desktop:ask', { id, ...question });
  });
}
