const NUMBERED = /^第\s*[0-9０-９〇零一二三四五六七八九十百千万两]+\s*章/

/** "第十二章 归来" stays as it is; "归来" gets its number. */
export function chapterLabel({ title, ordinal }: { title: string; ordinal: number }): string {
  const name = title.trim()
  if (NUMBERED.test(name)) return name
  return name ? `第${ordinal}章 ${name}` : `第${ordinal}章`
}

export const storyLength = (wordCount: number): string =>
  wordCount >= 10_000 ? `${(wordCount / 10_000).toFixed(1)}万字` : `${wordCount}字`
