import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { sha256 } from '#main/base/sha256.ts';
import { generateHtmlReport } from './html-report.ts';
import { writeReports } from './report-channel.ts';
import { generateReport } from './report-record.ts';
import { appendValidationLog } from './validation-log.ts';

const NOW = new Date('2026-12-21T18:30:43Z');

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'reports-'));
  setUserDataPath(join(folder, 'data'));
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

test('the reports of a run say what was done and never what was hidden', async () => {
  const secret = '张三丰';
  const file = { fileType: 'pdf', success: true, processingTime: 1400, originalText: `原告${secret}` };
  const results = [
    { ...file, fileName: '<b>&"甲\'.pdf', ocr_similarity: 0.9, matches: [match('name_cn'), match('phone')] },
    { ...file, fileName: 'b.pdf', ocr_similarity: 0.8, uncheckedImages: 2, matches: [match('name_cn')] },
    { ...file, fileName: 'c.docx', success: false, matches: undefined },
  ];
  function match(type: string) {
    return { type, original: secret, masked: '张**', meta: { contextBefore: `原告${secret}` } };
  }

  const output = join(folder, 'out');
  const report = await writeReports(results, output);
  expect(report).toMatchObject({
    report_id: 'ds-20261221T18304',
    summary: {
      total_files: 3,
      successful_files: 2,
      failed_files: 1,
      total_matches: 3,
      by_type: { name_cn: 2, phone: 1 },
    },
    meta: { elapsed_seconds: 4, network_out_bytes: 0, restricted_pdf_detected: undefined },
  });
  expect(report.meta.ocr_similarity_measured).toBeCloseTo(0.85);
  expect(report.files).toEqual(results);

  expect(readdirSync(output).sort()).toEqual(['本地处理证明.md', '脱敏报告.html', '脱敏报告.json'].sort());
  const [proof, html, json] = ['本地处理证明.md', '脱敏报告.html', '脱敏报告.json'].map((name) =>
    readFileSync(join(output, name), 'utf8'),
  );
  for (const text of [proof, html, json]) expect(text).not.toContain(secret);
  expect(html).toContain('&lt;b&gt;&amp;&quot;甲&#39;.pdf');
  expect(html).toContain('0.850');
  for (const text of [proof, html]) expect(text).not.toMatch(/unknown|undefined|DPAPI|伪匿名化|启用规则/);
  expect(html).toContain('需人工核查</span><ul><li>2 张图片未经检查</li></ul>');
  expect(proof).toContain('- **识别敏感信息**: 3处');
  expect(JSON.parse(json!)).toMatchObject({
    summary: report.summary,
    files: [{ matches: [{ type: 'name_cn', masked: '张**' }, {}] }, {}, { success: false }],
  });
});

test('the papers hold the digests of the files that they speak of, and name what nobody has measured', async () => {
  const output = join(folder, 'a_已脱敏.docx');
  writeFileSync(output, 'masked');
  const outputPaths = [output, join(folder, 'gone.md')];
  const file = {
    fileName: 'a.docx',
    success: true,
    processingTime: 800,
    recognitionTime: 12_300,
    outputPaths,
  };
  const report = await writeReports([file, { fileName: 'b.docx', success: true }], folder);
  expect(report.meta.elapsed_seconds).toBe(13);
  const [proof, html, json] = ['本地处理证明.md', '脱敏报告.html', '脱敏报告.json'].map((name) =>
    readFileSync(join(folder, name), 'utf8'),
  );
  for (const text of [proof, html, json]) {
    expect(text).toContain(sha256('masked'));
    expect(text).not.toContain(folder);
  }
  expect(html).toContain('识别 12.3 秒<br>导出 0.8 秒');
  expect(html).toContain('识别 未测量<br>导出 未测量');
  expect(html).toMatch(/规则指纹：<.b>未测量.*网络出站：<.b>软件启动以来对外请求 0 次/);
  expect(proof).toMatch(/规则指纹\*\*: 未测量\n- \*\*网络出站\*\*: 软件启动以来对外请求 0 次/);
  expect(JSON.parse(json)).toMatchObject({
    meta: { ruleset_hash: expect.any(String), network_out_bytes: 0 },
  });
});

test('a run without files still gives complete reports', () => {
  const report = generateReport([]);
  expect(report.summary).toMatchObject({ total_files: 0, by_type: {} });
  expect(report.meta).not.toHaveProperty('ocr_similarity_measured');
  expect(generateHtmlReport(report)).toMatch(/<tbody>\s*<\/tbody>/);
});

test('the proof names ten rules and the record of the others, the page lists them all', async () => {
  const rules = Array.from({ length: 12 }, (_, index) => `规则${index + 1}`);
  for (let run = 0; run < 2; run++) await writeReports([], folder, rules);
  const files = readdirSync(folder);
  const named = files
    .filter((name) => name.endsWith('.md'))
    .map(
      (name) =>
        /- 规则10\n- ……（其余 2 条已省略，详见 (.+) 中的/.exec(readFileSync(join(folder, name), 'utf8'))?.[1],
    );
  expect(named.sort()).toEqual(files.filter((name) => name.endsWith('.json')).sort());
  expect(generateHtmlReport(generateReport([], {}, rules))).toContain('<li>规则12</li>');
});

test('the validation log grows by one line a report', async () => {
  await appendValidationLog(generateReport([], { engine_version: '1,"2"', elapsed_seconds: 3 }));
  await appendValidationLog(generateReport([]));
  const lines = readFileSync(join(folder, 'data', 'support', 'validation_log.csv'), 'utf8').split('\n');
  expect(lines).toEqual([
    'timestamp,report_id,engine_version,ruleset_hash,network_out_bytes,elapsed_seconds,total_files,successful_files,total_matches',
    '2026-12-21T18:30:43.000Z,ds-20261221T18304,"1,""2""",,0,3,0,0,0',
    '2026-12-21T18:30:43.000Z,ds-20261221T18304,,,0,,0,0,0',
    '',
  ]);
});

test('a file in which a confirmed finding still stands is a success in none of the papers', async () => {
  const unmaskedFindings = [{ type: 'name_cn', text: '张三丰', place: 'body' as const, count: 2 }];
  await writeReports([{ fileName: 'a.docx', success: true, unmaskedFindings }], folder);
  const [proof, html, json] = ['本地处理证明.md', '脱敏报告.html', '脱敏报告.json'].map((name) =>
    readFileSync(join(folder, name), 'utf8'),
  );
  expect(proof).toContain('**成功处理**: 0\n- **待人工处理**: 1');
  expect(html).toContain('✗ 待人工处理（仍有 2 处未能脱敏）');
  expect(JSON.parse(json).files).toEqual([{ fileName: 'a.docx', success: false, unmaskedCount: 2 }]);
  expect(proof + html + json).not.toContain('张三丰');
});
