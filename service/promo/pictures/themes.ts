/** Things that stories turn on. The words of a title tell which one it is. */
export const PROP_THEMES = {
  umbrella: { name: '红伞', words: /伞|雨/, look: '伞面洗得发旧，伞柄磨出了光。', pictures: 4 },
  letter: { name: '没寄出的信', words: /信|纸|票|书签/, look: '折痕很深，字迹还看得清。', pictures: 4 },
  clock: { name: '停住的钟', words: /钟|表|时/, look: '指针停在离开的那一刻。', pictures: 3 },
  lamp: { name: '一盏灯', words: /灯|火|夜/, look: '亮着，像一直有人在等。', pictures: 3 },
  music: { name: '旧琴', words: /琴|歌|响|收音/, look: '漆掉了一半，声音还准。', pictures: 4 },
  book: { name: '记事本', words: /书|本|课|算盘/, look: '边角卷起，夹着一片叶子。', pictures: 3 },
} as const
export type PropTheme = keyof typeof PROP_THEMES

/**
 * Each film is named without its ending, and needs covers 1 and 2, because picturesOf builds both
 * names without checking that there are files.
 */
export const FILM_THEMES = {
  street: { name: '雨夜街口', look: '路灯下水光一片，行人很少。', films: ['rain', 'metro', 'train'] },
  river: { name: '河边灯会', look: '灯顺着水走，远处有人唱歌。', films: ['lanterns', 'lake', 'sea'] },
  home: { name: '老屋灶间', look: '窗子起了雾，锅里还热着。', films: ['kitchen', 'snow', 'forest'] },
  farewell: { name: '送别的渡口', look: '天色将暗，船还没有开。', films: ['sea', 'lighthouse', 'stage'] },
} as const
export type SceneTheme = keyof typeof FILM_THEMES

/**
 * Tells the two kinds apart by key alone, so no scene theme may share its key with a prop theme.
 */
const isProp = (theme: PropTheme | SceneTheme): theme is PropTheme => theme in PROP_THEMES

/** All pictures of a theme, by the names of their files. */
export function picturesOf(theme: PropTheme | SceneTheme): string[] {
  // The street gives six names: rain-cover-1, metro-cover-1 and train-cover-1, then the same films
  // with take 2.
  if (!isProp(theme)) return [1, 2].flatMap((take) => FILM_THEMES[theme].films.map((film) => `${film}-cover-${take}`))
  // Counted from 1, so the clock with its 3 pictures gives clock-1 to clock-3.
  return Array.from({ length: PROP_THEMES[theme].pictures }, (_, index) => `${theme}-${index + 1}`)
}
