/** What the user may say to his assistant. */
export const EXAMPLE_PROMPTS = [
  {
    title: '全自动 Prompt 示例',
    text: '请通过Tavrin处理【本机文档或文件夹路径】中的文件，以批注模式审查合同风险并生成修改稿。收到脱敏文件后直接继续，通过Tavrin交付假名化修改稿并等待本机自动还原。请勿使用其他文件工具读取原文、实名映射或还原后的文件。',
  },
  {
    title: '半自动 Prompt 示例',
    text: '请通过Tavrin处理【本机文档或文件夹路径】中的文件。我会先在Tavrin内人工审查敏感信息并导出；请等待我完成，再领取假名化文件，以批注模式审查合同风险并生成修改稿，最后通过Tavrin交付并等待本机自动还原。',
  },
] as const;
