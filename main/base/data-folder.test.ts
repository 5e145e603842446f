import { expect, test } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { asDataFolderError } from './data-folder.ts';
import { setUserDataPath } from './paths.ts';

test('a full or locked data folder is named, whatever has wrapped what the system said', () => {
  setUserDataPath('/home/user/data');
  const told = (cause: unknown) => asDataFolderError(codedError('WRITE_FAILED', '写入失败', { cause }));
  expect(told(codedError('ENOSPC', 'no space left'))).toMatchObject({
    code: 'DATA_DISK_FULL',
    message: expect.stringContaining('/home/user/data'),
  });
  expect(told(codedError('EPERM', 'x', { path: '/home/user/data/a.lrs' }))).toMatchObject({
    code: 'DATA_FOLDER_LOCKED',
  });
  // The source of what is written may be locked, too.
  expect(told(codedError('EPERM', 'x', { path: '/media/stick/a.qav' }))).toMatchObject({
    code: 'WRITE_FAILED',
  });
});
