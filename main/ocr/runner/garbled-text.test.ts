import iconv from 'iconv-lite';
import { expect, test } from 'vitest';
import { repairGarbledOcrText } from './garbled-text.ts';

test.each([
  [iconv.decode(Buffer.from('电子卷宗不作为证据使用的'), 'gbk'), '电子卷宗不作为证据使用的'],
  [iconv.encode('原告张三', 'gbk').toString('latin1'), '原告张三'],
  ['锛子一把', '锛子一把'],
  ['买买提·艾力·江', '买买提·艾力·江'],
  ['¥50×20', '¥50×20'],
  ['Frédéric', 'Frédéric'],
])('%s is read as %s', (text, expected) => {
  expect(repairGarbledOcrText(text)).toBe(expected);
});
