/*
 * Keeps the newest comments of a premiere for the screen and sends new ones. Events are read into
 * entries, put in order by sequence, and cut to a fixed number; a sent comment is not added by
 * itself but comes back as an event. Entries are known by their event id, so hearing an event
 * twice replaces its entry. Portraits can be dropped and filled in again without moving a comment.
 */
import { shallowRef } from 'vue'
import { cutToLength } from '@/lib/code-points'
import { httpUrlOrNull } from '@/lib/http-url'
import type { CommentAvatars } from './comment-avatars'
import type { PremiereRealtimeEvent } from './event-decode'
import {
  createActSender,
  INVALID_COMMAND,
  MAX_COMMENT_LENGTH,
  sendPremiereLiveCommand,
  type LiveCommand,
  type LiveCommandResult,
} from './live-commands'
import type { LiveCommentEntry } from './live-controller-types'

const MAX_ENTRIES = 50
const MAX_LABEL_LENGTH = 24

/**
 * Only a missing text makes a comment unusable. A blank name or a portrait without a usable
 * address is replaced, by a general label or null.
 */
function readComment({ eventId: id, sequence, payload }: PremiereRealtimeEvent): LiveCommentEntry | null {
  const { content, actorLabel, actorAvatarUrl } = payload
  if (typeof content !== 'string' || !content.trim()) return null
  const name = typeof actorLabel === 'string' ? actorLabel.trim() : ''
  return {
    id,
    sequence,
    label: cutToLength(name, MAX_LABEL_LENGTH) || '观众',
    avatarUrl: httpUrlOrNull(actorAvatarUrl),
    content: cutToLength(content, MAX_COMMENT_LENGTH),
  }
}

/** What people say of a premiere while it runs. */
export function createLiveComments(
  submit: (command: LiveCommand) => Promise<LiveCommandResult> = sendPremiereLiveCommand,
) {
  const send = createActSender(submit)
  const entries = shallowRef<readonly LiveCommentEntry[]>([])

  /** After a return all events are heard again, from the first one on; those on screen stay in their places. */
  function accept(event: PremiereRealtimeEvent): void {
    const comment = event.kind === 'premiere.comment' && readComment(event)
    if (!comment) return
    const others = entries.value.filter(({ id }) => id !== comment.id)
    const [oldest] = others
    // With 11 to 60 on screen, 5 is turned away here. The cut below would drop it too, but would
    // still replace the list and wake all who watch it.
    if (oldest && others.length >= MAX_ENTRIES && comment.sequence < oldest.sequence) return
    const inOrder = [...others, comment].sort((one, other) => one.sequence - other.sequence)
    // A `shallowRef` notices only a new value, so the list is replaced and never changed in place.
    entries.value = inOrder.slice(-MAX_ENTRIES)
  }

  return {
    /** The newest 50, oldest first. */
    entries,
    accept,
    avatars: {
      invalidate(): readonly number[] {
        entries.value = entries.value.map((entry) => ({ ...entry, avatarUrl: null }))
        return entries.value.map(({ sequence }) => sequence)
      },
      restore(events: readonly PremiereRealtimeEvent[]): void {
        const known = new Set(entries.value.map(({ id }) => id))
        // Events that are not on screen are passed over, so that fetching portraits can't add
        // comments.
        for (const event of events) if (known.has(event.eventId)) accept(event)
      },
    } satisfies CommentAvatars,
    reset: () => void (entries.value = []),
    /** It joins the others when its event is heard. */
    async submit(premiereId: string, text: string): Promise<LiveCommandResult> {
      const content = text.trim()
      // Refused before `send`, so no client id is drawn for it.
      if (!premiereId || !content || content.length > MAX_COMMENT_LENGTH) return INVALID_COMMAND
      return send({ premiereId, kind: 'comment', payload: { content } })
    },
  }
}
