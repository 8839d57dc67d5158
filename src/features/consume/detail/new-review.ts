/** What somebody has written about a drama. */
export interface NewReview {
  /** Of five stars; null when none was chosen. */
  rating: number | null
  body: string
}

/** What its writer hears. An attempt from before may have arrived, with the stars that it had then. */
export function describePublishedReview({ rating }: NewReview, arrivedRating: number | null): string {
  if (arrivedRating === rating) return '剧评已发布'
  return arrivedRating === null ? '剧评此前已发布，没有评分' : `剧评此前已发布，评分是 ${arrivedRating} 星`
}
