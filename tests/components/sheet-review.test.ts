// A sheet of a million rows that is read by window, under mouse and keyboard.
import { expect, test } from 'vitest';
import { excelAddress } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { emptySheet, type SheetCell } from '#shared/tables/workbook.ts';
import { mount } from '../helpers/mount.ts';

const ROWS = 1_000_000;
const sheet = { ...emptySheet('s', '名单', ''), rows: ROWS, cols: 8, freezeRows: 1 };
const book = {
  sourceFingerprint: '',
  sheets: [sheet],
  warnings: [],
  cellCount: 8 * ROWS,
  paged: true,
  hasFormulas: false,
};

function* cellsIn({ r1, r2, c1, c2 }: CellRange): Generator<SheetCell> {
  for (let row = r1; row <= Math.min(r2, ROWS - 1); row++) {
    for (let col = c1; col <= Math.min(c2, sheet.cols - 1); col++) {
      const ref = excelAddress(row, col);
      const text = `客户${ref}`;
      yield {
        ref,
        row,
        col,
        text,
        display: text,
        type: 's',
        styleId: 0,
        hasCachedResult: true,
        css: {},
        literals: [],
      };
    }
  }
}

test('the last rows are reached, marked, freed and marked again by an undo', async () => {
  const { page } = await mount('views/sheet-review/ExcelReviewView.vue', {
    props: { fileName: '名单.xlsx', reviewDocument: { sessionId: 'one', fileName: '名单.xlsx', book } },
    answers: {
      'excel:read-cells': ({ query }) => {
        const cells = (query?.ranges ?? []).flatMap((range) => [...cellsIn(range)]);
        return { success: true, book: { ...book, sheets: [{ ...sheet, cells }] } };
      },
    },
  });
  await page.addStyleTag({ content: '.sheet-review { height: 100vh !important }' });
  const marks = () => page.$$eval('.cell .highlight', (all) => all.map(({ textContent }) => textContent));
  const pressWith = async (modifier: 'Control' | 'Shift', key: 'ArrowDown' | 'ArrowUp' | 'z') => {
    await page.keyboard.down(modifier);
    await page.keyboard.press(key);
    await page.keyboard.up(modifier);
  };

  await page.locator('[data-ref=B2] span').click();
  await pressWith('Control', 'ArrowDown');
  await page.waitForSelector('::-p-text(客户B1000000)');
  expect(await page.$eval('[data-ref=B1]', ({ textContent }) => textContent)).toBe('客户B1');
  expect((await page.$$('.cell')).length).toBeLessThan(400);

  await pressWith('Shift', 'ArrowUp');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.textContent?.includes('此处添加'), {
    polling: 50,
  });
  await page.keyboard.press('Enter');
  await expect.poll(marks).toEqual(['客户B999999', '客户B1000000']);

  await page.click('[data-ref=B1000000] .highlight');
  await page.locator('::-p-text(删除此处)').click();
  await expect.poll(marks).toEqual(['客户B999999']);
  await pressWith('Control', 'z');
  await expect.poll(marks).toHaveLength(2);

  await page.click('[data-ref=C999998]', { count: 2 });
  await page.waitForSelector('.expanded-cell');
  const { x, y } = await page.$eval('.expanded-cell span', (text) => text.getBoundingClientRect().toJSON());
  await page.mouse.move(x + 1, y + 8);
  await page.mouse.down();
  await page.mouse.move(x + 28, y + 8, { steps: 3 });
  await page.mouse.up();
  await page.locator('::-p-text(此处添加)').click();
  await expect.poll(marks).toContain('客户');

  await page.$eval('.sheet-grid', (grid) => {
    grid.scrollTop = 0;
  });
  await expect.poll(marks).toEqual([]);
  await pressWith('Control', 'z');
  await expect.poll(marks).toContain('客户');
  await pressWith('Control', 'z');
  await expect.poll(marks).toEqual(['客户B999999', '客户B1000000']);
});

