// What the user sees when the model for seals and signatures cannot be loaded.
import { copyFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { onTestFinished, test } from 'vitest';
import { startTestApp } from './app.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { userOf } from './helpers/user.ts';

/**
 * The working model, which the second test puts in place while the application is running.
 */
const MODEL = join(import.meta.dirname, '../support/models/visual-sensitive-v1/rtdetr_signature.onnx');
const SCAN = drawTextPicture({ width: 1200, height: 480 }, [
  { text: '原告：张建国，电话13812345678。', x: 100, y: 100 },
]);

/**
 * The application is pointed to a path in a fresh folder. With `brokenModel` a file of that text
 * lies there, without it none at all. The path is returned so that a test can supply the model
 * later. Each call starts an application of its own.
 */
async function reviewsWithoutModel(name: string, bytes: Uint8Array, brokenModel?: string) {
  const folder = await temporaryFolder();
  const [model, path] = [join(folder, 'model.onnx'), join(folder, name)];
  if (brokenModel) writeFileSync(model, brokenModel);
  writeFileSync(path, bytes);
  const app = await startTestApp({ env: { MORVEK_SIG_MODEL: model } });
  onTestFinished(() => app.stop());
  const user = userOf(app);
  await user.reviews(path);
  return { app, user, model };
}

test('a picture says which checks are missing', async () => {
  const { user } = await reviewsWithoutModel('照片.png', SCAN.png, 'no model');
  await user.sees('检查未能完成，请人工核对');
});

test('a PDF offers the check again, until it has succeeded', async () => {
  const pdf = await PDFDocument.create();
  // Half the size of the 1200 by 480 picture, so that it fills the page undistorted.
  pdf.addPage([600, 240]).drawImage(await pdf.embedPng(SCAN.png), { width: 600, height: 240 });
  const { app, user, model } = await reviewsWithoutModel('扫描件.pdf', await pdf.save());
  await user.sees('0/1 页完成');
  await app.page.locator('[role=status] button::-p-text(补充检查)').click();
  await user.presses('开始全文检查');
  await user.sees('签名检测不可用');

  // Copied to the very path the application was started with. The repeated check must load it from
  // there without a restart, so a failed attempt to load may not be remembered.
  copyFileSync(MODEL, model);
  await user.presses('重试');
  await user.presses('开始全文检查');
  await user.sees('未发现新的敏感图像');
});
