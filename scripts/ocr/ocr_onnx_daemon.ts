// Keeps the recognition models loaded and answers requests, one line of JSON each, until its input ends.
import { createInterface } from 'node:readline';
import { parseArgs } from 'node:util';
import type { OcrImageResult } from '#main/ocr/ocr-result.ts';
import { messageOf } from '#shared/errors.ts';
import { OnnxOcrEngine } from './lib/onnx/engine.ts';

interface Answer {
  status: 'ready' | 'ok' | 'pong' | 'bye' | 'error';
  results?: OcrImageResult[];
  error?: string;
}

function send(answer: Answer): void {
  console.log(JSON.stringify(answer));
}

async function answerTo(engine: OnnxOcrEngine, line: string): Promise<Answer> {
  try {
    const { cmd, images, char_boxes: charBoxes } = JSON.parse(line);
    if (cmd === 'ping') return { status: 'pong' };
    if (cmd === 'exit') return { status: 'bye' };
    if (cmd !== 'ocr') return { status: 'error', error: `未知命令: ${cmd}` };
    const results: OcrImageResult[] = [];
    for (const path of images ?? []) results.push(await engine.recognizeImage(path, { charBoxes }));
    return { status: 'ok', results };
  } catch (error) {
    return { status: 'error', error: messageOf(error) };
  }
}

async function main(): Promise<number> {
  const folder = parseArgs({ options: { 'model-dir': { type: 'string' } } }).values['model-dir'];
  if (!folder) {
    console.error('usage: ocr_onnx_daemon --model-dir FOLDER');
    return 2;
  }
  let engine: OnnxOcrEngine;
  try {
    engine = await OnnxOcrEngine.create(folder);
  } catch (error) {
    send({ status: 'error', error: `模型加载失败: ${messageOf(error)}` });
    return 1;
  }
  send({ status: 'ready' });
  for await (const line of createInterface({ input: process.stdin })) {
    if (!line.trim()) continue;
    const answer = await answerTo(engine, line);
    send(answer);
    if (answer.status === 'bye') break;
  }
  process.stdin.destroy();
  return 0;
}

process.exitCode = await main();
