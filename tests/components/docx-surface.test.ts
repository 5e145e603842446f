/*
 * Checks the surface that draws a Word file: small files are built, drawn in a browser page and
 * compared with the text scanned from the same bytes. open is the usual path. It scans the text,
 * searches it with a pattern, mounts the surface with file, text and findings, and returns after
 * the surface has reported its rendering. The tests then change props, click, select, scroll or
 * draw, and read back marks, states and events. Findings carry offsets into the scanned text, so
 * many checks ask whether that text and the drawn pages agree character by character.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it } from 'vitest';
import { readDocxContents } from '#main/office/reading/docx-contents.ts';
import { assembleScannedText } from '#main/office/reading/scanned-text.ts';
import {
  bold,
  commented,
  contentControl,
  convertWithOffice,
  type DocxContent,
  deleted,
  endnoteMark,
  field,
  footnoteMark,
  hyperlink,
  inserted,
  makeDocx,
  PICTURE,
  paragraph,
  picture,
  run,
  table,
  textBox,
} from '../helpers/documents/docx-fixtures.ts';
import { RELATED, relationships } from '../helpers/documents/xlsx-fixtures.ts';
import {
  callSurface,
  findingsOf,
  markedTexts,
  mountSurface,
  renderStates,
  selectText,
} from '../helpers/surfaces.ts';
import { temporaryFolder } from '../helpers/temporary-folder.ts';

const SURFACE = 'views/document-review/docx-preview/DocxSurface.vue';
const PAGE_BREAK = '<w:r><w:br w:type="page"/></w:r>';
/**
 * An old-style drawing group, 200 by 100 units. The picture fills the right half and has its own
 * left half cropped away; the text box takes the upper left quarter. The name in the box can be
 * marked only if text inside such groups is both scanned and drawn.
 */
const VML_GROUP =
  '<w:r><w:pict><v:group style="width:200pt;height:100pt" coordsize="200,100">' +
  '<v:shape style="left:100;top:0;width:100;height:100"><v:imagedata r:id="image:media/image1.png" cropleft="0.5"/></v:shape>' +
  `<v:rect style="left:0;top:0;width:100;height:50"><v:textbox><w:txbxContent>${paragraph('组合张三十九')}</w:txbxContent></v:textbox></v:rect>` +
  '</v:group></w:pict></w:r>';

/** The same name everywhere, each time with a number behind it that tells the place. */
const EVERYWHERE: DocxContent = {
  body: [
    paragraph('原告（甲方）……张', bold('三'), '一，被告：张　三二。', footnoteMark(1)),
    paragraph(
      hyperlink('javascript:alert(1)', inserted('张三三')),
      deleted('张三零'),
      field('REF a', '张三四'),
      endnoteMark(1),
    ),
    table(['姓名', '张三五'], ['姓名', [table(['张三六'])]]),
    paragraph('框前张三七', textBox('框内张三八'), '框后张三九'),
    paragraph(
      commented(0, contentControl('张三十')),
      PAGE_BREAK,
      `<w:fldSimple w:instr="REF b">${run('张三十一')}</w:fldSimple>`,
    ),
    paragraph(run('<img src=x onerror=alert(1)>张三十二'), VML_GROUP),
  ],
  headers: { default: ['页眉张三十三'], even: ['偶数页张三十四'] },
  footers: { default: ['页脚张三十五'] },
  footnotes: ['脚注张三十六'],
  endnotes: ['尾注张三十七'],
  comments: [{ author: '审阅人', text: '批注张三十八' }],
  parts: { 'word/media/image1.png': PICTURE },
};
/**
 * Greedy, so 张三十一 is one finding and not 张三十 with a rest. 零 is not in the set, so the deleted 张三零
 * would not become a finding even if it were scanned.
 */
const NUMBERED_NAME = /张三[一二三四五六七八九十]+/g;

/**
 * Mounts the surface with findings taken from the file itself, so each expected mark follows from
 * the scanned text. A pattern that matches nothing starts the surface without findings; tests on
 * pictures use that and set their own later. Entries in props come last and can override the
 * defaults.
 */
