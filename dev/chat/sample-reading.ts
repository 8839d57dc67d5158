/*
 * Imitates reading messages aloud with one shared view: pressing a message makes it wait, then
 * play, and pressing it again returns the view to idle.
 */
import { shallowReactive } from 'vue'
import { readAloudTargetKey } from '@/features/create/chat/messages/read-aloud-ref'
import type { ChatOperations, MessageReadView } from '@/features/create/tab/screen/screen-types'

const MAKING_MS = 600

/** A speaker beside each message, which speaks without a sound. */
export function createSampleReading() {
  const view = shallowReactive<{ -readonly [Name in keyof MessageReadView]: MessageReadView[Name] }>({
    activeKey: null,
    phase: 'idle',
    disabled: false,
  })
  const readMessage: ChatOperations['readMessage'] = (target) => {
    const key = readAloudTargetKey(target)
    const isOver = view.activeKey === key
    Object.assign(view, { activeKey: isOver ? null : key, phase: isOver ? 'idle' : 'waiting_audio' })
    // Within the 600 ms the message may have been stopped or another one chosen, so the timer
    // checks the key first.
    if (!isOver) setTimeout(() => view.activeKey === key && (view.phase = 'playing'), MAKING_MS)
  }
  return { view, readMessage }
}
