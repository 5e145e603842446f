/*
 * Checks that values broken up by blanks, full-width forms and line ends are found, and reported
 * as they stand in the input text. The first test fixes the mapping between scan and input, on
 * which the others rest. The detection tests then run the whole path through `found`: a pass on
 * the input, a pass on its scan, projection and merge. The last three call projection, merging and
 * the search for repeated subjects directly, with matches made by `match`.
 */
import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import {
  buildFormattingScan,
  detectStructuredPiiMatches,
  formattingSubjectWork,
  inputSpan,
  mergeFormattingMatches,
  projectFormattingMatch,
  supplementFormattingWork,
} from './formatting-scan.ts';
import type { MustRedactOptions } from './must-redact/options.ts';

/**
 * The end follows from the length of `original`, so it has to be written as in the text. The
 * confidence of 0.9 lies above the 0.85 that `collectSubjects` asks of a seed.
 */
function match(type: string, original: string, start: number, extra: Partial<PIIMatch> = {}): PIIMatch {
  const position = { start, end: start + original.length };
  return { type, original, masked: '****', position, confidence: 0.9, meta: {}, ...extra };
}

function found(text: string, options: MustRedactOptions = {}): string[] {
  return detectStructuredPiiMatches(text, options).map(({ type, original, position }) => {
    // Positions must hold in the input text, not in the scan, so each case that reports a find
    // also tests the mapping back.
    expect(text.slice(position.start, position.end)).toBe(original);
    return `${type} ${original}`;
  });
}

it('maps the scan back to the text it was made of', () => {
  const text = 'Ａ\u200b 1\r\n二';
  // Page start 0 adds nothing, as no unit comes before it. Page start 3 puts a line feed before
  // the 1. The zero-width space and the blank vanish, while \r and \n become one line feed each.
  const scan = buildFormattingScan(text, { pageStarts: [0, 3] });
  expect(scan.text).toBe('A\n1\n\n二');
  const spans = Array.from(scan.text, (_, start) => inputSpan(scan, { start, end: start + 1 }));
  expect(spans.map(({ start }) => start)).toEqual([0, 3, 3, 4, 5, 6]);
  // The second unit is the page break: it starts and ends at 3, since it stands for no input. The
  // 1 behind it covers 3 to 4.
  expect(spans.map(({ end }) => end)).toEqual([1, 3, 4, 5, 6, 7]);
  const known = [match('phone', '1', 0)];
  const nothing = function* (): LongWork<PIIMatch[]> {
    yield;
    return [];
  };
  // Plain text equals its scan, so the detector never runs and the very same array comes back.
  expect(doAtOnce(supplementFormattingWork('1二', known, nothing, {}))).toBe(known);
});

