/** What `npm run bench` allows. A new line gets its first good value and a quarter more. */
export const LIMITS = {
  /** Script loaded up to the first page, compressed. `npm test` checks it too. */
  firstScriptKilobytes: 120,
  /** From start to the first page, against a bare Vue page. */
  startRatio: 3.8,
  /** Opening a page, against swapping a bare component. */
  openPageRatio: 4.6,
  /** Script heap with 200 opened and closed pages, against 20. */
  heapRatio: 1.1,
  /** The longest task on the main thread while a sheet opens. */
  longestTaskMs: 50,
} as const
