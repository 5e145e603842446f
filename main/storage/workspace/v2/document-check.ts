import { CodedError } from '#shared/errors.ts';
import { type Fields, isFiniteNumber, isOneOf, isRecord } from '#shared/unknown-values.ts';
import { LEGACY_OFFICE_ENGINES } from '#shared/workspace/documents.ts';

export class QavV2HydrationError extends CodedError<`QAV_V2_${string}`> {
  override readonly name = 'QavV2HydrationError';
}

export function validateDocumentMeta(meta: unknown, id: string): asserts meta is Fields {
  function demand(condition: boolean, fault: string): asserts condition {
    if (!condition) throw new QavV2HydrationError('QAV_V2_DOCUMENT_META_INVALID', `文档 ${id} ${fault}`);
  }
  demand(isRecord(meta) && isRecord(meta.route), '元数据无效');
  const { relativePath, legacyOffice, route } = meta;
  demand(typeof (relativePath ?? '') === 'string', '相对路径无效');
  if (legacyOffice !== undefined) {
    demand(isRecord(legacyOffice) && isOneOf(legacyOffice.extension, ['.doc', '.wps']), '兼容格式元数据无效');
    const { engine, engineVersion = '', normalizationVersion = 1 } = legacyOffice;
    demand(isOneOf(engine, [undefined, ...LEGACY_OFFICE_ENGINES]), '转换客户端元数据无效');
    demand(typeof engineVersion === 'string', '转换客户端版本元数据无效');
    demand(
      Number.isInteger(normalizationVersion) && Number(normalizationVersion) >= 1,
      '兼容归一化版本元数据无效',
    );
  }
  const { selectedKey, systemKey, systemConfidence } = route;
  const hasKeys = typeof selectedKey === 'string' && typeof systemKey === 'string';
  demand(hasKeys && (systemConfidence === null || isFiniteNumber(systemConfidence)), '路由元数据无效');
}

export function validateDocumentState(
  state: unknown,
  id: string,
): asserts state is Record<'detection' | 'review' | 'exportState', Fields> {
  if (isRecord(state) && [state.detection, state.review, state.exportState].every(isRecord)) return;
  throw new QavV2HydrationError('QAV_V2_DOCUMENT_STATE_INVALID', `文档 ${id} 状态无效`);
}
