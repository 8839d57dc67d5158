/** "《雨夜》" is shown as "雨夜"; "《雨》和《夜》" keeps its marks. */
export function titleWithoutMarks(title: string | null | undefined): string {
  const text = title?.trim() ?? ''
  return /^《[^《》]*》$/.test(text) ? text.slice(1, -1).trim() : text
}

/** "雨夜" is named as "《雨夜》"; "《雨》和《夜》" brings its marks along. */
export const titleInMarks = (title: string): string => (title.includes('《') ? title : `《${title}》`)
