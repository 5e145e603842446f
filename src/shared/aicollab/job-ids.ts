export const JOB_ID = /^mvj_[0-9a-f]{32}$/;
export const ARTIFACT_ID = /^mva_[0-9a-f]{32}$/;
export const SLOT_ID = /^mvs_[0-9a-f]{32}$/;
/** "mvr_0001" is the first round of a job. */
export const ROUND_ID = /^mvr_\d{4}$/;
export const SESSION_ID = /^[0-9a-f]{32}$/;

/**
 * The review that an automatic run stores by itself bears the id of its job. Beside this folder lie those of earlier
 * versions, in which the user's own work was saved too.
 */
export const JOB_REVIEW_FILE = /[\\/]private-review[\\/]automatic[\\/]mvj_[0-9a-f]{32}\.qav$/;
