/** "《雨夜》" is shown as "雨夜"; "《雨》和《夜》" keeps its marks. */
export function titleWithoutMarks(title: string | null | undefined): string {
  const text = title?.trim() ?? ''
  return /^《[^《》]*》$/.test(text) ? text.slice(1, -1).trim() : text
}

/** What stands round a title where a work is named: "《雨》和《夜》" brings its marks along. */
export const marksAround = (title: string): readonly [string, string] =>
  title.includes('《') ? ['', ''] : ['《', '》']

/** "雨夜" is named as "《雨夜》". */
export const titleInMarks = (title: string): string => marksAround(title).join(title)
