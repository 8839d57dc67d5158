import { computed, shallowRef } from 'vue'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { goUp, onShow, usePage } from '@/platform/page-host'
import type { CastInvitationSummary } from '../records'
import { SAMPLE_RECORDS } from './sample-records'
import { useMyCastInvitations } from './use-my-cast-invitations'

export const CAST_ROLES_PAGE = '/pages/me/my-cast-roles'

/** The user's own invitations, read anew with every visit of the page. */
export function useOwnCastRecords({ isNeeded = true } = {}) {
  const page = usePage()
  const isAdmitted = shallowRef(false)
  const records = useMyCastInvitations()

  function read(): void {
    isAdmitted.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAdmitted.value && isNeeded) void records.load()
  }
  onShow(read)
  return { ...records, isAdmitted, read }
}

/**
 * A page that shows one of these invitations. `contextOf` gives nothing for one that is no longer as the page tells it: the
 * author has decided, or something new was sent.
 */
export function useCastRecordPage<Context>(
  contextOf: (record: CastInvitationSummary) => Context | null,
  unreadable = '暂时无法读取参演详情，请检查网络后重试。',
) {
  const { invitationId = '', visualSeed } = usePage().options
  const id = invitationId.trim()
  const isSample = visualSeed === '1'
  const records = useOwnCastRecords({ isNeeded: id !== '' && !isSample })
  const record = computed(() =>
    isSample
      ? SAMPLE_RECORDS.find((sample) => contextOf(sample) !== null)
      : records.items.value.find((item) => item.invitationId === id),
  )
  const context = computed(() => (record.value ? contextOf(record.value) : null))
  const phase = computed(() => {
    if (isSample) return 'ready'
    if (!id) return 'error'
    if (records.phase.value !== 'ready' || context.value) return records.phase.value
    // After a tap on "retry" the page shows that the record is looked for.
    return records.isReading.value ? 'loading' : 'error'
  })
  const statusMessage = computed(() => {
    if (!id) return '缺少参演记录，请返回列表重新打开。'
    return records.phase.value === 'ready' ? '该参演记录已更新或无法访问，请返回列表查看。' : unreadable
  })

  return {
    record,
    context,
    phase,
    statusMessage,
    isAdmitted: records.isAdmitted,
    retry: records.read,
    leave: () => goUp(CAST_ROLES_PAGE),
  }
}