async function open(docxBuffer: Uint8Array, pattern: RegExp, props: Record<string, unknown> = {}) {
  const { blocks } = await readDocxContents(docxBuffer);
  const documentText = assembleScannedText({ ...blocks, images: '' }).text;
  const entities = findingsOf(documentText, pattern);
  const surface = await mountSurface(SURFACE, { docxBuffer, documentText, entities, ...props });
  // Marks and sheets exist only once the surface has drawn, so nothing is read before this event.
  await expect.poll(() => surface.emitted('rendered')).toHaveLength(1);
  // The sheet that collects content without a place on the pages, such as comments.
  const otherContent = await surface.page.$eval('.docx-other-content', (sheet) => sheet.textContent);
  return { ...surface, documentText, entities, otherContent };
}

/**
 * Saves the file anew through LibreOffice, so the same content comes back in another program's
 * markup. The result keeps the name in.docx and therefore needs a folder of its own, or it would
 * collide with the input.
 */
async function throughLibreOffice(docx: Buffer): Promise<Buffer> {
  const folder = await temporaryFolder();
  writeFileSync(join(folder, 'in.docx'), docx);
  await convertWithOffice(folder, 'in.docx', 'docx:MS Word 2007 XML', join(folder, 'out'));
  return readFileSync(join(folder, 'out', 'in.docx'));
}

