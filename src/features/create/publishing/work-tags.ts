export const MAX_TAGS = 8
/** In UTF-16 units, as text fields count them. */
export const MAX_TAG_LENGTH = 12

/** The tags with the typed one at their end, or why it can't be one of them. */
export function validateTag(
  tags: readonly string[],
  text: string,
): { ok: true; tags: string[] } | { ok: false; message: string } {
  const tag = text.trim()
  if (!tag) return { ok: false, message: '请输入标签' }
  if (tag.length > MAX_TAG_LENGTH) return { ok: false, message: `标签最多 ${MAX_TAG_LENGTH} 个字` }
  if (tags.some((other) => other.trim() === tag)) return { ok: false, message: '这个标签已经加过了' }
  if (tags.length >= MAX_TAGS) return { ok: false, message: `标签最多 ${MAX_TAGS} 个` }
  return { ok: true, tags: [...tags, tag] }
}
