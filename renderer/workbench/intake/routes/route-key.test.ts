import { expect, test } from 'vitest';
import { routeKeyFromDetection } from './route-key.ts';

test.each([
  ['某公司年度报告书.docx', { type: 'contract' }, 'disclosure'],
  ['借款合同纠纷起诉状.docx', { type: 'complaint' }, 'pleading'],
  ['民事起诉状（房屋租赁合同）表格式.docx', { type: 'complaint' }, 'pleading'],
  ['律师函-关于合同解除.docx', { type: 'judgment' }, 'official_letter'],
  ['关于签署战略协议的公告.docx', { type: 'other' }, 'contract'],
  ['买卖合同纠纷判决书.docx', { type: 'judgment' }, 'judgment'],
  ['借条.md', { type: 'other', hint: 'screenshot' }, 'screenshot'],
  ['1.docx', { type: 'reply' }, 'pleading'],
  ['1.docx', { type: 'other' }, 'general'],
] as const)('%s read as %o is proposed as %s', (name, route, key) => {
  expect(routeKeyFromDetection(route, name)).toBe(key);
});
