// The PDF library asks for an image filter where a page uses a soft mask. The canvas has none, so the
// library gets a key that the canvas layer recognises and draws by itself.

const SOFT_MASK_PREFIX = 'morvek-smask:';

type TransferMap = ArrayLike<unknown> | null | undefined;

const TABLE_SIZE = 256;

function softMaskKey(mode: 'luminosity' | 'alpha', map: TransferMap): string {
  return `${SOFT_MASK_PREFIX}${mode}:${map?.length ? transferTable(map) : 'identity'}`;
}

function transferTable(map: ArrayLike<unknown>): string {
  // Storing into bytes truncates, keeps the low eight bits and turns what is no number into 0.
  const table = Uint8Array.from({ length: TABLE_SIZE }, (_, index) => Number(map[index]));
  return Buffer.from(table).toString('base64');
}

export class SoftMaskFilterFactory {
  addFilter(): string {
    return 'none';
  }

  addHCMFilter(): string {
    return 'none';
  }

  addHighlightHCMFilter(): string {
    return 'none';
  }

  addLuminosityFilter(map?: TransferMap): string {
    return softMaskKey('luminosity', map);
  }

  addAlphaFilter(map?: TransferMap): string {
    return softMaskKey('alpha', map);
  }

  destroy(): void {}
}
