import { computed, shallowRef } from 'vue'
import { isWorthRetrying } from '@/api/api-client-error'
import { readUntil } from '@/lib/read-until'
import type { CreationChatApi, CreationState } from '../../chat/api/creation-chat-api'
import type { CreationNotice } from '../../chat/api/creation-notices'
import { isGenerationBusy } from '../../project/asset-reading'
import type { CreationProject } from '../../project/creation-project'
import { readFailureText } from './creation-error-text'
import type { DirectionPaths } from './direction-paths'
import type { FocusedStory } from './focused-story'
import type { StoryTalk } from './story-talk'
import { usePolling } from './use-polling'

const POLL_PAUSE_MS = 5000

export interface ProjectRefreshOptions {
  /** What is said about the last failure stays. */
  keepsError?: boolean
  isCurrent?: () => boolean
  /** Refuses a state that isn't the one that was waited for. */
  accepts?: (project: CreationProject | null) => boolean
}

interface ProjectListeners {
  /** The direction of this story has been said yes to. */
  isBegun(storyId: string): boolean
  /** Whether a command for this story still waits for its end. */
  hasOpenWork(storyId: string): boolean
  /** Settles what the project shows to be over. Tells how far the making of it is, if there is any. */
  settleBy(project: CreationProject): readonly (string | undefined)[]
  /** Something new has been read. */
  onShown(project: CreationProject): void
}

export type ProjectState = ReturnType<typeof createProjectState>
type StoryApi = Pick<Required<CreationChatApi>, 'fetchCreationState'>

interface StateParts extends ProjectListeners {
  paths: DirectionPaths
  focus: FocusedStory
}

/** What the server holds of the focused story. The newest read counts, and an older version never replaces a newer one. */
export function createProjectState(talk: StoryTalk, api: StoryApi, parts: StateParts) {
  const { paths, focus } = parts
  const project = shallowRef<CreationProject | null>(null)
  const notices = shallowRef<readonly CreationNotice[]>([])
  /** What became of the last command. */
  const error = shallowRef<string | null>(null)
  /** Nobody has asked for most reads, so a failed one is only told where the story is looked at. */
  const readFailure = shallowRef<{ text: string; canPass: boolean } | null>(null)
  /** Nobody knows how another story stands after its direction, not even that there is nothing of it yet. */
  const readStoryId = shallowRef<string | null>(null)
  let latestRead = 0
  /** The read that counts. Earlier reads of the same story take over its outcome. */
  let newest: { storyId: string; isRead: Promise<boolean> } | undefined

  const isOfOther = (storyId: string): boolean => project.value !== null && project.value.storyId !== storyId
  const isNewerThan = ({ storyId, version }: CreationProject): boolean =>
    project.value?.storyId === storyId && project.value.version > version

  function clear(): void {
    project.value = null
    readStoryId.value = null
    notices.value = []
  }

  function put(next: CreationProject, nextNotices?: readonly CreationNotice[]): void {
    focus.remember(next.storyId)
    if (nextNotices) notices.value = nextNotices
    project.value = next
    readStoryId.value = next.storyId
  }

  /** Shows what a command has made of the story, unless its teller has turned to another one. */
  function show(next: CreationProject, nextNotices?: readonly CreationNotice[]): void {
    if (next.storyId === focus.focusedStoryId.value && !isNewerThan(next)) put(next, nextNotices)
  }

  function take({ project: next, notices: nextNotices }: CreationState, storyId: string, keepsError: boolean): void {
    if (!next) {
      if (!isOfOther(storyId)) {
        clear()
        if (!keepsError) error.value = null
      }
      return focus.forgetNote(storyId)
    }
    if (isNewerThan(next)) return
    put(next, nextNotices)
    parts.onShown(next)
    const standings = parts.settleBy(next)
    const isOver = standings.includes('completed')
    if (isOver || (!keepsError && standings.every((standing) => !standing))) error.value = null
  }

  /** True unless the read failed, or nobody waits for it any more. */
  function refresh(storyId = focus.focusedStoryId.value, options: ProjectRefreshOptions = {}): Promise<boolean> {
    if (!storyId || options.isCurrent?.() === false) return Promise.resolve(false)
    const isRead = readAndShow(storyId, options)
    newest = { storyId, isRead }
    return isRead
  }

  async function readAndShow(storyId: string, options: ProjectRefreshOptions): Promise<boolean> {
    const { keepsError = false, isCurrent = () => true, accepts = () => true } = options
    const own = ++latestRead
    const isSameVisit = talk.captureVisit()
    const isWanted = (): boolean => isSameVisit() && isCurrent()
    const counts = (): boolean => own === latestRead && isWanted()
    const overtaken = async (): Promise<boolean> =>
      own !== latestRead && newest?.storyId === storyId && (await newest.isRead) && isWanted() && accepts(project.value)
    if (isOfOther(storyId)) clear()
    // What was asked before the yes to its direction says nothing of what comes of it.
    const wasBegun = parts.isBegun(storyId)
    try {
      const isExpected = (): boolean => project.value?.storyId === storyId || parts.isBegun(storyId)
      const state = await readUntil(
        () => api.fetchCreationState(storyId),
        (found) => found.project !== null || !counts() || !isExpected(),
      )
      if (!counts()) return await overtaken()
      if (!accepts(state.project)) return false
      readFailure.value = null
      paths.record(storyId, talk.chatId(), state.project)
      take(state, storyId, keepsError || parts.hasOpenWork(storyId))
      if (!isOfOther(storyId) && (wasBegun || project.value)) readStoryId.value = storyId
      return true
    } catch (failure) {
      if (counts() && !isOfOther(storyId))
        readFailure.value = { text: readFailureText(failure), canPass: isWorthRetrying(failure) }
      return overtaken()
    }
  }

  usePolling({
    pauseMs: POLL_PAUSE_MS,
    // After a lost read an older text would stand there, and the yes to it be refused.
    isNeeded: () => talk.isActive() && (isGenerationBusy(project.value) || readFailure.value?.canPass === true),
    read: () => refresh(project.value?.storyId, { keepsError: readFailure.value !== null }),
    hasFailed: () => readFailure.value !== null,
  })

  return {
    project: computed(() => project.value),
    notices: computed(() => notices.value),
    error: computed(() => error.value),
    readFailure: computed(() => readFailure.value?.text ?? null),
    readStoryId: computed(() => readStoryId.value),
    refresh,
    show,
    showError: (text: string | null): void => void (error.value = text),
    /** Reads a story without showing it. Throws when the read fails, or comes too late. */
    async read(storyId: string, chatId: string | null, isCurrent: () => boolean): Promise<CreationProject | null> {
      const ownerId = talk.ownerId()
      const state = await api.fetchCreationState(storyId)
      if (!isCurrent() || talk.ownerId() !== ownerId) throw new Error('creation_account_changed')
      paths.record(storyId, chatId, state.project)
      return state.project
    },
    /** Nobody who comes next, and no other chat, may see anything of it. */
    forget(): void {
      latestRead += 1
      newest = undefined
      clear()
      error.value = null
      readFailure.value = null
    },
  }
}
