/**
 * What the application can do for its user, and whether this version already does it. The start screen
 * promises nothing else: a line becomes ready together with the screen that does the work.
 */
export interface Ability {
  title: string;
  description: string;
  isReady: boolean;
}

export const ABILITIES: Ability[] = [
  {
    title: '离线运行',
    description: '软件窗口默认不访问网络，文档内容只在这台电脑上处理。',
    isReady: true,
  },
  {
    title: '导入文档',
    description: 'Word、PDF、图片、表格和 Markdown 文件，单个、批量或整个文件夹。',
    isReady: false,
  },
  {
    title: '识别与审查',
    description: '找出姓名、机构、证件号码、电话、账号、地址、印章、签名和人脸，由您逐项确认。',
    isReady: false,
  },
  {
    title: '导出脱敏文档',
    description: '以星号、假名或色块遮盖，保持原有格式，并附处理报告。',
    isReady: false,
  },
];
