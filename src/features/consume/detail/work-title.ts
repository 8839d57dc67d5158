/** "《雨夜》" is shown as "雨夜"; "《雨》和《夜》" keeps its marks. */
export function titleWithoutMarks(title: string | null | undefined): string {
  const text = title?.trim() ?? ''
  return /^《[^《》]*》$/.test(text) ? text.slice(1, -1).trim() : text
}
