import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SourceRegistry } from '#main/service/sources/source-registry.ts';
import { exportLabels, saveAnnotations } from './image-annotation-channels.ts';

const bboxes = [{ x: 10, y: 20, width: 50, height: 10, type: 'seal', confidence: 0 }];
let folder: string;
let sources: SourceRegistry;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'annotations-'));
  sources = new SourceRegistry();
});

afterEach(() => {
  vi.unstubAllEnvs();
  sources.disposeSync();
  rmSync(folder, { recursive: true, force: true });
});

it('writes annotations beside a picture that the user has opened, and nowhere else', async () => {
  const imagePath = join(folder, 'scan.png');
  const notePath = join(folder, 'note.md');
  for (const filePath of [imagePath, notePath]) writeFileSync(filePath, 'x');
  await sources.register({ filePath: notePath });
  expect(await saveAnnotations(sources, { imagePath, bboxes })).toMatchObject({ success: false });
  expect(await saveAnnotations(sources, { imagePath: notePath, bboxes })).toMatchObject({ success: false });
  expect(existsSync(join(folder, 'scan.json'))).toBe(false);
  await sources.register({ filePath: imagePath });
  const path = join(folder, 'scan.json');
  expect(await saveAnnotations(sources, { imagePath, bboxes })).toEqual({
    success: true,
    path,
    entityCount: 1,
  });
  expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({ imagePath, bboxes, version: '1.0' });
});

it('replaces its own annotation, and no other file of that name', async () => {
  const imagePath = join(folder, '发票.png');
  writeFileSync(imagePath, 'x');
  writeFileSync(join(folder, '发票.json'), '{"金额":100}');
  await sources.register({ filePath: imagePath });
  const save = () => saveAnnotations(sources, { imagePath, bboxes });
  expect(await save()).toMatchObject({ success: true, path: join(folder, '发票_2.json') });
  expect(await save()).toMatchObject({ success: true, path: join(folder, '发票_2.json') });
  expect(readFileSync(join(folder, '发票.json'), 'utf8')).toBe('{"金额":100}');
});

it('exports labels in parts of the picture', async () => {
  vi.stubEnv('HOME', folder);
  vi.stubEnv('USERPROFILE', folder);
  const answer = await exportLabels({ imagePath: '/a/scan.png', imageWidth: 100, imageHeight: 0, bboxes });
  const outputPath = join(folder, 'Tavrin标注数据', 'datasets', 'images', 'labels', 'scan.json');
  expect(answer).toEqual({ success: true, outputPath, entityCount: 1 });
  expect(JSON.parse(readFileSync(outputPath, 'utf8')).entities).toEqual([
    {
      type: 'seal',
      bbox_normalized: { x: 0.1, y: null, width: 0.5, height: null },
      bbox_absolute: { x: 10, y: 20, width: 50, height: 10 },
      confidence: 1,
      source: 'manual',
    },
  ]);
});
