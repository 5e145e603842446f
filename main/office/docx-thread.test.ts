import { expect, test } from 'vitest';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { runDocxTask } from './docx-thread.ts';

test('a large document that was given up leaves the next one a thread that works', async () => {
  const body = Array.from({ length: 6000 }, (_, index) => `第${index}条${'付款'.repeat(20)}`);
  const bytes = makeDocx({ body });
  const output = makeDocx({ body: body.with(7, '张三') });
  const findings = [{ type: 'name_cn', text: '张三', replacement: '【姓名001】', region: 'main' }];
  const original = await runDocxTask('readOriginal', { bytes, findings });
  const check = (signal?: AbortSignal) => runDocxTask('audit', { bytes: output, original }, signal);
  const unmaskedFindings = [{ type: 'name_cn', text: '张三', place: 'body', count: 1 }];
  expect(await check()).toMatchObject({ unmaskedFindings });

  const controller = new AbortController();
  const cancelled = check(controller.signal);
  controller.abort();
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError' });
  expect(await check()).toMatchObject({ unmaskedFindings });
});
