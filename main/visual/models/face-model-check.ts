// A damaged face model would find no faces and say nothing, so it is held to the record that is packaged with it.
import { readFileSync, statSync } from 'node:fs';
import { sha256 } from '#main/base/sha256.ts';
import { CodedError } from '#shared/errors.ts';
import { fieldsOf, numberOf, trimmedTextOf } from '#shared/unknown-values.ts';

export const FACE_MODEL_FILE = 'face_yunet.onnx';

/**
 * Small letters only, so the recorded digest is lowered before the test.
 */
const SHA256_DIGITS = /^[0-9a-f]{64}$/;

class FaceModelUnavailableError extends CodedError<'FACE_MODEL_UNAVAILABLE'> {
  override readonly name = 'FaceModelUnavailableError';

  constructor(message: string, cause?: unknown) {
    super('FACE_MODEL_UNAVAILABLE', message);
    if (cause !== undefined) this.cause = cause;
  }
}

/**
 * Whatever read throws leaves as the one coded error, with the first failure as its cause.
 */
function orUnavailable<T>(read: () => T, message: string): T {
  try {
    return read();
  } catch (cause) {
    throw new FaceModelUnavailableError(message, cause);
  }
}

/**
 * Returns nothing when the model matches its record and throws otherwise. The cheap checks come
 * first: the record, then the size, and the hash of the whole file only when the size fits.
 */
export function checkFaceModel(modelPath: string, metadataPath: string): void {
  const metadata: unknown = orUnavailable(
    () => JSON.parse(readFileSync(metadataPath, 'utf8')),
    `人脸模型元数据不可读：${metadataPath}`,
  );
  const entry = fieldsOf(fieldsOf(fieldsOf(metadata).models)[FACE_MODEL_FILE]);
  const size = numberOf(entry.fileSizeBytes);
  const digest = trimmedTextOf(entry.sha256).toLowerCase();
  // A record without a usable size or digest is refused, since there would be nothing to compare
  // with.
  if (!Number.isSafeInteger(size) || size <= 0 || !SHA256_DIGITS.test(digest)) {
    throw new FaceModelUnavailableError('人脸模型元数据缺少有效的 fileSizeBytes 或 sha256');
  }
  const missing = `人脸检测模型缺失：${FACE_MODEL_FILE}`;
  const file = orUnavailable(() => statSync(modelPath), missing);
  // A folder counts as 0 bytes, which can't match because the recorded size is above 0.
  const actualSize = file.isFile() ? file.size : 0;
  if (actualSize !== size) {
    throw new FaceModelUnavailableError(`人脸检测模型大小错误：期望 ${size} bytes，实际 ${actualSize} bytes`);
  }
  if (sha256(orUnavailable(() => readFileSync(modelPath), missing)) !== digest) {
    throw new FaceModelUnavailableError(`人脸检测模型 SHA256 校验失败：${FACE_MODEL_FILE}`);
  }
}
