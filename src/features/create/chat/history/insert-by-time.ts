/** Puts a row before the first one that is later. */
export function insertByTime<Row extends { timestamp: number }>(rows: readonly Row[], row: Row): Row[] {
  const place = rows.findIndex(({ timestamp }) => timestamp > row.timestamp)
  return place < 0 ? [...rows, row] : [...rows.slice(0, place), row, ...rows.slice(place)]
}
