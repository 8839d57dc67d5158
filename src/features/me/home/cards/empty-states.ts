/** What one reads where a list of the me tab has nothing yet, and where its first entry comes from. */
export interface MineEmptyCopy {
  /** "/static/mine-ui/empty/…png" */
  picture: string
  lines: readonly string[]
  action?: string
}
