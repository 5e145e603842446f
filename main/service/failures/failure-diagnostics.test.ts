import { expect, it } from 'vitest';
import { sanitizeNerRuntimeRecord } from './failure-diagnostics.ts';

it('tells the log nothing about the place of a document', () => {
  const message = `ENOENT '/home/李四/案件.docx'，C:\\案件\\a.docx。\n第二行`;
  expect(sanitizeNerRuntimeRecord({ message, docType: 'docx', cellCount: 0 })).toEqual({
    docType: 'docx',
    message: `ENOENT '[路径已省略]'，[路径已省略]。`,
  });
  expect(sanitizeNerRuntimeRecord({ code: 'TASK_CANCELLED', message: 'x' })).toBeUndefined();
});
