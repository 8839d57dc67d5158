import type { Ref } from 'vue'

/** What the parts of the page have in common. */
export interface AddFriendContext {
  /** The user whose page it is. */
  readonly actor: Readonly<Ref<string>>
  /** Names them while they are signed in, and is empty afterwards. */
  owner(): string
  /** The page answers in one line: what stands in the way, or that all is well. */
  say(message: string, isWell?: boolean): void
}

export type LoadState = 'idle' | 'loading' | 'ready' | 'error'

/** The state of a list that comes in pages, while any of them is read. */
export function loadStateOf(list: Readonly<Record<'running' | 'failed' | 'page', unknown>>): LoadState {
  if (list.running) return 'loading'
  if (list.failed) return 'error'
  return list.page ? 'ready' : 'idle'
}
