export const JOB_ID = /^mvj_[0-9a-f]{32}$/;
export const ARTIFACT_ID = /^mva_[0-9a-f]{32}$/;
export const SLOT_ID = /^mvs_[0-9a-f]{32}$/;
/** "mvr_0001" is the first round of a job. */
export const ROUND_ID = /^mvr_\d{4}$/;
export const SESSION_ID = /^[0-9a-f]{32}$/;

/**
 * The review that an automatic run stores by itself bears the id of its job. Beside this folder lie those that the user
 * has worked on, and all of earlier versions.
 */
export const JOB_REVIEW_FILE = /[\\/]private-review[\\/]automatic[\\/]mvj_[0-9a-f]{32}\.qav$/;

/** Where the review stays when its job is forgotten, and has its place among the user's own. */
export const keptReviewFile = (path: string): string => path.replace(/automatic[\\/](?=mvj_\w+\.qav$)/, '');
