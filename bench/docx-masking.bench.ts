import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { entryFile } from '#main/base/app-entry.ts';
import { bold, convertWithOffice, makeDocx, paragraph, table } from '#tests/helpers/docx-fixtures.ts';
import { medianTime, reportRatio } from './report.ts';

// Masking a long contract must never be what the user waits for: at most half of what a word processor needs to
// open and save the same file, and hardly more for every further name that was found.

const PARAGRAPHS = 2320;
const FINDINGS = 2000;
const SURNAMES = '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许';
const GIVEN = '伟芳娜敏静丽强磊军洋勇艳杰娟涛明超秀兰霞平刚桂英华建国志文晓';

function nameOf(index: number): string {
  const given = Math.trunc(index / SURNAMES.length);
  return (
    SURNAMES[index % SURNAMES.length] +
    GIVEN[given % GIVEN.length] +
    GIVEN[Math.trunc(given / GIVEN.length) + 1]
  );
}

const CLAUSE =
  '应当自本合同签订之日起三十日内，按照附件所列的付款计划向对方支付第一期款项，并在收到对方开具的合法有效的' +
  '发票后五个工作日内完成转账；逾期付款的，每逾期一日应按逾期金额的万分之五支付违约金，违约金不足以弥补损失的，' +
  '还应赔偿对方因此遭受的全部损失，包括诉讼费、律师费、保全费和差旅费。';

const body = Array.from({ length: PARAGRAPHS }, (_, index) => {
  const name = nameOf(index % FINDINGS);
  if (index % 40 === 0) return table(['当事人', name], ['联系人', nameOf((index * 7) % FINDINGS)]);
  return paragraph(`第${index + 1}条　`, bold(name.slice(0, 1)), name.slice(1), CLAUSE);
});

const folder = mkdtempSync(join(tmpdir(), 'docx-masking-bench-'));
try {
  writeFileSync(join(folder, 'contract.docx'), makeDocx({ body, headers: { default: ['房屋租赁合同'] } }));

  const maskingTime = (findings: number): Promise<number> => {
    const entities = Array.from({ length: findings }, (_, index) => ({
      text: nameOf(index),
      pseudonym: `【姓名${index}】`,
      type: 'name_cn',
    }));
    const list = join(folder, `entities-${findings}.json`);
    writeFileSync(list, JSON.stringify(entities));
    const files = ['--input', join(folder, 'contract.docx'), '--output', join(folder, 'masked.docx')];
    const program = entryFile('scripts/docx/redact_docx_inplace');
    return medianTime(5, () =>
      execFileSync(process.execPath, [program, ...files, '--entities', list], { stdio: 'pipe' }),
    );
  };

  const half = await maskingTime(FINDINGS / 2);
  const full = await maskingTime(FINDINGS);
  const office = await medianTime(3, () =>
    convertWithOffice(folder, 'contract.docx', 'docx', join(folder, 'saved')),
  );
  reportRatio('masking 200 pages with 2,000 findings, against opening and saving them', full / office, 0.5);
  reportRatio('masking, twice the findings', full / half, 2.2);
} finally {
  rmSync(folder, { recursive: true, force: true });
}
