import { expect, test } from 'vitest';
import { correctionForm, correctionTypes } from './ocr-correction-form.ts';

const DRAWN = { mode: 'manual', recognizedText: '', correctedText: '张三', allowProject: true };

test.each([
  ['name_cn', false, ''],
  ['seal', false, '同位置多页遮盖'],
  ['seal', false, ''],
  ['other', true, '同位置多页遮盖'],
])(
  'the main button for a drawn %s masks the drawn place alone',
  (targetType, directRegion, regionBatchLabel) => {
    const { additions } = correctionForm({ ...DRAWN, targetType, directRegion, regionBatchLabel });
    expect(additions.filter(({ isPrimary }) => isPrimary)).toMatchObject([{ reach: 'occurrence' }]);
  },
);

test('where no text was read the drawn place can be masked, but nothing else can be sought', () => {
  const form = { ...DRAWN, correctedText: ' ', targetType: 'name_cn' };
  const { isReady, additions } = correctionForm(form);
  expect([isReady, ...additions.map(({ blockedBy }) => !blockedBy)]).toEqual([true, true, false, false]);
  expect(correctionForm({ ...form, recognizing: true }).isReady).toBe(false);
  expect(correctionForm({ ...form, recognizedText: '张三', mode: 'existing' }).isReady).toBe(false);
});

test('a signature is called one when it is corrected, and is not offered for a drawn text', () => {
  const signature = { ...DRAWN, targetType: 'signature' };
  expect(correctionTypes({ ...signature, mode: 'existing' })).toContain('signature');
  expect(correctionTypes(signature)).not.toContain('signature');
});
