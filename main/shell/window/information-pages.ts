/*
 * Turns short texts held as data into HTML documents and shows each in a modal child window. An
 * opener builds its page from PAGES, a hidden window is created for it, and the rendered document
 * is loaded there. The version is given once and kept by the openers. Page data is plain text:
 * escaping happens during rendering, so markup written into a block would appear literally.
 */
import type { DesktopWindow } from '#platform/types.ts';
import { createWindow } from '#platform/windows.ts';
import { CONTACT } from '#shared/contact.ts';
import { escapeHtml } from '#shared/escape-html.ts';

export interface InfoPageOpeners {
  openAbout(): void;
  openAgreement(): void;
  openIntro(): void;
  openContact(): void;
}

interface InfoPage {
  title: string;
  /** The grey line below the heading. */
  info?: string;
  blocks: Block[];
  footer?: string;
}

/**
 * The key that is present tells the kinds apart. renderBlock takes whatever has neither heading
 * nor text for a list of points, so a new kind needs its own branch before that last return.
 */
type Block = { heading: string } | { text: string } | { points: string[] };

/**
 * The pages are functions because the version is known only at run time; each call builds a new
 * page object.
 */
const PAGES = {
  about: (version: string): InfoPage => ({
    title: '关于',
    info: `版本号：${version}`,
    blocks: [
      { text: 'MorvekTavrin 是一款离线工具，用于审查法律文书和商业材料，并遮盖其中的敏感信息。' },
      { text: '本版本着重改进人工审查的体验，以及同一信息在全文中处理结果的一致性。' },
    ],
  }),
  agreement: (version: string): InfoPage => ({
    title: '用户协议',
    info: `版本 ${version}（离线法律文档脱敏工具）`,
    blocks: [
      { text: '欢迎使用 MorvekTavrin。使用本软件，即表示您接受以下条款。' },
      { heading: '1. 使用范围' },
      { text: '本软件用于对您有权处理的文档进行合法的脱敏、审查和导出。' },
      { heading: '2. 离线与数据安全' },
      {
        text: '文档在本机离线处理，桌面版的默认功能不会上传文档。运行环境和访问权限的安全由您负责。',
      },
      { heading: '3. 处理结果' },
      { text: '规则和模型可能漏识别，也可能误识别。请在使用前审查结果；导出内容由您负责。' },
      { heading: '4. 责任限制' },
      { text: '在法律允许的范围内，我们不对间接损失、数据丢失或业务中断承担责任。' },
      { heading: '5. 版本与更新' },
      { text: '功能和操作方式可能随版本变化。完整条款以软件内的《用户协议》为准。' },
    ],
    footer: '如需帮助，请通过“联系我们”获取支持。',
  }),
  intro: (version: string): InfoPage => ({
    title: '功能介绍',
    info: `MorvekTavrin · ${version}`,
    blocks: [
      { heading: '核心能力' },
      {
        points: [
          '在本机对 DOCX、PDF 和图片文档（JPG/PNG）进行脱敏和人工审查。',
          '识别常见敏感信息：姓名、机构、身份证号、手机号、银行卡号、地址、电子邮箱。',
          '审查时可以定位识别结果、删除误识别、补充遗漏，并预览导出效果。',
        ],
      },
      { heading: '安全与合规' },
      { points: ['从导入到导出全程离线处理。', '提供脱敏报告和处理证明，便于审计。'] },
    ],
  }),
  // Each label and value pair in CONTACT becomes a paragraph, so a new contact entry needs no
  // change here.
  contact: (): InfoPage => ({
    title: '联系我们',
    blocks: CONTACT.map(([label, value]) => ({ text: `${label}：${value}` })),
  }),
};

/** Opens the information pages as modal windows of the main window. They hold no scripts and no bridge. */
export function createInfoPageOpeners(mainWindow: DesktopWindow, version: string): InfoPageOpeners {
  // Nothing remembers an open window, so every call creates another one.
  const open = (page: InfoPage) => {
    const window = createWindow({
      title: page.title,
      width: 720,
      height: 600,
      minWidth: 640,
      minHeight: 480,
      parent: mainWindow,
      modal: true,
      show: false,
      backgroundColor: '#ffffff',
    });
    // The window starts hidden and appears once its content can be painted, which avoids a blank
    // flash.
    window.once('ready-to-show', () => window.show());
    // The only way to fail is a window that was closed before its content stood.
    window.loadDocument(renderInfoPage(page)).catch(() => undefined);
  };
  // These functions close over what they need and don't use this, so a menu can take them as bare
  // click handlers.
  return {
    openAbout: () => open(PAGES.about(version)),
    openAgreement: () => open(PAGES.agreement(version)),
    openIntro: () => open(PAGES.intro(version)),
    openContact: () => open(PAGES.contact()),
  };
}

/**
 * Goes into the style element unescaped, so it should stay a constant without outside values. The
 * two child rules keep the margins of the first and last block from adding to the card's padding.
 */
const STYLE = `
  body { margin: 0; padding: 40px 48px; background: #fff; color: #1b2330;
    font: 14px/1.7 "Segoe UI", "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", system-ui, sans-serif; }
  h1 { margin: 0 0 4px; font-size: 22px; }
  h2 { margin: 20px 0 4px; font-size: 15px; }
  p, ul { margin: 0 0 8px; }
  ul { padding-left: 1.4em; }
  .info, footer { color: #616b7b; font-size: 13px; }
  .card { margin: 16px 0; padding: 16px 20px; border: 1px solid #dde1e7; border-radius: 10px; }
  .card > :first-child { margin-top: 0; }
  .card > :last-child { margin-bottom: 0; }
`;

/**
 * The blocks arrive from renderBlock as finished HTML and must not be escaped again, or their tags
 * would show as text. A missing info or footer leaves no element behind.
 */
function renderInfoPage({ title, info, blocks, footer }: InfoPage): string {
  return `<!doctype html>
<html lang="zh-CN">
<head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${STYLE}</style></head>
<body>
<h1>${escapeHtml(title)}</h1>
${info ? `<p class="info">${escapeHtml(info)}</p>` : ''}
<div class="card">${blocks.map(renderBlock).join('')}</div>
${footer ? `<footer>${escapeHtml(footer)}</footer>` : ''}
</body>
</html>`;
}

function renderBlock(block: Block): string {
  if ('heading' in block) return `<h2>${escapeHtml(block.heading)}</h2>`;
  if ('text' in block) return `<p>${escapeHtml(block.text)}</p>`;
  // Points are escaped one by one, before the list tags are put around them.
  return `<ul>${block.points.map((point) => `<li>${escapeHtml(point)}</li>`).join('')}</ul>`;
}