describe('the Word surface', () => {
  it.each([
    ['as Word writes it', async (docx: Buffer) => docx],
    ['as LibreOffice writes it', throughLibreOffice],
  ])('marks every finding at its characters in every story, %s', async (_, convert) => {
    const surface = await open(await convert(makeDocx(EVERYWHERE)), NUMBERED_NAME, {
      removeHeaderFooter: true,
      removeComments: true,
    });
    const { page, entities, otherContent } = surface;
    // EVERYWHERE holds nineteen numbered names besides the deleted one. Without a lower bound, the
    // loop below would also pass on an empty list.
    expect(entities.length).toBeGreaterThanOrEqual(18);
    const marked = await markedTexts(page);
    // Each name carries its own number, so a mark at the wrong place shows up as a wrong text.
    for (const { id, text } of entities) {
      // A header stands on each page.
      expect(marked[id], text).toMatch(new RegExp(`^(?:${text}){1,2}$`));
    }
    expect(new Set((await renderStates(surface)).values())).toEqual(new Set(['resolved']));
    // Beside headers that no page uses, only the comment is not on the pages.
    expect(otherContent.replace(/其他页.|(?:偶数页|页.)张三十./g, '')).toBe('批注批注张三十八');
    // The javascript link must not become a link, and the img tag typed as body text must stay
    // text.
    expect(await page.$$('.docx-pages :is(a, iframe, script, img[src="x"])')).toEqual([]);

    // 张 and 三 are looked for as single characters, which also catches a name replaced only in
    // part, such as the one that bold text splits in two.
    const replacements = new Map(entities.map(({ id }) => [id, { text: '【人员001】', pseudonym: true }]));
    await surface.setProps({ preview: { replacements, fullStars: false } });
    const shown = await page.$eval('.docx-pages', (pages) => pages.textContent);
    expect(shown).not.toMatch(/[张三]/);
    expect(shown).toContain('……【人员001】，被告：【人员001】。');
    // Leaving the preview has to restore exactly the marks that were there before it.
    await surface.setProps({ preview: null });
    expect(await markedTexts(page)).toEqual(marked);
  });

  it.each(['租赁合同', '起诉状'])('finds every character of %s on its pages', async (name) => {
    // Runs of two to five Chinese characters or digits cover nearly the whole text, so a shift
    // between scanned and drawn text would surface in some finding.
    const { page, entities, otherContent } = await open(
      readFileSync(`tests/documents/word/${name}.docx`),
      /[\u4e00-\u9fff\d]{2,5}/g,
    );
    const marked = await markedTexts(page);
    // A finding that is nothing but the name of a story may be a label in the scanned text with no
    // counterpart on the pages, so it is left out.
    const inBody = entities.filter(({ text }) => !/^(?:页眉|页脚|脚注|尾注|批注)$/.test(text));
    // Text drawn on several pages, as in a header, may repeat. A finding without marks counts as
    // empty and fails with its text as the message.
    for (const { id, text } of inBody) expect(marked[id] ?? '', text).toMatch(new RegExp(`^(?:${text})+$`));
    expect(otherContent).not.toContain('正文');
  });

  it('changes only the marks of a deleted finding, and answers clicks and selections with ids and offsets', async () => {
    const surface = await open(
      makeDocx({ body: [paragraph('甲张三，乙张', bold('三丰'), '，丙　方张三。')] }),
      /张三/g,
    );
    const { page, entities, documentText } = surface;
    // Taken before the props change, to tell later whether this very element survived.
    const kept = await page.$(`[data-id="${entities[2].id}"]`);
    // Overlaps the second 张三 and reaches one character further, so two findings claim the same
    // characters and one of them ends inside the bold run.
    const long = { ...entities[1], id: 'long', text: '张三丰', endOffset: entities[1].endOffset + 1 };
    const conflicts = [{ entityIds: ['long', entities[1].id], longEntityId: 'long' }];
    // The first finding is dropped and the long one added in a single update.
    await surface.setProps({ entities: [entities[1], entities[2], long], conflicts });
    expect(await markedTexts(page)).toEqual({
      [entities[1].id]: '张三',
      [entities[2].id]: '张三',
      long: '张三丰',
    });
    expect((await renderStates(surface)).get('long')).toBe('conflict-only');

    await page.click('.docx-conflict-warning');
    expect(await surface.emitted('conflict-click')).toEqual([['long']]);
    await surface.setProps({ selectedIds: new Set([entities[2].id]) });
    // If the document had been drawn anew, the old element would be detached and this would yield
    // false instead of the class names.
    expect(await kept!.evaluate((mark) => mark.isConnected && mark.className)).toBe('highlight selected');
    const start = documentText.indexOf('丰');
    expect(await selectText(page, '丰', '方')).toEqual({ start, end: start + 4, text: '丰，丙方' });
  });

  it('knows where links lead, in every story, and draws a line where a page was broken', async () => {
    // The type in section properties tells how the section that they close begins, not the one
    // that follows.
    const section = (type: string) =>
      `<w:p><w:pPr><w:sectPr><w:type w:val="${type}"/></w:sectPr></w:pPr></w:p>`;
    const surface = await open(
      makeDocx({
        body: [
          paragraph(hyperlink('https://a.example/', '甲站', '张三'), hyperlink('file:///etc/passwd', '丙站')),
          paragraph(PAGE_BREAK, '次页', footnoteMark(1)),
          ...[section('nextPage'), '接着上一节', section('continuous'), '末页'],
        ],
        footnotes: [field('HYPERLINK "mailto:b@example.cn"', '乙站')],
      }),
      /张三/g,
    );
    const { page } = surface;
    await page.keyboard.down('Control');
    // With Control held, a click on the mark of 张三 follows the link around it. The link to a local
    // file reports nothing, so four clicks give three events.
    for (const text of ['甲站', '张三', '乙站', '丙站'])
      await page.locator(`.docx-pages ::-p-text(${text})`).click();
    await page.keyboard.up('Control');
    await expect
      .poll(() => surface.emitted('link-click'))
      .toEqual([['https://a.example/'], ['https://a.example/'], ['mailto:b@example.cn']]);
    // An empty entry is the line between two pages. One stands before 次页 because of the page break
    // and one before 末页, which starts a new page. None stands before 接着上一节, since the continuous
    // type belongs to that section.
    const sheets = await page.$$eval('.docx-wrapper > *', (all) => all.map(({ textContent }) => textContent));
    expect(sheets.map((text) => text.slice(0, 2))).toEqual(['甲站', '', '次页', '接着', '', '末页']);
  });

  it('dims other marks where the reader is, without restyling those of the whole document', async () => {
    // Four hundred paragraphs put the last mark far below the first view.
    const surface = await open(makeDocx({ body: Array(400).fill('被告张三') }), /张三/g);
    // Returns a function, so that poll can measure again on each attempt. A mark counts as dimmed
    // when its computed style has no box shadow.
    const isDimmed = (index: number) => () =>
      surface.page.$eval(
        `[data-id="${surface.entities[index].id}"]`,
        (mark) => getComputedStyle(mark).boxShadow === 'none',
      );
    const scrollTo = (top: number) =>
      surface.page.$eval('.docx-surface', (view, y) => view.scrollTo(0, y), top);
    await surface.setProps({ relatedIds: new Set([surface.entities[0].id]) });
    await expect.poll(isDimmed(1)).toBe(true);
    // The first mark is the related one and keeps its look. The last is unrelated but out of view,
    // so it must not have been restyled yet.
    expect([await isDimmed(0)(), await isDimmed(399)()]).toEqual([false, false]);
    // Far past the end; the browser stops at the lowest position.
    await scrollTo(1e6);
    await expect.poll(isDimmed(399)).toBe(true);
    await surface.setProps({ relatedIds: new Set() });
    // Back at the top, a mark dimmed earlier must have its normal look again once nothing is
    // related.
    await scrollTo(0);
    await expect.poll(isDimmed(1)).toBe(false);
  });

  it('scrolls to a finding that is many pages down, and gives its pictures back when it leaves', async () => {
    // The filler comes to 400 paragraphs of 60 characters, about 24,000 in all, with the only
    // finding after it.
    const body = [
      paragraph(picture('media/image1.png')),
      ...Array.from({ length: 400 }, () => '本院认为，'.repeat(12)),
      '末尾张三',
    ];
    const surface = await open(makeDocx({ body, parts: { 'word/media/image1.png': PICTURE } }), /张三/g, {
      zoom: 1.5,
    });
    const { page, entities, documentText } = surface;
    expect(await callSurface(page, 'scrollToEntity', entities[0].id)).toBe(true);
    expect(await (await page.$('mark'))!.isIntersectingViewport()).toBe(true);
    // With the last line in view, the first visible character has to lie in the final tenth of the
    // text.
    expect(await callSurface(page, 'firstVisibleOffset')).toBeGreaterThan(documentText.length * 0.9);

    // The address must be read while the picture is still there. After hide, fetching it has to
    // fail, which shows that the surface released the picture data instead of leaving it in the
    // page's memory.
    const url = await page.$eval('img', (image) => image.src);
    await surface.hide();
    expect(
      await page.evaluate(
        (address) =>
          fetch(address).then(
            () => 'alive',
            () => 'gone',
          ),
        url,
      ),
    ).toBe('gone');
  });

  it('lays boxes over a cropped picture and takes a drawn one in pixels of the whole picture', async () => {
    // Crop values count in thousandths of a percent, so l="50000" cuts off the left half. The
    // element goes before a:stretch, where the format expects it.
    const crop = (name: string, area: string) =>
      paragraph(picture(name).replace('<a:stretch>', `<a:srcRect ${area}/><a:stretch>`));
    // The second one would leave nothing of its picture.
    const body = [
      '附件',
      crop('media/image1.png', 'l="50000"'),
      crop('media/image2.png', 'l="60000" r="60000"'),
    ];
    const imagePath = 'word/media/image1.png';
    // Four characters share the 100 pixels from x 100 to 200, 25 each, so 张三 covers 150 to 200.
    const lines = [
      {
        text: '甲方张三',
        bbox: [
          [100, 0],
          [200, 0],
          [200, 20],
          [100, 20],
        ],
      },
    ];
    const surface = await open(
      makeDocx({ body, parts: { [imagePath]: PICTURE, 'word/media/image2.png': PICTURE } }),
      /无/g,
    );
    // The offsets are the same for each finding and no box is given, so its place has to come from
    // looking up the text in the recognized lines.
    const finding = (id: string, text: string) => ({
      id,
      text,
      type: 'name_cn',
      startOffset: 9,
      endOffset: 11,
      meta: { region: 'image_ocr' },
    });
    await surface.setProps({
      ocrImageInfos: [{ path: imagePath, width: 200, height: 200, lines }],
      entities: [finding('there', '张三'), finding('absent', '李四')],
    });
    // 李四 is in no recognized line, so it is reported as failed instead of getting a box somewhere.
    expect([...(await renderStates(surface))]).toEqual([
      ['there', 'resolved'],
      ['absent', 'failed'],
    ]);
    const { page } = surface;
    const frame = (await (await page.$('[data-docx-picture]'))!.boundingBox())!;
    const box = (await (await page.$('.img-entity-overlay'))!.boundingBox())!;
    // The crop leaves pixels 100 to 200 visible. 张三, from 150 to 200, therefore begins halfway
    // across the frame and fills the other half.
    expect([(box.x - frame.x) / frame.width, box.width / frame.width]).toEqual([
      expect.closeTo(0.5),
      expect.closeTo(0.5),
    ]);

    const [first] = lines;
    // Starts at the left edge, 40 pixels lower. 张三丰 now runs over the line end: 丰 is the first of
    // four characters here and covers x 0 to 25.
    const next = { text: '丰，电话', bbox: first.bbox.map(([x, y]) => [x - 100, y + 40]) };
    await surface.setProps({
      ocrImageInfos: [{ path: imagePath, width: 200, height: 200, lines: [first, next] }],
      entities: [finding('broken', '张三丰')],
    });
    const pieces = await page.$$eval('.img-entity-overlay', (boxes) =>
      (boxes as HTMLElement[]).map(({ style }) => [style.left, style.top, style.width]),
    );
    // Shares of the whole picture, not of its visible part: 150 and 50 of 200 pixels give 75% and
    // 25% for 张三; 40 and 25 of 200 give 20% and 12.5% for 丰.
    expect(pieces).toEqual([
      ['75%', '0%', '25%'],
      ['0%', '20%', '12.5%'],
    ]);

    await surface.setProps({ drawMode: true });
    // The frame shows pixels 100 to 200, so a quarter of its width is pixel 125, and half its
    // height is pixel 100.
    const within = [frame.x + frame.width / 4, frame.y + frame.height / 2] as const;
    const outside = [frame.x + frame.width * 2, frame.y + frame.height * 2] as const;
    // Drawn once from inside and once from outside. Both drags must be cut at the picture's edge,
    // 200 by 200, and give the same region: 200 - 125 = 75 wide and 200 - 100 = 100 high.
    for (const [from, to] of [
      [within, outside],
      [outside, within],
    ]) {
      await page.mouse.move(...from);
      await page.mouse.down();
      await page.mouse.move(...to);
      await page.mouse.up();
    }
    const region = { imagePath, bbox: { x: 125, y: 100, width: 75, height: 100 } };
    expect(await surface.emitted('region-drawn')).toMatchObject([[region], [region]]);
  });

  it('keeps a mask on a picture to its box, with the whole pseudonym in it', async () => {
    const path = 'word/media/image1.png';
    const boxes = [
      { x: 10, y: 10, width: 40, height: 14 },
      { x: 80, y: 10, width: 12, height: 90 },
      { x: 10, y: 150, width: 180, height: 40 },
    ];
    // CSS passes a first-line indent on to nested elements. A mask that took it over would have
    // its label pushed sideways, out of the box.
    const inIndentedText = '<w:pPr><w:ind w:firstLine="480"/></w:pPr>';
    // 150pt are 200 CSS pixels, the same as the picture width in the findings, so boxes and drawn
    // masks can be compared number by number.
    const old = `<w:r><w:pict><v:shape style="width:150pt;height:150pt"><v:imagedata r:id="image:media/image1.png"/></v:shape></w:pict></w:r>`;
    const surface = await open(
      makeDocx({ body: ['附件', `<w:p>${inIndentedText}${old}</w:p>`], parts: { [path]: PICTURE } }),
      /无/g,
    );
    // These findings bring their own box in meta, so no recognized lines are needed to place them.
    const entities = boxes.map((imageBbox, index) => ({
      id: `${index}`,
      text: '张三',
      type: 'name_cn',
      startOffset: 9 + index,
      endOffset: 11 + index,
      meta: { region: 'image_ocr', imagePath: path, imageBbox, imageWidth: 200, imageHeight: 200 },
    }));
    const text = '【上海华砺科技001】';
    const replacements = new Map(entities.map(({ id }) => [id, { text, pseudonym: true }]));
    await surface.setProps({ entities, preview: { replacements, fullStars: false } });
    const masks = await surface.page.$$eval('.img-entity-overlay', (all) =>
      (all as HTMLElement[]).map((mask) => {
        // The rectangle of the mask alone would not reveal overflowing text, so the extent of its
        // contents is measured separately.
        const written = new Range();
        written.selectNodeContents(mask);
        const [box, label] = [mask, written].map((item) => item.getBoundingClientRect());
        const isInside =
          label.left >= box.left &&
          label.right <= box.right &&
          label.top >= box.top &&
          label.bottom <= box.bottom;
        return { size: [mask.offsetWidth, mask.offsetHeight], text: mask.textContent, isInside };
      }),
    );
    // The label must stay complete and inside even in the box that is only 12 pixels wide.
    expect(masks).toEqual(
      boxes.map(({ width, height }) => ({ size: [width, height], text, isInside: true })),
    );
  });

  it('draws a photo as it is stored, whatever the camera noted, and a broken one as well', async () => {
    const photo = sharp({ create: { width: 80, height: 40, channels: 3, background: 'red' } });
    // Has to be encoded before the orientation is set: withMetadata changes photo itself, and a
    // later clone would carry the note as well.
    const plain = await photo.clone().jpeg().toBuffer();
    // Orientation 6 asks a viewer to turn the photo by a quarter, which would swap 80 by 40 into
    // 40 by 80.
    const turned = photo.withMetadata({ orientation: 6 });
    const otherByteOrder = Buffer.from(
      'ffe10022457869660000' + '4d4d002a00000008' + '0001011200030000000100060000' + '00000000',
      'hex',
    );
    // In order: a JPEG with the note, the plain JPEG with the bytes above inserted after its
    // two-byte start marker, a PNG stored under a .jpeg name, and a JPEG that lacks its last 20
    // bytes.
    const pictures = [
      await turned.clone().jpeg().toBuffer(),
      Buffer.concat([plain.subarray(0, 2), otherByteOrder, plain.subarray(2)]),
      await turned.clone().png().toBuffer(),
      plain.subarray(0, -20),
    ];
    const { page } = await open(
      makeDocx({
        body: pictures.map((_, index) => paragraph(picture(`media/${index}.jpeg`))),
        parts: Object.fromEntries(pictures.map((data, index) => [`word/media/${index}.jpeg`, data])),
      }),
      /无/g,
    );
    // An img reports its natural size after any turning, so a picture drawn by its orientation
    // note would show up here as 40 by 80.
    const sizes = await page.$$eval('img', (images) =>
      images.map(({ naturalWidth, naturalHeight }) => [naturalWidth, naturalHeight]),
    );
    expect(sizes).toEqual(pictures.map(() => [80, 40]));
  });

  it('shows lines, headings and seals where and as Word does', async () => {
    // Style a is the default, so the signature line, which names no style, takes its size from
    // there.
    const look = (id: string, properties: string) =>
      `<w:style w:type="paragraph" w:styleId="${id}"${id === 'a' ? ' w:default="1"' : ''}>${properties}</w:style>`;
    // The heading gets its size from base and its colour from a, two steps up: 111111 is rgb(17,
    // 17, 17). Blue would mean that the linked character style had been mixed in.
    const styles = [
      // Its base comes later in the file, and the style of the same name for single characters is blue.
      look(
        'h',
        '<w:basedOn w:val="base"/><w:link w:val="hChar"/><w:pPr><w:spacing w:line="276" w:lineRule="auto"/></w:pPr><w:rPr><w:b/></w:rPr>',
      ),
      '<w:style w:type="character" w:styleId="hChar"><w:link w:val="h"/><w:rPr><w:color w:val="2F5496"/></w:rPr></w:style>',
      look('base', '<w:basedOn w:val="a"/><w:rPr><w:sz w:val="40"/></w:rPr>'),
      look('a', '<w:rPr><w:color w:val="111111"/><w:sz w:val="32"/></w:rPr>'),
    ];
    // Turns the inline picture into one that floats behind the text. Offsets count 9525 units to a
    // CSS pixel, so 1270000 is 133 pixels to the right and -127000 is 13 pixels above the
    // paragraph.
    const seal = picture('media/image1.png')
      .replace(
        '<wp:inline>',
        '<wp:anchor behindDoc="1"><wp:positionH relativeFrom="column"><wp:posOffset>1270000</wp:posOffset></wp:positionH>' +
          '<wp:positionV relativeFrom="paragraph"><wp:posOffset>-127000</wp:posOffset></wp:positionV>',
      )
      .replace('<wp:docPr', '<wp:wrapNone/><wp:docPr')
      .replace('</wp:inline>', '</wp:anchor>');
    const { page } = await open(
      makeDocx({
        body: [
          `<w:p><w:pPr><w:pStyle w:val="h"/></w:pPr>${run('张三与李四的合同'.repeat(9))}</w:p>`,
          paragraph('委托人（盖章）：张三', seal),
        ],
        parts: {
          'word/media/image1.png': PICTURE,
          'word/styles.xml': `<w:styles xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${styles.join('')}</w:styles>`,
        },
      }),
      /张三/g,
    );
    const shown = await page.evaluate(() => {
      const [heading, signature] = document.querySelectorAll<HTMLElement>('section p');
      // Ratio of drawn to laid-out width. Dividing by it makes the measured distances independent
      // of the zoom.
      const scale = heading.getBoundingClientRect().width / heading.offsetWidth;
      // The heading is long enough to wrap. covered becomes true if a mark on a later line, more
      // than 5 pixels lower, begins before the bottom of a mark above it, which would hide part of
      // the text.
      const marks = [...heading.querySelectorAll('mark')].map((mark) => mark.getBoundingClientRect());
      const { color, fontSize } = getComputedStyle(heading.querySelector('span')!);
      const [from, at] = [signature, document.querySelector('img')!].map((box) =>
        box.getBoundingClientRect(),
      );
      return {
        heading: { color, fontSize },
        text: getComputedStyle(signature.querySelector('span')!).fontSize,
        covered: marks.some((mark) => marks.some(({ top }) => top > mark.top + 5 && top < mark.bottom - 1)),
        seal: [(at.left - from.left) / scale, (at.top - from.top) / scale].map(Math.round),
      };
    });
    // Word gives sizes in half points: 40 is 20pt or about 26.7px, 32 is 16pt or about 21.3px.
    const [heading, text] = [40, 32].map((halfPoints) => `${((halfPoints / 2) * 96) / 72}px`);
    expect(shown).toMatchObject({ heading: { color: 'rgb(17, 17, 17)' }, covered: false, seal: [133, -13] });
    // Zero digits of precision allow a difference of less than half a pixel.
    expect([shown.heading.fontSize, shown.text].map(Number.parseFloat)).toEqual(
      [heading, text].map((size) => expect.closeTo(Number.parseFloat(size), 0)),
    );
  });

  it('takes from a file the look of its text, not that of the window, nor room over other text', async () => {
    const word = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
    // After the colour come further declarations and closing braces. Pasted unchanged into a style
    // sheet, they could move and enlarge the text and start a rule for the body.
    const color =
      '000000; position: fixed; margin-top: -90px; border: 900px solid; background: #fcc; &amp; { inset: 0 } } } body { display: none } x { a: b';
    // The first family name used below begins with a long s, which equals a plain s once case is
    // ignored, as CSS does for font names. It would thus replace Segoe UI, a font of the window,
    // for other text too.
    const font = (name: string) =>
      `<w:font w:name="${name}"><w:embedRegular r:id="rId1" w:fontKey="{00000000-0000-0000-0000-000000000000}"/></w:font>`;
    const docx = makeDocx({
      body: [`<w:p><w:pPr><w:pStyle w:val="a"/></w:pPr>${run('张三')}</w:p>`],
      parts: {
        'word/styles.xml': `<w:styles ${word}><w:style w:type="paragraph" w:styleId="a"><w:rPr><w:color w:val="${color}"/></w:rPr></w:style></w:styles>`,
        'word/fontTable.xml': `<w:fonts ${word} xmlns:r="${RELATED}">${['\u017fEGOE ui', '方正小标宋'].map(font).join('')}</w:fonts>`,
        'word/_rels/fontTable.xml.rels': relationships(['font', 'fonts/font1.odttf']),
        'word/fonts/font1.odttf': 'x'.repeat(64),
      },
      relationships: [
        { type: 'styles', target: 'styles.xml' },
        { type: 'fontTable', target: 'fontTable.xml' },
      ],
    });
    const { page } = await open(docx, /张三/g);
    // The rule for the body must have had no effect on the window around the document.
    expect(await page.$eval('body', (body) => getComputedStyle(body).display)).toBe('block');
    expect(await page.evaluate(() => [...document.fonts].map(({ family }) => family))).toEqual([
      '方正小标宋',
    ]);
    const look = await page.$eval('.docx-pages span.docx_a, .docx-pages .docx_a span', (text) => {
      const { position, inset, marginTop, borderTopWidth, backgroundColor } = getComputedStyle(text);
      return { position, inset, marginTop, borderTopWidth, backgroundColor };
    });
    // The background colour from the file is kept, since #fcc is rgb(255, 204, 204). Position and
    // margin stay at their defaults, and the 900px border comes out 3px wide.
    expect(look).toEqual({
      position: 'static',
      inset: 'auto',
      marginTop: '0px',
      borderTopWidth: '3px',
      backgroundColor: 'rgb(255, 204, 204)',
    });
  });

  it('shows bullets and ticked boxes without the fonts that Windows has for them', async () => {
    const word = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
    // The bullet is a private-use character that has a shape only in the Symbol font; elsewhere it
    // would appear as an empty box or as nothing.
    const bullet = `<w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="\uf0b7"/><w:rPr><w:rFonts w:ascii="Symbol" w:hAnsi="Symbol"/></w:rPr></w:lvl>`;
    const ticked = '<w:r><w:sym w:font="Wingdings 2" w:char="F052"/></w:r>';
    const numbered = '<w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>';
    const docx = makeDocx({
      body: [`<w:p>${numbered}${run('张三')}${ticked}</w:p>`],
      parts: {
        'word/numbering.xml': `<w:numbering ${word}><w:abstractNum w:abstractNumId="0">${bullet}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
      },
      relationships: [{ type: 'numbering', target: 'numbering.xml' }],
    });
    const { page } = await open(docx, /张三/g);
    // The computed content of a pseudo-element is a quoted string, so slice(1, 2) takes the first
    // character inside the quotes. The bullet is no part of textContent, which is why it is read
    // separately.
    const shown = await page.$eval('.docx-pages section p', (line) => [
      getComputedStyle(line, '::before').content.slice(1, 2),
      line.textContent,
    ]);
    expect(shown).toEqual(['•', '张三☑']);
  });

  it.each([
    [new Uint8Array(), { code: 'DOCX_PREVIEW_BUFFER_MISSING', safeMode: false }],
    [new Uint8Array([1, 2, 3]), { code: 'DOCX_PREVIEW_RENDER_FAILED', safeMode: true }],
  ])('reports a file that it cannot draw', async (docxBuffer, failure) => {
    // Mounted directly, because open would first scan these bytes as a Word file and then wait for
    // a rendering that does not come. An empty buffer is reported as missing without safe mode;
    // unreadable bytes ask for it.
    const surface = await mountSurface(SURFACE, { docxBuffer, documentText: '张三', entities: [] });
    await expect.poll(() => surface.emitted('failed')).toMatchObject([[failure]]);
  });
});
