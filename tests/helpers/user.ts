// Somebody at the window, with mouse and keyboard, who knows the screens only by their words.
import type { ElementHandle } from 'puppeteer-core';
import { expect } from 'vitest';
import { startTestApp, type TestApp } from '../app.ts';
import { dropOnPage } from './page-calls.ts';

export type User = ReturnType<typeof userOf>;

/** What a look finds once two of them agree: a page may still be finding its size when it is first drawn. */
export async function settled<Found>(look: () => Promise<Found>): Promise<Found> {
  let last: string | undefined;
  let found: Found;
  const agrees = async () => {
    const before = last;
    found = await look();
    last = JSON.stringify(found);
    return last === before;
  };
  await expect.poll(agrees).toBe(true);
  return found!;
}

/** The application as it is once its user has set a password. */
export async function startWithPassword(password: string): Promise<{ app: TestApp; user: User }> {
  const app = await startTestApp();
  try {
    await app.page.waitForSelector('::-p-text(文档脱敏)');
    await app.page.evaluate((word) => window.pelno!.auth.setPassword(word), password);
    return { app, user: userOf(app) };
  } catch (error) {
    await app.stop();
    throw error;
  }
}

export function userOf({ page, dialogs }: TestApp) {
  const screenText = () => page.evaluate(() => document.body.innerText);

  /** The page itself looks, for some messages stand there for less than a second. */
  async function waitsUntil(isThere: boolean, text: string): Promise<void> {
    const hasCome = (expected: boolean, wanted: string) =>
      document.body?.innerText.includes(wanted) === expected;
    await page.waitForFunction(hasCome, { polling: 50 }, isThere, text).catch(async (error) => {
      const shown = (await screenText()).slice(-800);
      throw new Error(`"${text}" ${isThere ? 'never came' : 'never went'}:\n${shown}`, { cause: error });
    });
  }
  const sees = (text: string) => waitsUntil(true, text);
  const noLongerSees = (text: string) => waitsUntil(false, text);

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
        { polling: 50 },
        name,
      )
      .catch(async (error) => {
        throw new Error(`No control "${name}" on this screen:\n${(await screenText()).slice(-800)}`, {
          cause: error,
        });
      });
    return found as ElementHandle;
  }

  /** Something that is on its way out may still lie over it, or it may be on its own way in. */
  const isInFront = (found: ElementHandle) =>
    page.waitForFunction(
      async (element) => {
        const middle = () => {
          const { x, y, width, height } = element.getBoundingClientRect();
          return [x + width / 2, y + height / 2] as const;
        };
        const [x, y] = middle();
        for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
        const [nextX, nextY] = middle();
        const liesStill = x === nextX && y === nextY;
        return !element.isConnected || (liesStill && element.contains(document.elementFromPoint(x, y)));
      },
      { polling: 50 },
      found,
    );

  /** A screen that is drawn anew meanwhile has another control in the place of the one that was found. */
  async function clicks(find: () => Promise<ElementHandle>, count: number): Promise<void> {
    const found = await find();
    try {
      await found.scrollIntoView();
      await isInFront(found);
      await found.click({ count });
    } catch (error) {
      if (await found.evaluate((element) => element.isConnected).catch(() => false)) throw error;
      await clicks(find, count);
    }
  }

  const presses = (name: string, count = 1) => clicks(() => control(name), count);

  /**
   * One document, until it is listed. The one that the last review has left stands there until then, perhaps under the
   * same name, and what is pressed too soon would be pressed for that one.
   */
  async function drops(path: string): Promise<void> {
    await sees('文档脱敏');
    const importing = await page.evaluateHandle(() => {
      const state = { hasBegun: false };
      // It may be over before anybody has looked twice.
      const observer = new MutationObserver(() => {
        if (!document.querySelector('.intake-progress')) return;
        state.hasBegun = true;
        observer.disconnect();
      });
      observer.observe(document.body, { childList: true, subtree: true });
      return state;
    });
    await dropOnPage(page, path);
    await page.waitForFunction(
      (state) => state.hasBegun && !document.querySelector('.intake-progress'),
      { polling: 50 },
      importing,
    );
  }

  /** One document, from the home screen to the point at which it can be edited. */
  async function reviews(path: string): Promise<void> {
    await drops(path);
    await presses('开始审查');
    await presses('进入精细审查');
    await waitsForReview();
  }

  /** The documents of a folder that has been dropped. */
  async function reviewsBatch(): Promise<void> {
    await presses('进入批量审查');
    await presses('开始审查');
    await presses('进入审查');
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
      })
      .toBe(true);
  }

  /** The characters under each mark of the document, in its order. */
  const marks = () =>
    page.$$eval('.highlight[data-id]', (elements) => {
      const texts = new Map<string, string>();
      for (const element of elements) {
        const id = element.getAttribute('data-id') ?? '';
        texts.set(id, (texts.get(id) ?? '') + element.textContent);
      }
      return [...texts.values()];
    });

  async function rightClicksMark(text: string): Promise<void> {
    await page.locator(`.highlight::-p-text(${text})`).click({ button: 'right' });
  }

  /** The nth place of a text in the document, brought into view: its left and right edge. */
  const findPlace = (text: string, nth: number) =>
    page.$eval(
      '[role=document]',
      (surface, wanted, skipped) => {
        const walker = document.createTreeWalker(surface, NodeFilter.SHOW_TEXT);
        const characters: [Text, number][] = [];
        while (walker.nextNode()) {
          const node = walker.currentNode as Text;
          if (node.parentElement?.closest('style')) continue;
          for (let at = 0; at < node.length; at++) characters.push([node, at]);
        }
        const all = characters.map(([node, at]) => node.data[at]).join('');
        const parts = all.split(wanted);
        if (parts.length <= skipped + 1) return { all };
        const start = parts.slice(0, skipped + 1).join(wanted).length;
        characters[start][0].parentElement?.scrollIntoView({ block: 'center' });
        const [first, last] = [start, start + wanted.length - 1].map((index) => {
          const [node, at] = characters[index];
          const range = new Range();
          range.setStart(node, at);
          range.setEnd(node, at + 1);
          return range.getBoundingClientRect();
        });
        return {
          from: { x: first.left + 2, y: first.top + first.height / 2 },
          to: { x: last.right - 2, y: last.top + last.height / 2 },
        };
      },
      text,
      nth,
    );

  /** Where it stands once the document has been drawn. */
  async function placeOf(text: string, nth: number) {
    const { from, to } = await settled(async () => {
      const place = await findPlace(text, nth);
      if (place.from) return place;
      throw new Error(`"${text}" does not stand there ${nth + 1} times:\n${place.all}`);
    });
    return [from, to];
  }

  async function clicksText(text: string, nth = 0, button: 'left' | 'right' = 'left'): Promise<void> {
    const [{ x, y }] = await placeOf(text, nth);
    await page.mouse.click(x + 2, y, { button });
  }

  async function selects(text: string, nth = 0): Promise<void> {
    // The display's own pointer breaks a drag off when another window comes or goes under it.
    const drags = async () => {
      const [from, to] = await placeOf(text, nth);
      await page.evaluate(() => getSelection()?.removeAllRanges());
      await page.mouse.move(from.x, from.y);
      await page.mouse.down();
      await page.mouse.move(to.x, to.y, { steps: 3 });
      await page.mouse.up();
      return page.evaluate(() => getSelection()?.toString());
    };
    await expect.poll(drags).toBe(text);
    await sees('已选中');
  }

  const countsMarks = async (text: string) => (await marks()).filter((mark) => mark === text).length;
  const seesMarks = (text: string, count: number) => expect.poll(() => countsMarks(text)).toBe(count);

  async function deletesMark(text: string, nth = 0): Promise<void> {
    // The text stands before its marks do.
    await expect.poll(() => countsMarks(text)).toBeGreaterThan(nth);
    const before = await countsMarks(text);
    await clicksText(text, nth, 'right');
    await presses('删除此处');
    await seesMarks(text, before - 1);
  }

  async function addsText(text: string): Promise<void> {
    await presses('补录');
    await fills('需要补录的原文', text);
    await presses('确认添加');
    // For several places the application asks once more.
    await expect.poll(async () => /添加数量|^(?!.*手动添加敏感信息)/s.test(await screenText())).toBe(true);
    if ((await screenText()).includes('添加数量')) await presses('确认添加');
    await noLongerSees('手动添加敏感信息');
  }

  /** Types over what the field of this name holds. */
  async function fills(name: string, text: string): Promise<void> {
    await clicks(async () => (await page.waitForSelector(`input::-p-aria(${name})`))!, 3);
    await page.keyboard.type(text);
  }

  /** `waitForSelector` looks again only when the page changes, which a move of the focus doesn't do. */
  const findsFocusIn = (selector: string) =>
    page.waitForFunction((wanted) => document.activeElement?.matches(wanted), { polling: 50 }, selector);

  async function setsPassword(password: string): Promise<void> {
    await sees('设置Tavrin加密密码');
    await findsFocusIn('input[type=password]');
    await page.keyboard.type(password);
    await (await page.$$('input[type=password]'))[1].type(`${password}\n`);
  }

  /** Closes the review, with a password that is the first on this machine. */
  async function savesAndLeaves(file: string, password: string, leave = '取消审查'): Promise<void> {
    await presses(leave);
    dialogs.answer([file]);
    await presses('保存并退出');
    await setsPassword(password);
    await sees('审查文件已保存');
    await noLongerSees('审查文件已保存');
  }

  async function entersPassword(password: string): Promise<void> {
    await sees('输入Tavrin加密密码');
    await findsFocusIn('input[type=password]');
    await page.keyboard.type(`${password}\n`);
    await noLongerSees('输入Tavrin加密密码');
  }

  /** In the export of a batch. The menu offers them once for each group of documents that leave alike. */
  async function choosesPseudonyms(group: number): Promise<void> {
    const option = '[role=menuitemradio]::-p-text(假名脱敏)';
    await presses('批量设置脱敏方式');
    await page.waitForSelector(option);
    await clicks(async () => (await page.$$(option))[group], 1);
    await presses('确认修改');
  }

  /** Places at which the user has deleted what is masked at others. */
  async function keepsReadable(): Promise<void> {
    await sees('仍可读的位置');
    // What may be a mere word isn't ticked yet.
    while (!(await screenText()).includes('全部保留原文并继续')) await presses('内容');
    await presses('全部保留原文并继续');
  }

  /** Pseudonyms that the preview has not shown as they are by now are offered for a look first. */
  async function asksForExport({ leavesReadable = false } = {}): Promise<void> {
    // The same message may still stand there from the export before.
    await noLongerSees('再次点击导出');
    await presses('脱敏导出');
    if (leavesReadable) await keepsReadable();
    await expect.poll(screenText).toMatch(/确认导出|再次(?:点击)?导出/);
    if (!(await screenText()).includes('确认导出')) await presses('脱敏导出');
  }

  /** From any screen that leads home, up to the choice of a table. */
  async function returns(paths: string[], password: string, isDropped = false): Promise<void> {
    const wayHome = () => page.$('[aria-label=返回任务选择]');
    const isHome = async () => (await screenText()).includes('假名回填');
    // The dialogs of an export may still be closing.
    await expect.poll(async () => (await isHome()) || (await wayHome()) !== null).toBe(true);
    if (await wayHome()) await presses('返回任务选择');
    await presses('假名回填');
    await expect.poll(screenText).toMatch(/输入回填密码|点击选择需要回填的文档/);
    if ((await screenText()).includes('输入回填密码')) {
      await presses('输入回填密码');
      await entersPassword(password);
    }
    if (isDropped) {
      const field = await (await control('点击选择需要回填的文档')).boundingBox();
      await dropOnPage(page, paths[0], { x: field!.x + 20, y: field!.y + 20 });
    } else {
      dialogs.answer(paths);
      await presses('点击选择需要回填的文档');
    }
    await presses('下一步');
  }

  /** With `table` or else the one that is offered first. */
  async function restores(
    paths: string[],
    output: string,
    {
      password,
      table = '假名表名称',
      delimiter,
      isDropped = false,
    }: { password: string; table?: string; delimiter?: number; isDropped?: boolean },
  ): Promise<void> {
    await returns(paths, password, isDropped);
    await sees(table);
    await presses(table);
    if (delimiter !== undefined) dialogs.answer(delimiter);
    dialogs.answer([output]);
    await presses('回填');
    await sees('回填完成');
    await page.keyboard.press('Escape');
    await noLongerSees('回填完成');
  }

  return {
    screenText,
    sees,
    noLongerSees,
    presses,
    drops,
    reviews,
    reviewsBatch,
    waitsForReview,
    marks,
    rightClicksMark,
    clicksText,
    selects,
    seesMarks,
    deletesMark,
    addsText,
    fills,
    findsFocusIn,
    savesAndLeaves,
    setsPassword,
    entersPassword,
    choosesPseudonyms,
    keepsReadable,
    asksForExport,
    returns,
    restores,
  };
}
