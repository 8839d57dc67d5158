import { computed, nextTick, onBeforeUnmount, ref, watch, type Ref } from 'vue'
import { useInputLayer } from '@/components/shell/input-layer'
import { findCommentInput, type CommentInputListener, type CommentInputModule } from '@/platform/comment-input'
import { onFontScaleChange, readFontScalePreference } from '@/platform/font-scale'

export interface CommentInputOptions {
  /** The owner's own condition for the phone's text field. */
  enabled(): boolean
  /** Whether the composer is on screen. */
  visible(): boolean
  /** The comment that is answered and its author, "" for none. */
  target(): string
  reply(): string
  busy(): boolean
  draft: Ref<string>
  /** Grows when a comment was sent, or when nobody is left to answer. */
  resetRevision(): number
  send(text: string): void
  clearReply(): void
}

/** One web view shows all pages, so there is none to name. */
const WEB_VIEW = ''

let inputCount = 0

/**
 * Android phones can have a text field of their own for comments, which lies over the composer. While it isn't `enabled`,
 * the owner's composer does the same by other means.
 */
export function useNativeCommentInput(options: CommentInputOptions) {
  inputCount += 1
  const id = `lumo-home-comment-input-${inputCount}`
  const input = findCommentInput()
  const { draft } = options
  /** The keyboard is wanted, or there. */
  const editing = ref(false)
  const isSupported = ref(Boolean(input))
  const ready = ref(false)
  const enabled = computed(() => isSupported.value && options.enabled())
  const isActive = computed(() => enabled.value && options.visible())
  /** Each mount is a new field; what an earlier one still says is old. */
  let mount = 0
  let isMounted = false
  /** The newest wish for the keyboard, or to be rid of it. */
  let ticket = 0
  /** What stands in the phone's field, which can't show the draft itself. */
  let shown = ''

  function call(action: (module: CommentInputModule) => void): void {
    if (!input || !isMounted) return
    try {
      action(input)
    } catch {
      // The owner's own composer takes over with the same draft.
      isSupported.value = false
    }
  }

  function open(): void {
    mount += 1
    const own = mount
    const listener: CommentInputListener = (...event) => own === mount && isActive.value && hear(...event)
    isMounted = true
    shown = draft.value
    call((module) => module.mountHomeCommentInput(id, WEB_VIEW, draft.value, listener))
  }

  function close(): void {
    mount += 1
    call((module) => module.releaseHomeCommentInput(id))
    isMounted = false
    ticket = 0
    ready.value = false
  }

  const hear: CommentInputListener = (event, ...[text = '', target, revision]) => {
    const isMeant = target === options.target() && revision === String(options.resetRevision())
    switch (event) {
      case 'ready':
        ready.value = true
        push()
        return editing.value ? requestFocus() : undefined
      case 'draft':
        if (isMeant) draft.value = shown = text
        return undefined
      case 'focus':
      case 'blur':
        if (text === String(ticket)) editing.value = event === 'focus'
        return undefined
      case 'send':
        shown = text
        if (isMeant) options.send(text)
        return void nextTick(push)
      case 'unavailable':
        isSupported.value = false
    }
  }

  function push(): void {
    const revision = String(options.resetRevision())
    const { multiplier } = readFontScalePreference()
    call((module) =>
      module.updateHomeCommentInput(
        id,
        options.target(),
        options.reply(),
        options.busy(),
        draft.value,
        revision,
        multiplier,
      ),
    )
  }

  function focus(isWanted: boolean): void {
    ticket += 1
    const [own, ownMount] = [ticket, mount]
    void nextTick(() => {
      if (own !== ticket || ownMount !== mount || !ready.value) return
      call((module) => module.focusHomeCommentInput(id, isWanted, String(own)))
    })
  }

  function requestFocus(): void {
    editing.value = true
    if (ready.value) focus(true)
  }

  function dismiss(): void {
    if (ready.value) focus(false)
    else editing.value = false
  }

  /** For words that come from elsewhere. */
  function replaceDraft(text: string): void {
    if (text === shown) return
    shown = text
    call((module) => module.setHomeCommentDraft(id, text))
  }

  /** Gives true when the tap was needed to stop answering somebody. */
  function leaveReply(): boolean {
    if (!enabled.value || !options.target()) return false
    if (options.busy()) return true
    dismiss()
    options.clearReply()
    return true
  }

  watch(options.resetRevision, (now, before) => now > before && dismiss())
  if (input) {
    watch(draft, replaceDraft)
    useInputLayer(() => ready.value && editing.value)
    watch(
      isActive,
      (active) => {
        if (active) return open()
        close()
        if (isSupported.value) editing.value = false
      },
      { immediate: true, flush: 'post' },
    )
    watch([options.target, options.reply, options.busy, options.resetRevision], push, { flush: 'post' })
    const stopFollowingFontScale = onFontScaleChange(push)
    onBeforeUnmount(() => {
      stopFollowingFontScale()
      close()
    })
  }

  return {
    id,
    editing,
    enabled,
    ready,
    requestFocus,
    dismiss,
    leaveReply,
  }
}
