import { computed, watch, type ComputedRef } from 'vue'
import { settleWithin } from '@/lib/settle-within'
import { insertByTime } from '../../chat/history/insert-by-time'
import type { Rows } from '../../chat/messages/row-list'
import type { ConversationRoom } from '../conversation/conversation-room'
import { wholeRows } from '../conversation/conversation-snapshots'
import type { RowSource } from '../conversation/displayed-rows'
import type { FocusView } from '../screen/screen-types'
import type { StoryView } from '../story/story-view-types'
import type { WritingView } from '../writing/writing-view-types'
import { decodeEndingCopy } from './ending-copy'

const CONTRACT_PATIENCE_MS = 4000

interface EndingParts {
  focus: FocusView
  story: StoryView
  writing: WritingView
  /** Adds what the steps of the story have brought. */
  addLines: RowSource
}

export interface TalkEnding {
  /** For the phone's copy. */
  read(): unknown
  addLines: RowSource
  focus: ComputedRef<FocusView>
  story: ComputedRef<StoryView>
  writing: ComputedRef<WritingView>
  /** It is shown from the phone's copy. Nothing can be done with it until the server has answered. */
  isKept: ComputedRef<boolean>
  /** The story has been read, and takes the place of its copy. */
  release(): Promise<void>
}

/**
 * What the end of a talk tells of its story. The server is asked for it in several steps, so the phone keeps a copy and shows
 * that until all of them are done: the talk then stands there in one piece.
 */
export function createTalkEnding(room: ConversationRoom, { focus, story, writing, addLines }: EndingParts): TalkEnding {
  const kept = computed(() => (room.keptEnding.value === null ? null : decodeEndingCopy(room.keptEnding.value)))

  /** There is nothing to open before the story is read. */
  const keptLines = computed(
    () => kept.value?.lines.map((line) => ({ ...line, metadata: { historyReadOnly: true } })) ?? [],
  )

  const now = computed(() => {
    const { loop, standing, stageAdvance } = story
    const { contract, readinessHint, manuscript, notice } = writing
    const { focusLabel } = focus
    return {
      focusLabel,
      // The list leaves out the summary to confirm, whose panel tells it.
      lines: addLines([]).filter(({ assetNotice }) => assetNotice),
      loop,
      standing,
      stageAdvance,
      contract,
      readinessHint,
      manuscript,
      notice,
    }
  })
  // Phones end an app without a word, also right after the last one. A reply is kept once it is whole.
  const lastWholeRow = computed(() => wholeRows(room.conversation.messages.value).at(-1)?.id)
  watch([now, lastWholeRow], () => {
    if (kept.value === null && room.isReady.value) room.keepSnapshot()
  })

  /** Some contracts are only asked for once the story is there. */
  async function awaitContract(): Promise<void> {
    let stop = (): void => undefined
    const isThere = new Promise<void>((resolve) => {
      stop = watch(
        () => writing.contract !== null,
        (has) => has && resolve(),
        { immediate: true },
      )
    })
    await settleWithin(isThere, CONTRACT_PATIENCE_MS, () => new Error('There is none')).catch(() => undefined)
    stop()
  }

  return {
    read: () => kept.value ?? now.value,
    addLines: (rows) => (kept.value ? keptLines.value.reduce<Rows>(insertByTime, rows) : addLines(rows)),
    focus: computed(() => (kept.value ? { focusLabel: kept.value.focusLabel, focusSwitchOptions: [] } : focus)),
    story: computed(() => {
      if (!kept.value) return story
      const { loop, standing, stageAdvance } = kept.value
      return { loop, standing, stageAdvance, review: null, assets: story.assets, stepsTaken: story.stepsTaken }
    }),
    writing: computed(() => {
      if (!kept.value) return writing
      const { contract, readinessHint, manuscript } = kept.value
      const { window, shortfall } = writing
      const notice = kept.value.notice && { ...kept.value.notice, busy: true }
      return { contract, contractBusy: false, readinessHint, completed: null, manuscript, notice, window, shortfall }
    }),
    isKept: computed(() => kept.value !== null),
    async release(): Promise<void> {
      const { value: shown } = room.keptEnding
      if (kept.value?.contract) await awaitContract()
      if (room.keptEnding.value === shown) room.dropEnding()
    },
  }
}
