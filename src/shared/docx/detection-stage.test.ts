/*
 * Pins the exact wording, with the percentage for text, counts capped at the total, and no
 * progress for a total of zero.
 */
import { expect, test } from 'vitest';
import { detectionStageMessage } from './detection-stage.ts';

test.each([
  ['text', 250, 1000, '正在识别敏感信息 · 已完成 25%；高亮仍在补充，可先核查已显示的结果。'],
  ['table', 3, 10, '正在检查表格 · 已完成 3 / 10；正在补充表格中的敏感信息。'],
  ['image', 12, 10, '正在识别图片文字 · 已完成 10 / 10；完成后将补充图片中的候选敏感信息。'],
  ['table', 3, 0, '正在检查表格；正在补充表格中的敏感信息。'],
  ['done', 1, 1, '辅助识别已完成，请继续人工核查。'],
])('stage %s at %d of %d', (stage, done, total, expected) => {
  expect(detectionStageMessage(stage, done, total)).toBe(expected);
});
