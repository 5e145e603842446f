// Seals and signatures: found on page images, and what has to go because it is something else.

import { ocrImageFields } from '#main/ocr/pages/match-location.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { SignatureSealDetector } from '#main/visual/models/signature-seal-detector.ts';
import type { QrCodeDetector } from '#main/visual/qr-code-detector.ts';
import type { SealDetector } from '#main/visual/seals/seal-detector.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { shareWithin } from '#shared/geometry/box-math.ts';
import type { PageBox, Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';

const POINTS_PER_INCH = 72;
/** Of a name's box: from here on the name is what the signature spells. */
const SIGNATURE_SHARE = 0.6;

export interface SealDetectors {
  signatureDetector: Pick<SignatureSealDetector, 'detectDetailed' | 'sealBoxesToMatches'>;
  sealDetector: Pick<SealDetector, 'detectHoughSeals'>;
  qrCodeDetector: Pick<QrCodeDetector, 'isAvailable' | 'detect'>;
}

/** Pages of this document whose seals an earlier run found. */
export function restoreCompletedSealPages(completedPages: Set<number>, pageNumbers: readonly number[]): void {
  for (const pageNumber of pageNumbers) {
    if (Number.isInteger(pageNumber) && pageNumber > 0) completedPages.add(pageNumber);
  }
}

/** The boxes are measured on this picture of the page. */
export function withPagePicture(match: PIIMatch, page: PdfPageImage): PIIMatch {
  return { ...match, meta: { ...match.meta, ...ocrImageFields(page) } };
}

function boxOf({ bbox, meta }: PIIMatch): PageBox | undefined {
  return bbox ?? meta?.bbox;
}

export async function detectSealMatchesViaModel(
  detectors: SealDetectors,
  page: PdfPageImage,
  dpi: number,
  look = detectors.signatureDetector.detectDetailed(page.buffer),
): Promise<PIIMatch[]> {
  const { signatureDetector } = detectors;
  const { seals, sealsReview, modelDegraded } = await look;
  const matches = modelDegraded
    ? await detectors.sealDetector.detectHoughSeals(page, dpi)
    : [
        ...signatureDetector.sealBoxesToMatches(seals, page.pageNumber, dpi),
        ...(sealsReview?.length
          ? signatureDetector.sealBoxesToMatches(sealsReview, page.pageNumber, dpi, { review: true })
          : []),
      ];
  return suppressSealMatchesInsideQrCodes(detectors, matches, page, dpi);
}

/** A QR code with a picture in its middle looks like a square seal. */
export async function suppressSealMatchesInsideQrCodes(
  detectors: Pick<SealDetectors, 'qrCodeDetector'>,
  matches: PIIMatch[],
  page: PdfPageImage,
  dpi: number,
): Promise<PIIMatch[]> {
  if (!matches.some(({ type, meta }) => type === 'seal' && meta?.bbox)) return matches;
  const codes = await findQrCodes(detectors, page.buffer);
  if (codes.length === 0) return matches;
  const scale = dpi / POINTS_PER_INCH;
  const isInsideCode = ({ x, y, width, height }: PageBox) => {
    const centreX = (x + width / 2) * scale;
    const centreY = (y + height / 2) * scale;
    return codes.some(
      (code) =>
        centreX >= code.x &&
        centreX <= code.x + code.width &&
        centreY >= code.y &&
        centreY <= code.y + code.height,
    );
  };
  return matches.filter(({ meta }) => !meta?.bbox || !isInsideCode(meta.bbox));
}

async function findQrCodes(
  { qrCodeDetector }: Pick<SealDetectors, 'qrCodeDetector'>,
  image: Uint8Array,
): Promise<Rect[]> {
  try {
    return qrCodeDetector.isAvailable() ? await qrCodeDetector.detect(image) : [];
  } catch {
    // Then every seal stays: one mask too many does no harm.
    return [];
  }
}

/** A name that was read out of a signature is masked with the signature. */
export function dedupTextMatchesInsideSignature(matches: PIIMatch[]): PIIMatch[] {
  const signatures = matches.flatMap((match) => (match.type === 'signature' ? (boxOf(match) ?? []) : []));
  if (signatures.length === 0) return matches;
  return matches.filter((match) => {
    const box = match.type === 'name_cn' ? boxOf(match) : undefined;
    return !box || !signatures.some((signature) => shareWithin(box, signature) >= SIGNATURE_SHARE);
  });
}

const ID_CARD_WORDS = ['公民身份号码', '居民身份证'];
const ID_CARD_FIELDS = ['姓名', '性别', '民族', '出生', '住址'];
// Contracts and judgments use the words of both, and their seals are real. A card has little text, and a licence
// its title at the top.
const MAX_ID_CARD_LENGTH = 200;
const LICENCE_TITLE = /^.{0,60}营业执照/;
const LICENCE_FILE_NAME = /business.*license|营业执照/;

/** The emblems and ornaments of identity cards and business licences look like seals. */
export function filterImageCertificateSealFalsePositives(
  matches: PIIMatch[],
  ocrText: string,
  imageWidth: number,
  imageHeight: number,
  fileName: string,
): PIIMatch[] {
  if (matches.length === 0 || !(imageWidth > 0 && imageHeight > 0)) return matches;
  const text = withoutSpace(ocrText);
  const hasWord = (word: string) => text.includes(word);
  if (text.length <= MAX_ID_CARD_LENGTH && (ID_CARD_WORDS.some(hasWord) || ID_CARD_FIELDS.every(hasWord))) {
    return matches.filter(({ meta }) => !meta?.bbox);
  }
  if (!LICENCE_TITLE.test(text) && !LICENCE_FILE_NAME.test(fileName.toLowerCase())) return matches;
  return matches.filter(({ meta }) => !meta?.bbox || isLicenceSeal(meta.bbox, imageWidth, imageHeight));
}

/** The registry's own seal is small and stands at the lower right; the emblem above and the frame are neither. */
function isLicenceSeal(box: PageBox, imageWidth: number, imageHeight: number): boolean {
  const left = box.x / imageWidth;
  const top = box.y / imageHeight;
  const width = box.width / imageWidth;
  const height = box.height / imageHeight;
  const share = (box.width * box.height) / Math.max(1, imageWidth * imageHeight);
  const touchesFrame = left <= 0.04 || top <= 0.04 || left + width >= 0.96 || top + height >= 0.96;
  const isLarge = share >= 0.04 || (share >= 0.025 && (touchesFrame || width >= 0.22 || height >= 0.25));
  return !isLarge && left + width / 2 >= 0.55 && top + height / 2 >= 0.48;
}