test('the check of a text marks its other places, also on another sheet', async () => {
  const cells = [...cellsIn({ r1: 0, r2: 0, c1: 0, c2: 0 })];
  const sheets = ['甲', '乙'].map((name) => ({ ...emptySheet(name, name, ''), cells }));
  const { page } = await mount('views/sheet-review/ExcelReviewView.vue', {
    props: {
      fileName: '名单.xlsx',
      reviewDocument: { sessionId: 'one', book: { ...book, paged: false, sheets } },
    },
  });
  await page.addStyleTag({ content: '.sheet-review { height: 100vh !important }' });
  await page.locator('[data-ref=A1] span').click();
  await page.locator('::-p-text(此处添加)').click();
  await page.locator('.tree-row ::-p-text(其他)').click();
  await page.locator('.tree-row ::-p-text(客户A1)').click({ button: 'right' });
  await page.locator('::-p-aria([name="全文检查"][role="button"])').click();
  await page.locator('button:enabled::-p-text(一键补录全部)').click();
  await page.locator('::-p-text(乙!A1)').click();
  await page.waitForSelector('.sheet-grid[aria-label=乙] .highlight');
});

test('a large table is searched without its marks, and not again when one is added', async () => {
  const asked: unknown[] = [];
  const hit = { sheetId: 's', cellRef: 'B2', start: 0, end: 2, text: '客户', insideHighlight: false };
  const { page } = await mount('views/sheet-review/ExcelReviewView.vue', {
    props: { fileName: '名单.xlsx', reviewDocument: { sessionId: 'one', fileName: '名单.xlsx', book } },
    answers: {
      'excel:read-cells': ({ query }) => {
        const cells = (query?.ranges ?? []).flatMap((range) => [...cellsIn(range)]);
        return { success: true, book: { ...book, sheets: [{ ...sheet, cells }] } };
      },
      'excel:search': ({ query, entities }) => {
        asked.push([query, entities.length]);
        return { success: true, matches: [hit] };
      },
    },
  });
  await page.addStyleTag({ content: '.sheet-review { height: 100vh !important }' });
  await page.locator('::-p-aria([name="搜索"][role="button"])').click();
  await page.locator('[aria-label=搜索当前文档]').fill('客户');
  await page.waitForSelector('::-p-text(高亮外 1 处)');
  await page.locator('[data-ref=B2] span').click();
  await page.locator('::-p-text(此处添加)').click();
  await page.waitForSelector('::-p-text(高亮内 1 处)');
  await page.locator('[aria-label=搜索当前文档]').fill('客');
  await expect
    .poll(() => asked)
    .toEqual([
      ['客户', 0],
      ['客', 0],
    ]);
});

test('a search that failed never says "no result", and is narrowed with the keyboard', async () => {
  const asked: unknown[] = [];
  const { page } = await mount('views/sheet-review/ExcelReviewView.vue', {
    props: { fileName: '名单.xlsx', reviewDocument: { sessionId: 'one', fileName: '名单.xlsx', book } },
    answers: {
      'excel:read-cells': () => ({ success: true, book }),
      'excel:search': ({ scope }) => {
        asked.push(scope?.ranges);
        return { success: false, error: '结果过多', errorCode: 'TABLE_STREAM_LIMIT' };
      },
    },
  });
  await page.locator('::-p-aria([name="搜索"][role="button"])').click();
  await page.locator('[aria-label=搜索当前文档]').fill('1');
  await page.waitForSelector('::-p-text(搜索未完成)');
  const asksForRows = async () => {
    await page.locator('::-p-text(调整范围)').click();
    await page.waitForSelector('input[type=number]');
  };
  await asksForRows();
  await page.keyboard.type('5');
  await page.keyboard.press('Tab');
  await page.keyboard.type('30\n');
  await expect.poll(() => asked.at(-1)).toMatchObject([{ r1: 4, r2: 29 }]);

  await asksForRows();
  await page.locator('::-p-text(查看处理方法)').click();
  await page.click('[aria-label=关闭搜索]');
  await page.waitForSelector('.operation-status', { hidden: true });
});
