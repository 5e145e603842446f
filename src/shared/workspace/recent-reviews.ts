import { JOB_REVIEW_FILE } from '#shared/aicollab/job-ids.ts';

interface ReviewFile {
  filePath: string;
}

/** Stored by an automatic run: nobody has asked for it. */
export const isOfRun = ({ filePath }: ReviewFile): boolean => JOB_REVIEW_FILE.test(filePath);

/**
 * @param reviews Newest first, the user's own before those of automatic runs. However many his own are, he finds what his
 * assistant got last.
 */
export function mostRecent<Review extends ReviewFile>(reviews: readonly Review[], limit: number): Review[] {
  const newestOfRun = reviews.findIndex(isOfRun);
  return reviews.filter((_, index) => index < limit || index === newestOfRun);
}
