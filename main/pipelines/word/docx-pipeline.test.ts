import { readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import { ocrMetaOf } from '#main/ocr/ocr-result.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import {
  bold,
  type DocxContent,
  makeDocx,
  PICTURE,
  paragraph,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { useModelOfPersons } from '#tests/helpers/name-model.ts';
import { DesensitizationEngine } from '../desensitization-engine.ts';
import type { DocxOptions } from '../document-options.ts';
import type { PipelinePageEvent } from '../pipeline-events.ts';
import { detectLabeledContractAmounts } from './contract-amounts.ts';
import { DocxPipeline } from './docx-pipeline.ts';
import { dropDocxLabelMatches } from './label-matches.ts';
import type { PictureSearch } from './picture-marks.ts';
import type { PictureOcr } from './pictures.ts';

const NAMES = /张三丰|李建国|孙红雷|刘德华|郭富城|周杰伦|赵丽颖/g;

beforeAll(() => useModelOfPersons(NAMES));
afterAll(() => setNerService(undefined));

interface Setting {
  engine?: DesensitizationEngine;
  options?: DocxOptions;
  pictureOcr?: PictureOcr;
  pictureSearch?: PictureSearch;
  faceDetectionEnabled?: boolean;
  content?: Partial<DocxContent>;
}

function process(
  body: string[],
  {
    engine = new DesensitizationEngine(null),
    options,
    pictureOcr,
    pictureSearch,
    faceDetectionEnabled = false,
    content,
  }: Setting = {},
) {
  Object.assign(engine, { faceDetectionEnabled });
  const bytes = makeDocx({ body, ...content });
  return new DocxPipeline(engine, { pictureOcr, pictureSearch }).processDocx(bytes, '合同.docx', {
    mode: 'detect-only',
    ...options,
  });
}

describe('a review', () => {
  test('finds names in every story and says where they stand', async () => {
    const events: PipelinePageEvent[] = [];
    const steps: unknown[] = [];
    const result = await process(
      [
        paragraph('甲方：张三', bold('丰')),
        table(['姓名', '赵丽颖']),
        paragraph('收款', textBox('收款人：孙红雷')),
      ],
      {
        content: {
          headers: { default: ['李建国律师'] },
          footnotes: ['刘德华与刘德华'],
          comments: [{ author: '王', text: '请郭富城确认' }],
        },
        options: {
          skipImageOcr: true,
          onPageProcessed: (event) => void events.push(event),
          onProgress: ({ stage, percent }) => steps.push([stage, percent]),
        },
      },
    );
    expect(result).toMatchObject({ success: true, hasHeaderFooter: true, _ocrImageInfos: [] });
    expect(result.originalText).toBe(
      '甲方：张三丰\n\n姓名\n\n赵丽颖\n\n收款\n\n收款人：孙红雷\n' +
        '[页眉] 李建国律师\n[脚注 1] 刘德华与刘德华\n[批注] 请郭富城确认',
    );
    for (const { original, position } of result.matches) {
      expect(result.originalText!.slice(position.start, position.end)).toBe(original);
    }
    const places = result.matches.map(({ original, meta }) => [
      original,
      meta.region,
      meta.noteOccurrenceIndex,
    ]);
    expect(places).toEqual([
      ['张三丰', 'body', undefined],
      ['赵丽颖', 'table', undefined],
      ['孙红雷', 'textbox', undefined],
      ['李建国', 'header_footer', undefined],
      ['刘德华', 'footnote', 0],
      ['刘德华', 'footnote', 1],
      ['郭富城', 'comment', undefined],
    ]);
    expect(steps).toEqual([
      ['read', 5],
      ['text', 28],
      ['text', 58],
      ['finalize', 94],
    ]);
    expect(events[0]).toMatchObject({ phase: 'text_ready', matches: [] });
    expect(events.filter(({ originalText }) => originalText !== undefined)).toHaveLength(1);
    expect(events.at(-1)).toMatchObject({ stage: 'text', processedTextEnd: result.originalText!.length });
  });

  test('never makes one name of two paragraphs', async () => {
    const { matches, originalText = '' } = await process(['周杰伦', '李建', '国有企业', '负责人李建国'], {
      options: { skipImageOcr: true },
    });
    const places = matches.filter(({ original }) => /建\s*国/.test(original)).map(({ position }) => position);
    expect(places).toEqual([{ start: originalText.length - 3, end: originalText.length }]);
  });

  test('keeps a number whole that a tab cuts in lines with the same tabs', async () => {
    const { matches } = await process(['姓名\t张三丰\t男', '账号\t62220359\t65670068963', '备注\t无\t无'], {
      options: { skipImageOcr: true },
    });
    expect(matches.map(({ original }) => original)).toContain('62220359\t65670068963');
  });

  test('finds a value that a line break or the end of a paragraph cuts, in the text and in a cell', async () => {
    const lineBreak = '<w:r><w:br/></w:r>';
    const { matches, originalText = '' } = await process(
      [
        paragraph('身份证号码：33050219', lineBreak, '8807134310'),
        table(
          ['项目', '内容'],
          ['联系电话', [paragraph('138572', lineBreak, '84160')]],
          ['银行卡号', ['622202908', '3016613181']],
          ['数量', '60'],
        ),
        '合同总价款为：3,600,000元。',
        table(['手机号', ...'13857284160'], ['得分', ...'13857284161']),
      ],
      { options: { skipImageOcr: true } },
    );
    const found = new Set(matches.map(({ position }) => originalText.slice(position.start, position.end)));
    expect([...found]).toEqual([
      ...['33050219\n8807134310', '138572\n84160', '622202908\n\n3016613181', '3,600,000元'],
      [...'13857284160'].join('\n\n'),
    ]);
  });

  test.each(['name_cn', 'other'])(
    'finds the names within a longer text that the user wants masked as %s, and where else they stand',
    async (entityType) => {
      const engine = new DesensitizationEngine(null);
      engine.applyRuntimeRuleUpdate({ entityType, pattern: '张三丰、李建国' });
      const { matches } = await process(['原告张三丰、李建国到庭。', table(['张三丰、李建国'])], {
        engine,
        options: { skipImageOcr: true },
      });
      const each = ['张三丰、李建国', '张三丰', '李建国'];
      expect(matches.map(({ original }) => original).sort()).toEqual([...each, ...each].sort());
    },
  );

  test('answers a cancellation and an unreadable file as results', async () => {
    const cancelled = await process(['张三丰'], { options: { cancelSignal: AbortSignal.abort() } });
    expect(cancelled).toMatchObject({ success: false, error: '任务已取消', matches: [] });
    const broken = await new DesensitizationEngine(null).processDocx(Buffer.from('x'));
    expect(broken).toMatchObject({
      success: false,
      fileName: 'document.docx',
      error: expect.stringMatching(/^无法读取/),
    });
  });
});

describe('the pictures of a document', () => {
  const pictures = (count: number) => {
    const parts: Record<string, Buffer> = { 'word/media/bullet.png': Buffer.alloc(100) };
    for (let index = 1; index <= count; index++)
      parts[`word/media/image${index}.png`] = Buffer.concat([PICTURE, Buffer.alloc(6000, index)]);
    return { parts };
  };

  /** Reads the pictures by their number; undefined fails, and what begins with ? is blurred. */
  function ocrOf(texts: (string | undefined)[], tried: string[] = []): PictureOcr {
    return {
      recognizeImage: async (path) => {
        const [, number, attempt] = /img_(\d+)_(\w+)\.png$/.exec(path)!;
        tried.push(`${number} ${attempt}`);
        const text = texts[Number(number) - 1];
        if (text === undefined || (text.startsWith('!') && attempt === 'primary'))
          throw new Error('OCR failed');
        const confidence = text.startsWith('?') ? 0.5 : 1;
        const lines = text.split('|').map((line) => ({ text: line, confidence, bbox: [] }));
        return { success: true, image_path: path, texts: lines, meta: ocrMetaOf(lines) };
      },
    };
  }

  test('are searched line by line, though each has one line in the text', async () => {
    const { matches, originalText = '' } = await process(['合同'], {
      content: pictures(1),
      pictureOcr: ocrOf(['持证人|赵丽颖|联系人|专用章 甘草|张三', '丰']),
    });
    expect(originalText).toBe('合同\n[图片OCR] 持证人 赵丽颖 联系人 专用章 甘草 张三');
    expect(matches.map(({ original }) => original)).toEqual(['赵丽颖']);
  });

  test('are searched for what only screenshots say in this way', async () => {
    const { matches } = await process(['被告尾号3356的账户'], {
      content: pictures(1),
      pictureOcr: ocrOf(['交易卡号|尾号3356|昵称|莉莉的小窝']),
    });
    expect(matches).toMatchObject([
      { original: '尾号3356', meta: { region: 'image_ocr' } },
      { original: '莉莉的小窝', meta: { region: 'image_ocr' } },
    ]);
  });

  test('have their tables searched, and a wage there is no length in the text', async () => {
    const rows = [
      ['姓名', '岗位工资', '绩效奖金'],
      ['赵丽颖', '1200', '3500'],
      ['孙红雷', '4850', '2600'],
      ['刘德华', '3600', '1850'],
    ];
    const texts = rows.flatMap((row, down) =>
      row.map((text, across) => ({
        text,
        confidence: 1,
        bbox: cornersOf({ x: 20 + 200 * across, y: 20 + 40 * down, width: 24 * text.length, height: 24 }),
      })),
    );
    const recognizeImage = async () => ({ success: true, image_path: '', texts, meta: ocrMetaOf(texts) });
    const { matches } = await process(['管线合计1200米'], {
      content: pictures(1),
      pictureOcr: { recognizeImage },
    });
    const sums = matches.filter(({ type }) => type === 'contract_amount');
    expect(sums.map(({ original }) => original)).toEqual(['1200', '3500', '4850', '2600', '3600', '1850']);
    for (const { meta } of sums)
      expect(meta).toMatchObject({ region: 'image_ocr', imagePath: 'word/media/image1.png' });
  });

  test('are read one by one until two in a row fail; what stays unread is reported', async () => {
    const tried: string[] = [];
    const result = await process(['合同'], {
      content: pictures(5),
      pictureOcr: ocrOf(
        ['收款人： 孙红雷|电话', '!第二次才读出', undefined, undefined, '周杰伦的签名'],
        tried,
      ),
    });
    expect(tried).toEqual([
      ...['1 primary', '2 primary', '2 fallback', '3 primary', '3 fallback', '4 primary', '4 fallback'],
    ]);
    expect(result.originalText).toBe('合同\n[图片OCR] 收款人： 孙红雷 电话\n[图片OCR] !第二次才读出');
    expect(result.matches).toMatchObject([{ original: '孙红雷', meta: { region: 'image_ocr' } }]);
    expect(result._ocrImageInfos).toMatchObject([
      { path: 'word/media/image1.png' },
      { path: 'word/media/image2.png' },
    ]);
    expect(result.docxStructuredInput).toMatchObject({
      unsupportedRegions: [
        { region: 'image', reason: expect.stringContaining('3 张图片'), userVisible: true },
      ],
    });
    // Other runs have theirs beside it.
    const ownWork = `tavrin-work-${globalThis.process.pid}-`;
    expect((await readdir(tmpdir())).filter((name) => name.startsWith(ownWork))).toEqual([]);
  });

  test('are named when they were too blurred to be read well', async () => {
    const { docxStructuredInput } = await process(['合同'], {
      content: pictures(3),
      pictureOcr: ocrOf(['?收教人：孙红宙|全颔：柒仟园整', '收款人：孙红雷', undefined]),
    });
    expect(docxStructuredInput?.unsupportedRegions.map(({ reason }) => reason)).toEqual([
      '有 1 张图片尚未识别文字，其中可能有敏感信息，请人工核查。有 1 张图片不够清晰，文字未能可靠识别，请人工检查。',
    ]);
  });

  test('never pass as examined while nothing can read them', async () => {
    const review = await process(['张三丰'], { content: pictures(2) });
    expect(review.docxStructuredInput).toMatchObject({
      unsupportedRegions: [{ region: 'image', reason: expect.stringContaining('2 张图片') }],
    });
    const options = { imageOcrOnly: true };
    const readOnly = await process(['张三丰'], { content: pictures(2), options });
    expect(readOnly).toMatchObject({ success: false, error: expect.stringContaining('图片内容尚未检查') });
  });

  test('are searched for faces, and a search that fails ends the run', async () => {
    const face = { x: 1, y: 2, width: 3, height: 4, confidence: 0.8 };
    const pictureSearch: PictureSearch = {
      readImageHeaderSize: () => ({ width: 9, height: 9 }),
      faceDetector: { detect: async () => [face] },
      qrCodeDetector: { isAvailable: () => false, detect: async () => [] },
    };
    const setting = { content: pictures(1), faceDetectionEnabled: true, pictureOcr: ocrOf(['']) };
    const found = await process(['合同'], { ...setting, pictureSearch });
    expect(found.matches).toMatchObject([
      {
        type: 'face',
        meta: { region: 'image_ocr', imagePath: 'word/media/image1.png', no_text_replace: true },
      },
    ]);
    pictureSearch.faceDetector.detect = () => Promise.reject(new Error('模型缺失'));
    const failed = await process(['合同'], { ...setting, pictureSearch });
    expect(failed).toMatchObject({
      success: false,
      error: expect.stringMatching(/^人脸检测不可用，已停止识别：.*模型缺失$/),
    });
    expect(await process(['合同'], setting)).toMatchObject({
      success: false,
      error: expect.stringMatching(/^人脸检测不可用/),
    });
  });
});

describe('a run without review', () => {
  test('gives masked text, or tokens', async () => {
    const options = { mode: 'full', skipImageOcr: true };
    const masked = await process(['张三丰与张三丰'], { options });
    expect(masked).toMatchObject({ desensitizedText: '张**与张**', route: { type: 'contract' } });
    const tokens = await process(['张三丰与李建国'], {
      options: { ...options, enablePseudonymization: true },
    });
    expect(tokens.desensitizedText).toBe('【姓名001】与【姓名002】');
    const mapping = { ...options, enablePseudonymization: true, mappingOutputPath: '/tmp/x' };
    expect(await process(['张三丰'], { options: mapping })).toMatchObject({
      success: false,
      error: '明文假名表导出已停用',
    });
  });

  test('masks a number alike behind its label and alone', async () => {
    const body = ['执业证号：11101201010123456', '律师，11101201010123459', '备案号为京ICP备12345678号'];
    const { desensitizedText } = await process(body, { options: { mode: 'full', skipImageOcr: true } });
    expect(desensitizedText).toBe(
      '执业证号：***证照/许可证号***\n\n律师，***证照/许可证号***\n\n备案号为***备案号***',
    );
  });

  test('puts reviewed masks into the same text', async () => {
    const review = await process(['张三丰'], { options: { skipImageOcr: true } });
    const matches = review.matches.map((match) => ({ ...match, masked: '某人' }));
    expect(await process(['张三丰'], { options: { mode: 'apply', matches } })).toMatchObject({
      desensitizedText: '某人',
      matches,
    });
  });
});

test.each([
  ['合同总价款为：¥1,234,567元。', '¥1,234,567元'],
  ['费用合计\n\n20000元整', '20000元整'],
  ['不含税总价 是 ： 1 000.50万元', '1000.50万元'],
  ['合计：12元', undefined],
  ['合计\n\n100\n\n200元', undefined],
])('the labelled amount of %j', (text, expected) => {
  const [match] = detectLabeledContractAmounts(text);
  expect(match?.original).toBe(expected);
  const { start, end } = match?.position ?? { start: 0, end: 0 };
  expect(text.slice(start, end).replace(/\s/g, '')).toBe(expected ?? '');
});

test('form labels are no names', () => {
  const match = (type: string, original: string, meta = {}): PIIMatch => ({
    type,
    original,
    masked: '',
    position: { start: 0, end: 1 },
    confidence: 1,
    meta,
  });
  const kept = [
    match('name_cn', '联系人', { source: 'table_context_ner_docx' }),
    match('name_cn', '张三丰'),
    match('org_name', '联系人单位'),
    match('org_name', '甲公司联系方式'),
    match('org_name', '姓名地址', { region: 'table' }),
    match('org_name', '管理姓名'),
  ];
  const dropped = [match('name_cn', '联 系人'), match('org_name', '姓名及联系方式')];
  expect(dropDocxLabelMatches([...dropped, ...kept])).toEqual(kept);
});

test('a small file that unpacks to more text than the search can hold is refused', async () => {
  const result = await process([paragraph('甲'.repeat(5_000_001))]);
  expect(result).toMatchObject({ success: false, error: expect.stringContaining('500 万字') });
});
