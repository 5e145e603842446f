// The record that travels with every result and says what kind of material it was read as, and on what evidence.
import type { DocumentType, MaterialRouteRecord } from '#shared/document-type.ts';
import { resolveInputDocumentKind } from '#shared/file-kinds.ts';
import type { DocumentTypeDetection } from './document-type-router.ts';

type RouteFileKind = 'docx' | 'pdf' | 'image' | 'other';

interface RouteHint {
  kind: 'file_kind' | 'user_selected_route' | 'file_name_pattern' | 'image_scene';
  value: string;
  source: 'system' | 'user';
  reason: string;
  internalOnly?: true;
}

interface RouteHints {
  userSelectedRoute?: string;
  fileKind: RouteFileKind;
  forceOverride: boolean;
  hints: RouteHint[];
}

interface RouteCandidate {
  type: DocumentType | 'mixed';
  score: number;
  confidence: number;
  reason: string;
  internalOnly: true;
}

export interface MaterialRoute extends MaterialRouteRecord {
  hints: RouteHints;
  candidates: RouteCandidate[];
  profile: {
    primaryType: DocumentType | 'mixed';
    materialFamily: 'general_material' | 'legal_document';
    capabilityTags: string[];
    mixed: boolean;
  };
}

export interface MaterialRouteOptions {
  fileName?: string;
  overrideDocType?: string;
  hint?: string;
}

const FILE_NAME_ROUTES: readonly { pattern: RegExp; type: DocumentType; reason: string }[] = [
  { pattern: /判决书|裁定书|裁判文书/, type: 'judgment', reason: '文件名命中裁判文书关键词' },
  { pattern: /合同|协议/, type: 'contract', reason: '文件名命中合同协议关键词' },
  { pattern: /起诉状|申请书/, type: 'complaint', reason: '文件名命中起诉状/申请书关键词' },
  { pattern: /答辩状|辩护词/, type: 'reply', reason: '文件名命中答辩/辩护关键词' },
  {
    pattern: /律师函|所函|公函|通知书|决定书|检察院函|法院函/,
    type: 'official_letter',
    reason: '文件名命中公文函件关键词',
  },
];

const MOST_CANDIDATES = 4;
const SCREENSHOT = 'screenshot';

/** Coarser than the classifier's own reading of file names; where the two disagree the route shows both. */
function matchFileNameRoute(fileName: string): { type?: DocumentType; reason?: string } {
  const name = fileName.replace(/\.[^.]*$/, '');
  const route = FILE_NAME_ROUTES.find(({ pattern }) => pattern.test(name));
  return route ? { type: route.type, reason: route.reason } : {};
}

export function buildMaterialRoute(
  detection: DocumentTypeDetection,
  { fileName = '', overrideDocType, hint }: MaterialRouteOptions = {},
): MaterialRoute {
  const kind = resolveInputDocumentKind(fileName);
  const fileKind: RouteFileKind = kind === 'markdown' || kind === 'unsupported' ? 'other' : kind;
  const named = matchFileNameRoute(fileName);
  const forced = Boolean(overrideDocType);
  const chosen = overrideDocType && overrideDocType !== 'other' ? overrideDocType : undefined;
  const candidates = listCandidates(detection, named, fileKind, hint);
  const mixed = candidates.some(({ type }) => type === 'mixed');
  return {
    type: detection.type,
    confidence: detection.confidence,
    scores: detection.scores,
    forced,
    ...(hint ? { hint } : {}),
    hints: {
      ...(chosen ? { userSelectedRoute: chosen } : {}),
      fileKind,
      forceOverride: forced,
      hints: listHints(fileKind, chosen, named, hint),
    },
    candidates,
    profile: {
      primaryType: mixed ? 'mixed' : detection.type,
      materialFamily: detection.type === 'other' ? 'general_material' : 'legal_document',
      capabilityTags: [
        'text_detection',
        ...(fileKind === 'docx' ? ['structured_docx'] : []),
        ...(fileKind === 'image' ? ['image_scene'] : []),
        ...(hint === SCREENSHOT ? ['screenshot_hint'] : []),
        ...(mixed ? ['mixed_material'] : []),
      ],
      mixed,
    },
    reason: reasonOf(forced, named.type === detection.type),
  };
}

function reasonOf(forced: boolean, nameAgrees: boolean): string {
  if (forced) return '本次结果按用户手动选择的 route 强制覆盖执行';
  return nameAgrees ? '文件名提示与主候选一致' : '主候选由当前文本特征评分决定';
}

function listHints(
  fileKind: RouteFileKind,
  chosen: string | undefined,
  named: { type?: DocumentType; reason?: string },
  hint: string | undefined,
): RouteHint[] {
  const hints: RouteHint[] = [
    { kind: 'file_kind', value: fileKind, source: 'system', reason: '根据文件扩展名推断材料种类' },
  ];
  if (chosen) {
    const reason = '用户手动强制覆盖当前路由';
    hints.push({ kind: 'user_selected_route', value: chosen, source: 'user', reason });
  }
  if (named.type) {
    const reason = named.reason!;
    hints.push({
      kind: 'file_name_pattern',
      value: named.type,
      source: 'system',
      reason,
      internalOnly: true,
    });
  }
  if (hint === SCREENSHOT) {
    const reason = '图片材料默认保留截图场景提示';
    hints.push({ kind: 'image_scene', value: SCREENSHOT, source: 'system', reason });
  }
  return hints;
}

const rounded = (value: number, digits: number) => Number(value.toFixed(digits));

function listCandidates(
  detection: DocumentTypeDetection,
  named: { type?: DocumentType; reason?: string },
  fileKind: RouteFileKind,
  hint: string | undefined,
): RouteCandidate[] {
  const scores = Object.entries(detection.scores).map(([type, score]) => ({
    type: type as DocumentType,
    score: Math.max(0, Number(score) || 0),
  }));
  const total = Math.max(
    1,
    scores.reduce((sum, { score }) => sum + score, 0),
  );
  const candidates: RouteCandidate[] = scores
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MOST_CANDIDATES)
    .map(({ type, score }, index) => ({
      type,
      score,
      confidence: rounded(score / total, 4),
      reason:
        (type === named.type && named.reason) ||
        (index === 0 ? '文本特征命中当前主候选' : '文本特征命中备选候选'),
      internalOnly: true,
    }));
  const [first, second] = candidates;
  if (fileKind === 'pdf' && first && second && areBothStrong(first.score, second.score)) {
    candidates.push({
      type: 'mixed',
      score: rounded((first.score + second.score) / 2, 2),
      confidence: rounded((first.confidence + second.confidence) / 2, 4),
      reason: '存在多个高分候选，内部标记为 mixed 候选',
      internalOnly: true,
    });
  }
  if (hint === SCREENSHOT && !candidates.some(({ type }) => type === detection.type)) {
    candidates.unshift({
      type: detection.type,
      score: detection.scores[detection.type] ?? 0,
      confidence: detection.confidence,
      reason: '图片类材料保留系统主候选',
      internalOnly: true,
    });
  }
  return candidates;
}

/** A PDF may be several documents bound together. */
function areBothStrong(first: number, second: number): boolean {
  return first >= 4 && second >= Math.max(3, 0.6 * first);
}
