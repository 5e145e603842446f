import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import { applyMustRedact } from '#main/entities/must-redact/must-redact.ts';
import { reportGrowth } from './report.ts';

// The time of the rules grows in step with the text: a contract of 300 pages is a matter of seconds.

const PARAGRAPH =
  '原告张三与被告北京某某科技有限公司房屋租赁合同纠纷一案，案号（2023）京0105民初12345号。原告住址：广东省深圳市南山区' +
  '科技路8号3栋501室，联系电话 138 0013 8000，邮箱zhangsan@example.com。双方约定被告租用位于北京市朝阳区建国路88号院' +
  '3号楼501室的房屋，租期两年，租金汇入账号：6222021234567890123，开户行为某某银行。\n';

const PASSES: readonly (readonly [name: string, pass: (text: string) => unknown])[] = [
  ['must-redact rules', applyMustRedact],
  ['structured pass with its formatting scan', detectStructuredPiiMatches],
];

/** Ten is exactly in step; finding memory for the long text adds a little. A rescan per match would show as twenty and more. */
const GROWTH = { size: 2000, unit: 'paragraphs', aim: 11 };

for (const [name, pass] of PASSES) {
  await reportGrowth(name, GROWTH, (size) => {
    const text = PARAGRAPH.repeat(size);
    return () => pass(text);
  });
}
