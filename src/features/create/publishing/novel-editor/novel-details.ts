import type { NovelDraft } from '../../stories/novel/novel-draft'
import { resolveReleasePreset, type ReleasePreset } from '../release-presets'

/** What readers see of a story, and who they are. */
export interface NovelDetails {
  readonly title: string
  readonly authorName: string
  readonly tags: readonly string[]
  readonly releasePreset: ReleasePreset
  /** The server says it with a word that only newer versions know. */
  readonly isToldAnew?: true
}

type Copy = Pick<NovelDraft, 'title' | 'authorName' | 'tags' | 'visibility'> & { releasePreset?: ReleasePreset | null }

export const detailsOf = ({ title, authorName, tags, visibility, releasePreset }: Copy): NovelDetails => ({
  title,
  authorName,
  tags,
  releasePreset: resolveReleasePreset({ releasePreset, visibility }),
  ...(releasePreset === 'other' && { isToldAnew: true }),
})

export const isSameNovel = (one: NovelDetails, other: NovelDetails): boolean =>
  one.title === other.title &&
  one.authorName === other.authorName &&
  one.releasePreset === other.releasePreset &&
  one.tags.length === other.tags.length &&
  one.tags.every((tag, place) => tag === other.tags[place])

export type KnownDetails = ReturnType<typeof createKnownDetails>

/**
 * Tells what somebody has changed elsewhere from what this page did itself. Revisions can't: they grow with covers, too,
 * and with a save whose answer was lost.
 */
export function createKnownDetails() {
  let read: NovelDetails | undefined
  /** May or may not have arrived. */
  let sent: readonly NovelDetails[] = []

  return {
    /** The server had these a moment ago. */
    take: (copy: NovelDetails): void => void (read = copy),
    send: (details: NovelDetails): void => void (sent = [...sent, details]),
    /** The server has confirmed these. */
    settle(details: NovelDetails): void {
      read = details
      sent = []
    },
    readers: () => read?.releasePreset,
    /** Nothing that was read or sent says otherwise. */
    isForSameReaders: ({ releasePreset }: NovelDetails): boolean =>
      read !== undefined && [read, ...sent].every((own) => own.releasePreset === releasePreset),
    isForeign: (copy: NovelDetails): boolean =>
      read !== undefined && ![read, ...sent].some((own) => isSameNovel(own, copy)),
  }
}
