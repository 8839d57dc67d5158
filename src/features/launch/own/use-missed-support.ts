/*
 * Reads the snapshot of one premiere once, at setup, and turns it into either `missed` or a
 * message. Only a cancelled state with a revision of at least 1 fills `missed`; any other answer,
 * a failure included, sets the message. While both are null, the answer is still under way.
 */
import { shallowRef } from 'vue'
import { showPremiereTime } from '@/lib/date-time'
import { chineseTextOr } from '@/lib/chinese-text'
import { usePage } from '@/platform/page-host'
import { fetchPremiereLockSnapshot } from '../apply/premiere-application-api'
import { backOrOpenLaunchTarget } from '../launch-targets'
import { openWorkPicker } from '../open-work-picker'

const SAMPLE_ID = 'prem-1'

interface MissedSupport {
  dramaTitle: string
  assistCount: number
  threshold: number
  deadlineAt: string
  slotLabel: string
  cancelReason: string
}

/**
 * One code has wording of its own. Other reasons go through chineseTextOr, with an empty text to
 * fall back on.
 */
const tellReason = (reason: string | null): string =>
  reason === 'assist_threshold_unmet' ? '助力未达标' : chineseTextOr(reason, '')

/** Why a premiere of one's own was cancelled. It says so only once the server has. */
export function useMissedSupport() {
  const { visualSeed, simulate = '', premiereId = '' } = usePage().options
  const isPreview = visualSeed === '1'
  // An id in the query wins, also in a preview. Without either, nothing is loaded and the message
  // below stays.
  const id = premiereId || (isPreview ? SAMPLE_ID : '')
  const missed = shallowRef<MissedSupport | null>(null)
  const message = shallowRef<string | null>(id ? null : '缺少合法首映 ID')

  async function load(): Promise<void> {
    // A preview asks for the server's state only with `simulate=cancelled`; spaces around the word
    // do not matter.
    const asksServer = !isPreview || simulate.trim() === 'cancelled'
    const snapshot = await fetchPremiereLockSnapshot({ premiereId: id, visualSeed: !asksServer })
    if (!snapshot.ok || snapshot.data.state !== 'cancelled' || snapshot.data.revision < 1) {
      message.value = isPreview ? '预览画布：取消态需服务端 cancelled' : '取消状态未知，请回查'
      return
    }
    const { dramaTitle, assistCount, threshold, deadlineAt, slotLabel, cancelReason } = snapshot.data
    missed.value = {
      dramaTitle,
      assistCount,
      threshold,
      cancelReason: tellReason(cancelReason),
      deadlineAt: showPremiereTime(deadlineAt),
      slotLabel: showPremiereTime(slotLabel),
    }
  }

  if (id) void load()

  return {
    missed,
    message,
    back: () => void backOrOpenLaunchTarget({ kind: 'my-launches' }),
    reapply: () => void openWorkPicker(),
  }
}
