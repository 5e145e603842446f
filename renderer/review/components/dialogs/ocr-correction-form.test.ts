import { expect, test } from 'vitest';
import { correctionForm } from './ocr-correction-form.ts';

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
