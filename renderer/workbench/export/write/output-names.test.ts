import { expect, test } from 'vitest';
import { appendOutputSuffix, createOutputFileNamer } from './output-names.ts';

test('a name at the length that systems allow is cut, and no two are cut to the same', () => {
  const nameOf = createOutputFileNamer('tree');
  const title = '补充说明'.repeat(20);
  const names = ['一', '二'].map((end) => nameOf(`案卷/${title}${end}.docx`));
  expect(names.map((name) => name.replace(/.*(?=_)/, ''))).toEqual(['_已脱敏.docx', '_已脱敏 (2).docx']);
  for (const name of [...names, appendOutputSuffix(`${title}一.docx`, '_遮盖假名化')])
    expect(Buffer.byteLength(name.replace('案卷/', ''))).toBeLessThan(255);
  expect(nameOf('案卷/合同.docx')).toBe('案卷/合同_已脱敏.docx');
});
