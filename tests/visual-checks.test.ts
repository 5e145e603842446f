// What the user sees when the model for seals and signatures cannot be loaded.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from './app.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { drawTextPicture } from './helpers/text-pictures.ts';
import { userOf } from './helpers/user.ts';

const SCAN = drawTextPicture({ width: 1200, height: 480 }, [
  { text: '原告：张建国，电话13812345678。', x: 100, y: 100 },
]);

async function reviewsWithBrokenModel(name: string, bytes: Uint8Array) {
  const folder = await temporaryFolder();
  const [model, path] = [join(folder, 'broken.onnx'), join(folder, name)];
  writeFileSync(model, 'no model');
  writeFileSync(path, bytes);
  const app = await startTestApp({ env: { MORVEK_SIG_MODEL: model } });
  onTestFinished(() => app.stop());
  const user = userOf(app);
  await user.reviews(path);
  return { app, user };
}

test('a picture says which checks are missing', async () => {
  const { user } = await reviewsWithBrokenModel('照片.png', SCAN.png);
  await user.sees('检查未能完成，请人工核对');
});

test('a PDF offers the check again, and a second failure is no success', async () => {
  const pdf = await PDFDocument.create();
  pdf.addPage([600, 240]).drawImage(await pdf.embedPng(SCAN.png), { width: 600, height: 240 });
  const { app, user } = await reviewsWithBrokenModel('扫描件.pdf', await pdf.save());
  await user.sees('0/1 页完成');
  await app.page.locator('[role=status] button::-p-text(补充检查)').click();
  await user.presses('开始全文检查');
  await user.sees('不可用');
  expect(await user.screenText()).not.toContain('未发现新的敏感图像');
});
