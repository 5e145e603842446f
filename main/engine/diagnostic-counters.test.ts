import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getUserDataPath, setUserDataPath } from '#main/base/paths.ts';
import { TaskMetrics } from './diagnostic-counters.ts';

const usual = getUserDataPath();
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'metrics-'));
  setUserDataPath(folder);
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  setUserDataPath(usual);
  rmSync(folder, { recursive: true });
});

const readMetrics = () => JSON.parse(readFileSync(join(folder, 'task-metrics.json'), 'utf8'));

test('counts and durations gather in one file, across runs', () => {
  const first = new TaskMetrics();
  first.recordTaskDuration('detect-only', 10_000);
  first.recordTaskDuration('detect-only', 10_001);
  first.recordTaskDuration('detect-only', Number.NaN);
  first.recordMarkdownSafetyGateStats({
    mode: 'anchor-first',
    evaluations: 3,
    blocked: 1,
    blockedByCode: { 'page-coverage': 1, none: 0 },
  });
  vi.advanceTimersByTime(2000);
  expect(readMetrics()).toMatchObject({
    version: 1,
    counters: { 'gate.anchor-first.evaluations': 3, 'gate.anchor-first.code.page-coverage': 1 },
    durations: {
      'detect-only': { count: 2, buckets: { '<=10s': 1, '10-30s': 1 }, minMs: 10_000, maxMs: 10_001 },
    },
  });

  const second = new TaskMetrics();
  second.recordMarkdownSafetyGateStats({ evaluations: 2 });
  second.flush();
  expect(readMetrics().counters['gate.anchor-first.evaluations']).toBe(5);
});

test('only names of the known shape are counted, and another version of the file starts afresh', () => {
  writeFileSync(join(folder, 'task-metrics.json'), '{"version":2,"counters":{"old":1},"durations":{}}');
  const metrics = new TaskMetrics();
  metrics.recordImageMaskEmptyIntersection('Name_CN', 'x'.repeat(50), { route: 'single' });
  metrics.recordImageMaskEmptyIntersection('Name_CN', 'full', { route: 'single', session: 'new' });
  metrics.recordNormalizationDualRun({
    pages: 1,
    format: 'docx',
    conformancePassed: true,
    categories: { docx_shadow_text_delta: 1, 'r4-newline': 2 },
  });
  metrics.flush();
  const { counters } = readMetrics();
  const version = Object.keys(counters).find((name) => name.startsWith('imgmask.empty.version.'))!;
  expect(counters[version]).toBe(2);
  expect(counters['imgmask.empty.name_cn.full.single.unknown']).toBe(1);
  expect(Object.keys(counters).filter((name) => name.includes('category'))).toEqual([
    'norm_dual_run.category.r4-newline',
  ]);
  expect(counters).toMatchObject({ 'norm_dual_run.docx.documents': 1 });
  expect(counters).not.toHaveProperty('old');
});

test('a valve trigger is also written down as it happened', () => {
  const metrics = new TaskMetrics();
  metrics.recordValveTriggerDiagnostic({ valve: 'pipeline', value: 'legacy', fileName: 'a.pdf' });
  metrics.flush();
  expect(readMetrics().counters).toEqual({ 'valve_trigger.pipeline.legacy': 1, 'valve_trigger.total': 1 });
  const line = readFileSync(join(folder, 'valve-trigger-diagnostic.jsonl'), 'utf8');
  expect(JSON.parse(line)).toMatchObject({ fileName: 'a.pdf', key: 'valve_trigger.pipeline.legacy' });
});
