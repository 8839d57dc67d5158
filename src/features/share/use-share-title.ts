/*
 * Keeps the draft of a share title from opening the editor to saving it. Opening fills an
 * untouched draft, typing and submitting cut it to the limit, and submitting hands the result to
 * the owner through save. When the share is hidden, the editor closes but the draft stays; a
 * change of session drops it.
 */
import { computed, ref, watch } from 'vue'
import { cutToCodePoints } from '@/lib/code-points'
import { titleWithoutMarks } from '@/lib/work-title'
import { hideKeyboard } from '@/platform/keyboard'

export const MAX_SHARE_TITLE_LENGTH = 30

const cut = (text: string): string => cutToCodePoints(text, MAX_SHARE_TITLE_LENGTH)

export interface ShareTitleOptions {
  title: () => string
  /** The title that the user has chosen before; the owner keeps it. */
  caption: () => string
  isVisible: () => boolean
  /** A new draft begins whenever one of these changes. */
  session: () => unknown[]
  save: (caption: string) => void
}

/** The title of one share, as the user edits it. */
export function useShareTitle({ title, caption, isVisible, session, save }: ShareTitleOptions) {
  const defaultCaption = computed(() => cut(titleWithoutMarks(title())))
  const draft = ref('')
  const isTouched = ref(false)
  const isOpen = ref(false)

  function type(text: string): void {
    draft.value = cut(text)
    isTouched.value = true
  }

  function open(): void {
    // An edited draft survives closing and reopening. type() marks the draft as touched even here,
    // so a later caption or title reaches it only after a new session.
    if (!isTouched.value) type(caption() || defaultCaption.value)
    isOpen.value = true
  }

  function submit(text = draft.value): void {
    // Text of spaces alone trims to nothing, so the default is saved. The cut comes before the
    // trim, so leading spaces use up part of the 30.
    draft.value = cut(text).trim() || defaultCaption.value
    save(draft.value)
    isOpen.value = false
  }

  watch(isOpen, (isStillOpen) => isStillOpen || hideKeyboard())
  watch(isVisible, (isStillVisible) => {
    if (!isStillVisible) isOpen.value = false
  })
  watch(session, () => {
    isOpen.value = false
    draft.value = ''
    isTouched.value = false
  })

  return {
    draft,
    isOpen,
    open,
    close: () => void (isOpen.value = false),
    type,
    submit,
    restoreDefault: () => type(defaultCaption.value),
  }
}
