import { describe, expect, it } from 'vitest';
import { refineAddressCandidate } from '../must-redact/address-refinement.ts';
import {
  buildOcrNormIndexMap,
  findLabeledLawyerLicenses,
  findSpacedLabeledEmails,
  findTokenIndexInOcrLine,
  findWebsiteUrls,
  needsLatinOcrSeparator,
} from './contact-extractors.ts';

it('reads an e-mail address through its spaces only after a label', () => {
  const text = '电子邮箱: zhang san @ mail . example . c o m 。';
  const [found, ...more] = findSpacedLabeledEmails(text);
  expect(more).toEqual([]);
  expect(found.compact).toBe('zhangsan@mail.example.com');
  expect(text.slice(found.start, found.end)).toBe(found.original);
  expect(findSpacedLabeledEmails('zhang san @ example . com')).toEqual([]);
  const [{ original }] = findSpacedLabeledEmails('电话 电子邮箱\n13912345678 an.na@example.com');
  expect(original).toBe('an.na@example.com');
});

describe('findWebsiteUrls', () => {
  it.each([
    ['见 https://example.com/a)/。', 'protocol', 'https://example.com/a'],
    ['见https://example.com/a_(b)，', 'protocol', 'https://example.com/a_(b)'],
    ['http：／／example.com/a', 'protocol', 'http：／／example.com/a'],
    ['（www.example.com:8080/a?b=1）', 'www', 'www.example.com:8080/a?b=1'],
    ['请看www.青禾茶业.com，', 'www', 'www.青禾茶业.com'],
    ['https://example.comTel:010-60606666', 'protocol', 'https://example.com'],
    ['https://example.com/a)(', 'protocol', 'https://example.com/a'],
    ['见 example.cnhas been', 'bare-domain', 'example.cn'],
    ['官网：某某.中国', 'labeled-domain', '某某.中国'],
    ['Web Address is example.dev', 'bare-domain', 'example.dev'],
    ['mail.example.com', 'bare-domain', 'mail.example.com'],
  ])('finds the address in %s', (text, source, value) => {
    const found = findWebsiteUrls(text);
    expect(found.map((url) => [url.source, url.value])).toEqual([[source, value]]);
    expect(text.slice(found[0].start, found[0].end)).toBe(value);
  });

  it.each([
    'zhang@example.com',
    'setup.exe',
    '网址：abc某.com',
    'www.example.com:99999/',
    '第1.2.3条',
    '2.Cloud server',
    'Tele.No.',
    'ASP.NET开发',
  ])('finds none in %s', (text) => {
    expect(findWebsiteUrls(text)).toEqual([]);
  });
});

describe('findLabeledLawyerLicenses', () => {
  const originals = (text: string, options = {}) =>
    findLabeledLawyerLicenses(text, options).map((match) => match.original);

  it('joins the groups of a number', () => {
    expect(originals('律师执业证编号为\n1110 l2O1 0101 23456。')).toEqual(['1110 l2O1 0101 23456']);
    expect(originals('执业证号：111012010101234\n2024年')).toEqual(['111012010101234']);
    expect(originals('执业证号：1110120101012345678')).toEqual([]);
  });

  it('respects pages and the layout that the caller knows', () => {
    const text = '执业证号：11101201 010123456';
    expect(originals(text, { pageStarts: [14] })).toEqual([]);
    expect(originals(text, { pageStarts: [0, text.length] })).toHaveLength(1);
    expect(originals(text, { canJoinStructuredValue: () => false })).toEqual([]);
  });
});

it('cuts an address candidate down to the address', () => {
  const cases: [candidate: string, text: string | undefined, offset?: number][] = [
    ['位于深圳市南山区科技路8号', '深圳市南山区科技路8号', 2],
    [' 深圳市科技路8号电话12345678', '深圳市科技路8号', 1],
    ['深圳市科技路8号（东区）的房屋', '深圳市科技路8号（东区）', 0],
    ['深圳市科技路8号创新大厦A座张三', '深圳市科技路8号创新大厦A', 0],
    ['深圳市科技路8号1单元至4单元等', '深圳市科技路8号1单元至4单元', 0],
    ['并由双方在广东省深圳市科技路8号', '广东省深圳市科技路8号', 5],
    ['科技路8号', undefined],
  ];
  for (const [candidate, text, offset] of cases) {
    expect(refineAddressCandidate(candidate), candidate).toEqual(text && { text, offset });
  }
});

it('finds tokens on recognised lines', () => {
  const line = 'e-mail: he1lo @ ﬁ.c0m';
  const { norm, map } = buildOcrNormIndexMap(line);
  expect(norm).toBe('EMAI1HE110@ﬁC0M');
  expect(map.map((index) => line[index]).join('')).toBe('emailhe1lo@ﬁc0m');
  expect(findTokenIndexInOcrLine('地址 ZHA0@EXAMPLE.COM', 'zhao@example.com', 'email')).toBe(3);
  expect(findTokenIndexInOcrLine('地址 ZHA0@EXAMPLE.COM', 'zhao@example.com', 'name_cn')).toBe(-1);
  expect(needsLatinOcrSeparator('user1', '@example')).toBe(true);
  expect(needsLatinOcrSeparator('用户', 'a')).toBe(false);
  expect(needsLatinOcrSeparator('', 'a')).toBe(false);
});
