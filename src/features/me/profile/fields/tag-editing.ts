/*
 * Edits a list of tags that lives elsewhere: it is read anew for each action and handed back whole
 * through change. Tags are toggled by a tap or written as text, and a refused action reports a
 * message and leaves both list and text alone. An accepted one clears the text and the tag being
 * edited.
 */
import { ref } from 'vue'
import { isPresetProfileTag } from './profile-choices'

export const MOST_CHOSEN_TAGS = 3
export const LONGEST_CUSTOM_TAG = 8

const TOO_MANY = '最多选择 3 个标签'

interface TagEditing {
  read(): readonly string[]
  change(tags: readonly string[]): void
  refuse(message: string): void
}

/** Tags that are chosen or written. More and longer ones of earlier days stay until their owner changes them. */
export function useTagEditing({ read, change, refuse }: TagEditing) {
  const text = ref('')
  /** The tag whose text is being changed; empty for a new one. */
  const edited = ref('')

  function reset(): void {
    text.value = ''
    edited.value = ''
  }

  function apply(tags: readonly string[]): void {
    change(tags)
    reset()
  }

  return {
    text,
    edited,
    reset,
    toggle(tag: string): void {
      const tags = read()
      // Removal is tried before the limit is checked, so somebody with four older tags can still
      // get down to three.
      if (tags.includes(tag)) apply(tags.filter((other) => other !== tag))
      else if (tags.length >= MOST_CHOSEN_TAGS) refuse(TOO_MANY)
      else apply([...tags, tag])
    },
    submit(): void {
      const tags = read()
      const written = text.value.trim()
      // Stays -1 for a new tag, and also when the edited one has left the list meanwhile; the text
      // is then added as new.
      const place = edited.value ? tags.indexOf(edited.value) : -1
      if (!written) return refuse('请输入自定义标签')
      if (written.length > LONGEST_CUSTOM_TAG) return refuse('自定义标签最多 8 个字')
      // The tag's own place is skipped, so saving it unchanged is no duplicate.
      if (tags.some((tag, at) => at !== place && tag.trim() === written)) return refuse('标签已存在')
      // Must come before the limit: replacing one of four tags doesn't make the list longer.
      if (place >= 0) return apply(tags.map((tag, at) => (at === place ? written : tag)))
      if (tags.length >= MOST_CHOSEN_TAGS) return refuse(TOO_MANY)
      apply([...tags, written])
    },
    edit(tag: string): void {
      if (isPresetProfileTag(tag)) return
      edited.value = tag
      text.value = tag
    },
    remove: (): void => apply(read().filter((tag) => tag !== edited.value)),
  }
}
