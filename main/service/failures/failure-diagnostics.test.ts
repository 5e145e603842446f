import { expect, it } from 'vitest';
import { describeDocxReadFailure, sanitizeNerRuntimeRecord } from './failure-diagnostics.ts';

it('tells the user about a broken document and the log nothing about its place', () => {
  expect(describeDocxReadFailure(new Error('Invalid zip data'))).toMatch(/^无法读取该 Word/);
  expect(describeDocxReadFailure(new Error('document is ENCRYPTED'))).toMatch(/密码保护/);
  const message = `ENOENT '/home/李四/案件.docx'，C:\\案件\\a.docx。\n第二行`;
  expect(sanitizeNerRuntimeRecord({ message, docType: 'docx', cellCount: 0 })).toEqual({
    docType: 'docx',
    message: `ENOENT '[路径已省略]'，[路径已省略]。`,
  });
  expect(sanitizeNerRuntimeRecord({ code: 'TASK_CANCELLED', message: 'x' })).toBeUndefined();
});
