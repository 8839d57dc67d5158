import { shallowReactive } from 'vue'
import { isNativeDirectionProject } from '../../project/asset-reading'
import type { CreationProject } from '../../project/creation-project'
import type { StoryTalk } from './story-talk'

interface DirectionPath {
  ownerId: string
  storyId: string
  isFound: boolean
  isNative: boolean
  projectChatId: string | null
}

type MaybeProject = CreationProject | null
type Talk = Pick<StoryTalk, 'ownerId' | 'chatId' | 'isInTalk'>

export type DirectionPaths = ReturnType<typeof createDirectionPaths>

/**
 * Who leads a story on: the buttons of this page, or the talk itself. What is led by the talk gets no commands from here.
 * Remembers what every read has told about it.
 */
export function createDirectionPaths(talk: Talk, hasFocusedStory: () => boolean) {
  const paths = shallowReactive(new Map<string, DirectionPath>())
  const keyOf = (chatId: string | null, storyId: string): string =>
    JSON.stringify([talk.ownerId(), chatId ?? '', storyId])
  const pathOf = (chatId: string | null, storyId: string): DirectionPath | undefined =>
    paths.get(keyOf(chatId, storyId))

  const isNativeStory = (storyId: string): boolean =>
    [...paths.values()].some((path) => path.isNative && path.storyId === storyId && path.ownerId === talk.ownerId())

  /** Of the talk that a message was sent in, or that is open: it may have come through several chats. */
  const isSameTalk = (one: string | null | undefined, other: string | null): boolean =>
    one === other || (talk.isInTalk(one) && talk.isInTalk(other))
  const isOfChat = (path: DirectionPath | undefined, chatId: string | null): boolean =>
    path !== undefined && !path.isNative && (!path.isFound || isSameTalk(path.projectChatId, chatId))

  return {
    isNativeStory,
    record(storyId: string, chatId: string | null, project: MaybeProject): void {
      const ownerId = talk.ownerId()
      if (!ownerId) return
      const isNative = isNativeDirectionProject(project)
      if (!isNative && pathOf(chatId, storyId)?.isNative) return
      const projectChatId = project?.sessionId ?? null
      paths.set(keyOf(chatId, storyId), { ownerId, storyId, isFound: project !== null, isNative, projectChatId })
    },
    mayRunCommands(storyId: string | null, project: MaybeProject): boolean {
      if (!storyId) return true
      const own = project?.storyId === storyId ? project : null
      if (isNativeDirectionProject(own) || !talk.ownerId() || isNativeStory(storyId)) return false
      return own?.ownerUserId === talk.ownerId() || isOfChat(pathOf(talk.chatId(), storyId), talk.chatId())
    },
    /** For the talk about a direction, which begins before there is a project. */
    mayCommitLoop(storyId: string | null, chatId: string | null, project: MaybeProject): boolean {
      if (!talk.ownerId() || (storyId && isNativeStory(storyId))) return false
      const own = project?.ownerUserId === talk.ownerId() ? project : null
      if (storyId) {
        if (own?.storyId !== storyId) return isOfChat(pathOf(chatId, storyId), chatId)
        return isSameTalk(own.sessionId, chatId) && !isNativeDirectionProject(own)
      }
      if (own && isSameTalk(own.sessionId, chatId)) return !isNativeDirectionProject(own)
      return talk.isInTalk(chatId) && !hasFocusedStory()
    },
    forget: (): void => paths.clear(),
  }
}
