// The kinds of document among which the user chooses before detection.
import type { DocumentType } from '#shared/document-type.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { MATERIAL_ROUTE_KEYS, type MaterialRouteKey } from '#shared/user-rules/rule-set.ts';

export interface MaterialRouteOption {
  routeKey: MaterialRouteKey;
  label: string;
  desc: string;
  /** The type that detection is forced to. */
  overrideDocType: DocumentType;
  hint?: 'screenshot';
}

const MATERIAL_ROUTE_ORDER = MATERIAL_ROUTE_KEYS;

const MATERIAL_ROUTES: Readonly<Record<MaterialRouteKey, MaterialRouteOption>> = {
  judgment: {
    routeKey: 'judgment',
    label: '裁判文书',
    desc: '判决书 / 裁定书 / 调解书 / 复核文书',
    overrideDocType: 'judgment',
  },
  pleading: {
    routeKey: 'pleading',
    label: '诉讼文书',
    desc: '起诉状 / 答辩状 / 申请书 / 辩护词 / 仲裁保全执行申请',
    overrideDocType: 'complaint',
  },
  contract: {
    routeKey: 'contract',
    label: '合同与协议',
    desc: '合同 / 协议 / JV / 并购 / 股权 / 借款 / 服务 / 保密',
    overrideDocType: 'contract',
  },
  disclosure: {
    routeKey: 'disclosure',
    label: '信披与公司文件',
    desc: '上市公司公告 / 重组预案 / 权益变动 / 章程 / 决议 / 法律意见书 / 核查意见',
    overrideDocType: 'contract',
  },
  official_letter: {
    routeKey: 'official_letter',
    label: '函件与证明',
    desc: '律师函 / 公证书 / 通知书 / 证明 / 检察院函',
    overrideDocType: 'official_letter',
  },
  screenshot: {
    routeKey: 'screenshot',
    label: '证据截图与凭证',
    desc: '聊天记录 / 短信 / 转账回单 / 发票票据 / 证件执照',
    overrideDocType: 'other',
    hint: 'screenshot',
  },
  general: {
    routeKey: 'general',
    label: '其他材料',
    desc: '暂无专项调优，建议复核后补录',
    overrideDocType: 'other',
  },
};

export const MATERIAL_ROUTE_OPTIONS: readonly MaterialRouteOption[] = MATERIAL_ROUTE_ORDER.map(
  (key) => MATERIAL_ROUTES[key],
);

export function normalizeMaterialRouteKey(key?: string | null): MaterialRouteKey {
  return isOneOf(key, MATERIAL_ROUTE_ORDER) ? key : 'general';
}

export function materialRouteFor(key?: string | null): MaterialRouteOption {
  return MATERIAL_ROUTES[normalizeMaterialRouteKey(key)];
}