describe('detectStructuredPiiMatches', () => {
  it('finds numbers through their formatting', () => {
    expect(found('证件１１０１０１１９９００３０７１２３Ｘ。')).toEqual([
      'id_card １１０１０１１９９００３０７１２３Ｘ',
    ]);
    expect(found('身份证号码：1101012000\u00a00307123X')).toEqual(['id_card 1101012000\u00a00307123X']);
    // A template leaves its brackets, but those of a year and of a link are meant.
    expect(
      found('护照号【EJ4720815】，微信号：[lin_mei88]，【2019】12号，护照号[EJ4720816](passport.md)'),
    ).toEqual(['passport EJ4720815', 'wechat_id lin_mei88']);
    expect(found('机主1 3 8 0 0 1 3 8 0 0 0。')).toEqual(['mobile 1 3 8 0 0 1 3 8 0 0 0']);
    expect(found('证件110101\t20000307123X')).toEqual([]);
    // Without the blank, room 301 would run into the area code 0553.
    expect(found('中山南路717号301 0553-3916628')).toEqual([
      'address 中山南路717号',
      'landline 0553-3916628',
    ]);
    // Whatever letters touch it, a mobile number is one. Of a landline a label, an address of mails or +86 before it, and the
    // next label behind it, make no code.
    expect(
      found('TEL13800138000fax02155556666，li@example.com+86 13900139000 加V13700137000 wx13600136000Email'),
    ).toEqual([
      ...['mobile 13800138000', 'landline 02155556666', 'email li@example.com'],
      ...['mobile +86 13900139000', 'mobile 13700137000', 'mobile 13600136000'],
    ]);
    // The end of a mail address may touch a landline, and so may the label E-mail behind it. The
    // lone A makes the last number a code.
    expect(found('li@example.com021-55556667 0571-86543210E-mail，A0571-86543210')).toEqual([
      ...['email li@example.com', 'landline 021-55556667', 'landline 0571-86543210'],
    ]);
    expect(found('李娜_021-55556666_20240501，ABC_021-55556667，电话___021-55556668___')).toEqual([
      ...['landline 021-55556666', 'landline 021-55556668'],
    ]);
    // Without its blank, 1 9405119000 has the eleven digits of a mobile number.
    expect(found('养老 201207-201512 42 2,874.00\n1 9405119000 灯具')).toEqual([]);
    // Four blanks or more are a gap between columns, not a break within a value.
    expect(found('证件110101     20000307123X')).toEqual([]);
    expect(found('汇入青禾银行 024 788123456')).toEqual(['bank_card 024 788123456']);
    // Both have two digits, a blank and ten digits. The first begins a row and counts as serial
    // and student number; the second follows 转入 and stays an account.
    expect(found('21 2180300456 沈岚，转入12 3456789012')).toEqual(['bank_card 12 3456789012']);
    expect(found('机主138001 38000')).toEqual(['mobile 138001 38000']);
    // The sum in the next column keeps its first digits.
    for (const [card, sum] of [
      ['6228480824628194824', '3200.00'],
      ['6228 4808 2462 8194', '3,200.00'],
      ['622848 0824628194824', '12,345,678.90'],
    ])
      expect(found(`姓名 银行卡号 金额 备注\n沈岚 ${card} ${sum} 已付\n账号 ${card} ${sum}`)).toEqual([
        `bank_card ${card}`,
        `bank_card ${card}`,
      ]);
    // Ten and eight digits join to the 18 characters of a credit code, but two such columns count
    // as one only behind 码 or 号.
    expect(found('江河 2030011999 20304050\nan.na@example.com')).toEqual(['email an.na@example.com']);
    // On the scan the telephone runs into the mail address. `BEFORE_EMAIL` cuts it off only if at
    // least five characters remain before the @, as in an.na.
    for (const phone of ['+86 139 1234 5678', '0512-61234567'])
      expect(found(`江河 ${phone} an.na@example.com`)).toContain('email an.na@example.com');
    expect(found('开具发票 0571-88886666')).toEqual(['landline 0571-88886666']);
    // The scan would lend the telephone the 1 of 1,200. The ,200 behind it gives the sum away, and
    // the seven-digit number stays.
    expect(found('沈岚 0571-8812345 1,200')).toEqual(['landline 0571-8812345']);
    expect(found('发票代码:033012000211，地块0571-2019001\nNo. 0038271 2019年3月5日')).toEqual([]);
    expect(found('QQ号：[ 1030405060 ]，学号：__20230437__，申通运单：773212345678902')).toEqual([
      'wechat_id 1030405060',
      'cert_no 20230437',
      'cert_no 773212345678902',
    ]);
    for (const phone of ['00 82 11-234-5678', '603-8123 4567'])
      expect(found(phone)).toEqual([`landline ${phone}`]);
    for (const figures of [
      '45150355 1111',
      '14-15 12-13 161',
      '合计 15123 163422 12',
      '1200-1500元',
      '图1\n13\n82\n15\n67 10 11 12',
      '5219. 45 31. 28 5250. 73',
      'I5-12450H 16G 512G MX550',
    ])
      expect(found(figures), figures).toEqual([]);
  });

  it('lets a number run over a line end within one page and cell', () => {
    const labeled = '联系电话：138001\n38000。';
    expect(found(labeled)).toEqual(['mobile 138001\n38000']);
    expect(found('机主１３８００１\n　３８０００。')).toEqual(['mobile １３８００１\n　３８０００']);
    expect(found('手机号：1380013800\n0 共计')).toEqual(['mobile 1380013800\n0']);
    expect(found('账号：11020204090003\n3 交付')).toEqual(['bank_card 11020204090003']);
    expect(found('见https://example.com/a\n3 交付')).toEqual(['website_url https://example.com/a']);
    // The number covers 5 to 17, so a page that starts at 12 cuts it at the line end.
    expect(found(labeled, { pageStarts: [12] })).toEqual([]);
    // The callback gets input positions, line end included: the span is 12 long and just fails.
    expect(found(labeled, { canJoinStructuredValue: (start, end) => end - start < 12 })).toEqual([]);
  });

  it('parts an internet address from the date, the page number and the fax beside it', () => {
    const url = 'www.example.com/a?b=C2019';
    // The date with its blank takes nine characters off the front, the page number with its blank
    // four off the end.
    expect(found(`2021/3/8 ${url}\n证明\n${url} 1/1`)).toEqual([`website_url ${url}`, `website_url ${url}`]);
    expect(found('传真/Fax+86-21-6512-3456 www.example.com')).toEqual([
      'landline +86-21-6512-3456',
      'website_url www.example.com',
    ]);
  });

  it('keeps mobile numbers, and foreign ones that show their country', () => {
    expect(found('call +44 20 7946 0958 or +86 138 0013 8000')).toEqual([
      'mobile +44 20 7946 0958',
      'mobile +86 138 0013 8000',
    ]);
    // Eight digits behind the plus are fewer than the ten of `FOREIGN_NUMBER`, and no telephone
    // label comes before them.
    expect(found('output +12 500 000 units')).toEqual([]);
    expect(found('Tel.: +852 2868 3917，传真+852 2868 3918')).toEqual([
      'mobile +852 2868 3917',
      'mobile +852 2868 3918',
    ]);
  });
});

