// Seals and signatures: found on page images, and what has to go because it is something else.

import { ocrImageFields } from '#main/ocr/pages/match-location.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { ScoredBox } from '#main/visual/box-overlap.ts';
import { isDoubtful, isPaleGrey } from '#main/visual/models/lookalikes.ts';
import type { SignatureSealDetector } from '#main/visual/models/signature-seal-detector.ts';
import { decodeRgb } from '#main/visual/pixels.ts';
import { isLikelyCode, type ReadLine } from '#main/visual/printed-words.ts';
import type { QrCodeDetector } from '#main/visual/qr-code-detector.ts';
import type { SealDetector } from '#main/visual/seals/seal-detector.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf, centreXOf, centreYOf, rightOf, shareWithin } from '#shared/geometry/box-math.ts';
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

/** In widths of the code. Some firms have a QR code in the middle of their seal, which is larger. */
const WIDEST_LOOKALIKE = 1.5;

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
        width * scale <= WIDEST_LOOKALIKE * code.width &&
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
    const codes = qrCodeDetector.isAvailable() ? await qrCodeDetector.detect(image) : [];
    // A seal may be stamped over a bar code, which looks like none.
    return codes.filter(({ format }) => format !== 'Barcode');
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

/**
 * The licence's emblem stands above its title, and an ornamental frame around it. Of large characters set wide apart
 * recognition may lose one and misread another.
 */
const LICENCE_TITLE = /^营业执照|^营?业.照$|^(?:食品|药品|医疗器械)?(?:生产|经营|流通|卫生|执业)许可证$/;
/** The identity card's emblem stands to the left of its two lines. */
const ID_CARD_TITLE = /^(?:中华人民共和国|居民身份证|中华人民共和国居民身份证)$/;
/** 建筑业企业资质证书, 食品经营许可证 */
const CERTIFICATE_TITLE = /(?:证书|执照|许可证)$/;
/** Between an emblem and its title, in heights of the title. */
const EMBLEM_GAP = 2;

const isNear = (gap: number, title: Rect): boolean =>
  gap > -title.height / 2 && gap < EMBLEM_GAP * title.height;

const linesLike = (lines: readonly ReadLine[], title: RegExp): Rect[] =>
  lines.flatMap(({ text, box }) => (title.test(withoutSpace(text)) ? box : []));

/** The national emblem above the middle of a title: its lines are as close as those of a bar code. */
export function withoutEmblemCodes<Code extends Rect & { format: string; isRead?: boolean }>(
  codes: readonly Code[],
  lines: readonly ReadLine[],
): Code[] {
  const titles = linesLike(lines, CERTIFICATE_TITLE);
  const isEmblem = (code: Code) =>
    titles.some(
      (title) =>
        isNear(title.y - bottomOf(code), title) &&
        Math.abs(centreXOf(title) - centreXOf(code)) <= title.height,
    );
  return codes.filter((code) => isLikelyCode(code) || !isEmblem(code));
}

/**
 * The emblems and ornaments of identity cards and business licences look like seals, though never as surely as a seal
 * does. People stamp their copies on the same places, so what is doubtful there is masked too, for the user to judge.
 */
export function isLikeEmblem(seal: ScoredBox, lines: readonly ReadLine[]): boolean {
  if (!isDoubtful(seal)) return false;
  return (
    linesLike(lines, LICENCE_TITLE).some(
      (title) =>
        shareWithin(title, seal) === 1 ||
        (isNear(title.y - bottomOf(seal), title) &&
          seal.x < centreXOf(title) &&
          rightOf(seal) > centreXOf(title)),
    ) ||
    linesLike(lines, ID_CARD_TITLE).some(
      (title) =>
        isNear(title.x - rightOf(seal), title) &&
        seal.y < centreYOf(title) &&
        bottomOf(seal) > centreYOf(title),
    )
  );
}

/** 电子营业执照文件仅供信息参考: these have the same words as a watermark, in large letters that stand askew. */
const ELECTRONIC_LICENCE = /电子营业执照/;

export async function withoutLicenceLetters<Mark extends Rect>(
  signatures: Mark[],
  lines: readonly { text: string }[],
  picture: Uint8Array,
): Promise<Mark[]> {
  if (signatures.length === 0 || !lines.some(({ text }) => ELECTRONIC_LICENCE.test(withoutSpace(text))))
    return signatures;
  const pixels = await decodeRgb(picture);
  return signatures.filter((signature) => !isPaleGrey(pixels, signature));
}
