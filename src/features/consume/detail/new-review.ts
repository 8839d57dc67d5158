/** What somebody has written about a drama. */
export interface NewReview {
  /** Of five stars; null when none was chosen. */
  rating: number | null
  body: string
}
