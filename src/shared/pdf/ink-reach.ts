// What a font draws outside the places of its characters, and a mask has to cover all the same.

/** , and g hang below the baseline in every font, / and ， in some. */
const TAILED = /[gjpqyJQ@_$(),;/\\[\]{|}，；（）｛｝]/;
/** The serif of a first j stands before it, the hook of a last f behind it. */
const BEGINS_EARLY = /^[jJ]/;
const ENDS_LATE = /f$/;

export interface InkReach {
  before: number;
  behind: number;
  /** From the baseline. */
  below: number;
}

/** In font heights, as far as the widest of the common fonts goes. */
export const inkReachOf = (text: string): InkReach => ({
  before: BEGINS_EARLY.test(text) ? 0.11 : 0,
  behind: ENDS_LATE.test(text) ? 0.08 : 0,
  below: TAILED.test(text) ? 0.28 : 0.1,
});
