export const DEFAULT_AVATAR_PATH = '/static/profile/default-user-avatar.png'

/** What stands for a person: a picture or the first character of the name, never both. */
export interface AvatarFallback {
  src: string
  initial: string
}

/** Names that the service makes up say nothing about the person. */
const GENERATED_NAME = /^(用户|故事旅人_)\d{4}$/

export function avatarFallback(src: string | null | undefined, displayName: string | null | undefined): AvatarFallback {
  const picture = src?.trim()
  if (picture) return { src: picture, initial: '' }
  const name = displayName?.trim()
  if (!name || GENERATED_NAME.test(name)) return { src: DEFAULT_AVATAR_PATH, initial: '' }
  return { src: '', initial: firstCharacter(name) }
}

/** The first character as people see it: a whole emoji, a letter with its accents. */
export function firstCharacter(text: string): string {
  const [first] = new Intl.Segmenter().segment(text)
  return first?.segment ?? ''
}