it('lets only a value that was read across its lines run over a line break of the scan', () => {
  const project = (text: string, acrossLines: boolean) => {
    const scan = buildFormattingScan(text);
    // The match covers the whole scan, nine units; mapped back it must cover ten, with the blank
    // before the line end.
    return projectFormattingMatch(text, scan, match('cert_no', scan.text, 0, { meta: { acrossLines } }));
  };
  expect(project('1110 \n1201', true)?.original).toBe('1110 \n1201');
  expect(project('1110 \n1201', false)).toBeUndefined();
});

it('replaces a find of the text only by one that covers it better', () => {
  const phone = match('phone', '13800138000', 4);
  const idCard = match('id_card', '110113800138000123', 0);
  expect(mergeFormattingMatches([phone], [idCard])).toEqual([idCard]);
  expect(mergeFormattingMatches([idCard], [phone])).toEqual([idCard]);
  const shifted = match('phone', '38000123', 10);
  // 10 to 18 and 4 to 15 overlap, but neither contains the other, so the find of the input stays.
  expect(mergeFormattingMatches([phone], [shifted])).toEqual([phone]);
  const copy = match('mobile', '13800138000', 4);
  expect(mergeFormattingMatches([phone], [copy])).toEqual([phone]);
  // The longer one can't stay for the sake of the name, so that the phone must.
  const name = match('name_cn', '张三丰', 16);
  // The identity card ends at 18, inside the name at 16 to 19. It is taken out before the merge,
  // where it would have displaced the phone.
  expect(mergeFormattingMatches([phone, name], [idCard])).toEqual([phone, name]);
});

it('finds recognised subjects again in another formatting', () => {
  const company = '北京某某有限公司';
  const text = `${company}与某某集团，北京 某某\u3000有限公司，Ａcme1，某某 集团`;
  const seeds = [
    match('org_name', company, 0, {
      meta: { source: 'ner_direct', bbox: { x: 1, y: 1, width: 1, height: 1 } },
    }),
    match('org_name', '某某集团', 9),
  ];
  // The seeds come first, in the order of the text. Nothing may follow the variant: 某某集团 lacks an
  // ending that `ORGANISATION_END` knows, so 某某 集团 is not searched for.
  const [, , variant, ...more] = doAtOnce(formattingSubjectWork(text, seeds, { pageNumber: 2 }));
  expect(more).toEqual([]);
  expect(variant).toMatchObject({ original: '北京 某某\u3000有限公司', pageNumber: 2, type: 'org_name' });
  // The whole of `meta` is compared, so a box carried over from the seed would fail here.
  expect(variant.meta).toEqual({
    source: 'formatting_consistency_variant',
    formattingSeedSource: 'ner_direct',
    formattingNormalized: true,
    formattingSubjectVariant: true,
  });
});
