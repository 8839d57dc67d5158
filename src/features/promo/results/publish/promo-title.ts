const [LEAST, MOST] = [2, 14]

/** What keeps a video of this name from being published; nothing when the name is fine. */
export function promoTitleProblem(title: string): string | undefined {
  const { length } = title.trim()
  if (length < LEAST) return `作品名至少 ${LEAST} 个字`
  return length > MOST ? `作品名不超过 ${MOST} 个字` : undefined
}

export const isPromoTitleReady = (title: string, hasCover: boolean): boolean => hasCover && !promoTitleProblem(title)
