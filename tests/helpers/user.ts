// Somebody at the window, with mouse and keyboard, who knows the screens only by their words.
import type { ElementHandle } from 'puppeteer-core';
import { expect } from 'vitest';
import type { TestApp } from '#tests/app.ts';
import { dropOnPage } from './page-calls.ts';

const PATIENCE = { timeout: 45_000 };

export type User = ReturnType<typeof userOf>;

export function userOf({ page }: TestApp) {
  const screenText = () => page.evaluate(() => document.body.innerText);
  const sees = (text: string) => expect.poll(screenText, PATIENCE).toContain(text);
  const noLongerSees = (text: string) => expect.poll(screenText, PATIENCE).not.toContain(text);

  /** An enabled control with this text or name, in the topmost dialog or menu when there is one. */
  async function control(name: string): Promise<ElementHandle> {
    const found = await page
      .waitForFunction(
        (wanted) => {
          const layers = [...document.querySelectorAll('[aria-modal=true], [role=menu]')];
          const controls = [
            ...(layers.at(-1) ?? document).querySelectorAll<HTMLElement>('button:enabled, label, summary'),
          ].filter((element) => element.checkVisibility());
          return (
            controls.find((element) => element.innerText.trim() === wanted || element.ariaLabel === wanted) ??
            controls.find((element) => element.innerText.includes(wanted))
          );
        },
        { ...PATIENCE, polling: 50 },
        name,
      )
      .catch(async (error) => {
        throw new Error(`No control "${name}" on this screen:\n${(await screenText()).slice(-800)}`, {
          cause: error,
        });
      });
    return found as ElementHandle;
  }

  async function presses(name: string, count = 1): Promise<void> {
    await (await control(name)).asLocator().click({ count });
  }

  /** One document, from the home screen to the point at which it can be edited. */
  async function reviews(path: string): Promise<void> {
    await sees('文档脱敏');
    await dropOnPage(page, path);
    await presses('开始审查');
    await presses('进入精细审查');
    await waitsForReview();
  }

  /** Answers what the application has to say on the way. */
  async function waitsForReview(): Promise<void> {
    await expect
      .poll(async () => {
        const dialog = (await page.$$('[aria-modal=true]')).at(-1);
        const said = (await dialog?.evaluate((element) => element.textContent)) ?? '';
        const answer = ['好的，继续', '知道了', '暂不识别'].find((text) => said.includes(text));
        if (answer) await presses(answer);
        return !dialog && (await page.$('[aria-label=文档审查工具栏]')) !== null;
      }, PATIENCE)
      .toBe(true);
  }

  /** The characters under each mark of the document, in its order. */
  const marks = () =>
    page.$$eval('.highlight[data-id]', (elements) => {
      const texts = new Map<string, string>();
      for (const element of elements) {
        const id = element.getAttribute('data-id') ?? '';
        if (!element.closest('[data-cloned-hf]')) texts.set(id, (texts.get(id) ?? '') + element.textContent);
      }
      return [...texts.values()];
    });

  async function rightClicksMark(text: string): Promise<void> {
    await page.locator(`.highlight::-p-text(${text})`).click({ button: 'right' });
  }

  async function setsPassword(password: string): Promise<void> {
    await sees('设置Tavrin加密密码');
    await page.waitForSelector('input[type=password]:focus');
    await page.keyboard.type(password);
    await (await page.$$('input[type=password]'))[1].type(`${password}\n`);
  }

  async function entersPassword(password: string): Promise<void> {
    await sees('输入Tavrin加密密码');
    await page.waitForSelector('input[type=password]:focus');
    await page.keyboard.type(`${password}\n`);
    await noLongerSees('输入Tavrin加密密码');
  }

  return {
    screenText,
    sees,
    noLongerSees,
    presses,
    reviews,
    waitsForReview,
    marks,
    rightClicksMark,
    setsPassword,
    entersPassword,
  };
}
